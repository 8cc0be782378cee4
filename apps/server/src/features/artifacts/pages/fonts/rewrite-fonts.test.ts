/*
 * Feeds small pages to rewriteGoogleFonts and compares the exact text that comes back. The table
 * holds pages of a single HTML file, and the tests after it cover a stylesheet beside a page, and
 * scripts. Rewritten scripts are run in a context of their own, which proves that they still parse
 * and shows the strings they yield, with escapes resolved.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { runInNewContext } from "node:vm";
import { rewriteGoogleFonts } from "./rewrite-fonts.ts";

/**
 * Without a scheme, so the cases that use it directly also cover addresses that begin with "//".
 */
const HOST = "//fonts.googleapis.com";
const asks = (query: string) =>
  `<link href="https:${HOST}/css2?${query}" rel=stylesheet media=all>`;
const link = (id: string) => `<link rel="stylesheet" href="/a/lib/v2/font-${id}.css">`;
const rewritten = (text: string) => rewriteGoogleFonts([{ kind: "html", text }])[0] ?? "";

// A case without a third entry must come back unchanged. Nunito and Rubik both map to Inter, which
// is linked once. "Odd Code" and "Odd Serif" are in no list of known families, so the words "code"
// and "serif" in their names decide.
for (const [what, page, expected = page] of [
  ["a family that isn't asked for", "<style>p{font-family:Lora}</style>"],
  [
    "another path or a font file",
    `<link href="${HOST}/icon?family=Lora"><link rel=preload href="//fonts.gstatic.com/a">`,
  ],
  ["a connection hint", '<link rel="preconnect" href="https://fonts.gstatic.com">x', "x"],
  ["an icon font", asks("family=Material+Symbols+Outlined"), ""],
  [
    "a carried and two replaced families",
    asks("family=LATO:wght@400;700&amp;family=Nunito&amp;family=Rubik"),
    `${link("lato")}\n${link("inter")}`,
  ],
  [
    "an import rule in the older form",
    `<style>@import '${HOST}/css?family=Odd+Code:400|Odd+Serif' screen;p{}</style>`,
    "<style>@import url(/a/lib/v2/font-jetbrains-mono.css);\n@import url(/a/lib/v2/font-source-serif-4.css);p{}</style>",
  ],
  [
    "an import rule without its semicolon",
    `<style>@import url( "${HOST}/css?family=Lato" )</style><p>Tea &amp; cake`,
    "<style>@import url(/a/lib/v2/font-lato.css);</style><p>Tea &amp; cake",
  ],
  [
    "style attributes, but no text",
    `${asks("family=Karla")}<p style="font-family:Karla"><p style='font-family: "Karla", x'>font-family:Karla;`,
    `${link("inter")}<p style="font-family:'Inter'"><p style='font-family: &quot;Inter&quot;, x'>font-family:Karla;`,
  ],
  [
    "variables and shorthands",
    `${asks("family=Karla&family=Lora")}<style>a{--text: "Karla", serif;font:italic 600 1.2em/1.5 Karla,serif}b{font:clamp(1em, 2vw, 3em)"Lora"!important;--label:12px Lora}</style>`,
    `${link("inter")}\n${link("source-serif-4")}<style>a{--text: 'Inter', serif;font:italic 600 1.2em/1.5 'Inter',serif}b{font:clamp(1em, 2vw, 3em)'Source Serif 4'!important;--label:12px Lora}</style>`,
  ],
] as [string, string, string?][]) {
  test(`fonts: ${what}`, () => assert.equal(rewritten(page), expected));
}

test("a stylesheet is renamed for a later page's fonts, by the page's own fallback", () => {
  // "Odd" says nothing about its category, and its first declaration lists no generic family. The
  // second one has `ui-serif`, which counts as `serif`. The stylesheet stands first, so this also
  // needs the renames to be complete before any file is rewritten.
  const files = [
    { kind: "css", text: 'a{font-family:Odd}b{font-family: "odd", ui-serif}' },
    { kind: "html", text: asks("family=Odd") },
  ];
  assert.deepEqual(rewriteGoogleFonts(files), [
    "a{font-family:'Source Serif 4'}b{font-family: 'Source Serif 4', ui-serif}",
    link("source-serif-4"),
  ]);
});

test("a script's CSS gets the fonts, and its other words stay", () => {
  // String.raw keeps the backslashes, so the script really contains escaped quotes around one of
  // the names.
  const code = String.raw`[
    "@import '${HOST}/css?family=Lora'; p { font-family: 'Lora' } b { font: 16px \"Lora\", serif }",
    "font-family:Lora", "Lora",
    { fontFamily: "Lora, serif", label: "Lora" },
  ]`;
  // Cuts off the 8 characters of the opening tag and the 9 of the closing one, leaving the array
  // to evaluate.
  const [css, declaration, ...others] = runInNewContext(
    rewritten(`<script>${code}</script>`).slice(8, -9),
  );
  const rule = "@import url(/a/lib/v2/font-source-serif-4.css);";
  const used = "p { font-family: 'Source Serif 4' } b { font: 16px 'Source Serif 4', serif }";
  assert.equal(css, `${rule} ${used}`);
  assert.equal(declaration, "font-family:'Source Serif 4'");
  // The object was made in another context and has that context's prototype, which a strict
  // comparison rejects. The trip through JSON rebuilds it with this one's.
  assert.deepEqual(JSON.parse(JSON.stringify(others)), [
    "Lora",
    { fontFamily: "'Source Serif 4', serif", label: "Lora" },
  ]);
});

test("a script stays valid when its strings are rewritten", () => {
  // One string has double quotes and the other single ones, so a raw quote of either kind in a
  // replacement would end one of them. A raw line break between the two links would break the
  // first as well.
  const code = `["<link href='${HOST}/css?family=Lato|Karla'>", '<p style="font-family:Karla">'].join("")`;
  const script = rewritten(`<script>${code}</script>`).replace(/<\/?script>/g, "");
  assert.equal(
    runInNewContext(script),
    `${link("lato")}\n${link("inter")}<p style="font-family:'Inter'">`,
  );
});
