/*
 * Runs the title scan over pages with nested, hidden, unclosed and overlong parts, then checks the
 * fallback to the file's name.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { artifactTitle, pageTitle } from "./page-title.ts";

test("the title is the document's own, tidied and cut", () => {
  // The last row's emoji takes two UTF-16 units, the 200th and 201st, and is dropped whole rather
  // than halved.
  for (const [html, title] of [
    ["<TITLE >Fish &amp;\n  chips</TITLE >", "Fish & chips"],
    ["<svg><svg/><svg></svg><title>Icon</title></svg><title>Page</title>", "Page"],
    ["<svg/><style-guide><title>Page</title>", "Page"],
    ["<!-- <title>Old</title> --><script>'<title>x</title>'</script><title>New</title>", "New"],
    ["<!-- <title>Page</title>", null],
    ["<title>&nbsp;</title>", null],
    ["<svg>".repeat(100_000), null],
    [`<title>${"a".repeat(199)}😀</title>`, "a".repeat(199)],
  ] as const) {
    assert.equal(pageTitle(html), title, html.slice(0, 60));
  }
  assert.equal(artifactTitle("<p>Hello", "/w/plan.html"), "plan.html");
});
