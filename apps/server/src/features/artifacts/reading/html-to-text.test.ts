/*
 * Checks `htmlToText` from the outside, comparing whole results for short pieces of HTML. A table
 * of cases covers the layout of the text without a cap, and each becomes a test of its own. Two
 * further tests cover the byte cap and very long unclosed markup.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { htmlToText } from "./html-to-text.ts";

/**
 * Opens the tag `depth` times, then closes it as often: `nested("ul", 2, "x")` gives
 * `<ul><ul>x</ul></ul>`. The deep cases use it to show that indents and quote marks stop growing:
 * eight quotations give six marks.
 */
const nested = (tag: string, depth: number, inner: string) =>
  `<${tag}>`.repeat(depth) + inner + `</${tag}>`.repeat(depth);

const CASES: [name: string, html: string, text: string][] = [
  [
    "blocks",
    "<h2>Plan</h2><p>One<br>two<br><br><br>three<hr>",
    "## Plan\n\nOne\ntwo\n\nthree\n\n---",
  ],
  ["inline elements and spaces", "<p> wo<b>r</b>d &nbsp; <i>next</i> ", "word next"],
  ["prices", "<s>99</s> 12<sup>50</sup> <span>each</span>", "~~99~~ 12^50 each"],
  ["lists", "<ol><li>a<li>b<ul><li>c</ul></ol><li>d", "1. a\n2. b\n\n  - c\n\n- d"],
  ["deep lists", nested("ul", 8, "<li>x"), `${" ".repeat(12)}- x`],
  ["deep quotations", nested("blockquote", 8, "<p>x"), `${"> ".repeat(6)}x`],
  ["preformatted text", "<pre>a  b\r\n c</pre>", "a  b\n c"],
  ["links", '<a title=">" href=" /x?a=1&amp;b ">Go</a>', "Go (/x?a=1&b)"],
  ["silent links", '<a href="#top">a</a><a href="JavaScript:x">b</a><a href="/c"><img></a>', "ab"],
  ["a long link", `<a href="${"h".repeat(400)}">a</a>`, `a (${"h".repeat(300)})`],
  ["images", '<img alt=" A  &amp;amp; B ">', "[image: A &amp; B]"],
  [
    "tables",
    "<table>stray<tr><th>A<th>B|C<tr><td><p>1<p>2<td><table><tr><td>in</table></table>",
    "stray\n\n| A | B\\|C |\n| --- | --- |\n| 1 2 | \\| in \\| |",
  ],
  ["an unclosed table", "<table><td>kept", "| kept |"],
  ["skipped elements", "<script>'</SCRIPT >a<svg><svg/><svg></svg>no</svg>b<script/>c", "abc"],
  ["comments", "<!doctype html>a<!--> no -->b<!-- no", "ab"],
  ["a lone <", "1 < 2 <3", "1 < 2 <3"],
  ["invisible characters", "a\u200b&#x202e;\u{e0041}b\udb40\u200b\udc41", "ab\ufffd\ufffd"],
];

// No case sets a cap, so `truncated` must be false even where the markup is never closed.
for (const [name, html, text] of CASES) {
  test(`HTML to text: ${name}`, () => {
    assert.deepEqual(htmlToText(html), { text, truncated: false });
  });
}

test("the cap counts bytes, splits no character, and counts a table's text once", () => {
  // The emoji takes four bytes in UTF-8, so the text is exactly six bytes long and just fits.
  assert.deepEqual(htmlToText("ab😀", { maxBytes: 6 }), { text: "ab😀", truncated: false });
  // Five bytes would end inside the emoji, which is dropped whole.
  assert.deepEqual(htmlToText("ab😀", { maxBytes: 5 }), { text: "ab", truncated: true });
  // As a table row the 60 letters take 64 bytes, and the blank line and "end" bring the text to
  // 69. Counting the cell's text twice would pass 80 and cut the page.
  const page = `<table><td>${"x".repeat(60)}</table><p>end`;
  assert.deepEqual(htmlToText(page, { maxBytes: 80 }), htmlToText(page));
});

test("megabytes of unclosed markup are read in one pass", () => {
  // Each piece leaves something open, which would tempt a reader to search to the end again from
  // every start. With 400,000 repeats, such a search would make the test extremely slow.
  for (const piece of ["<div>", "<svg>", '<a href="', "<table><td>", "<!--", "<script>"]) {
    assert.equal(htmlToText(`Start${piece.repeat(400_000)}`).text.slice(0, 5), "Start");
  }
});
