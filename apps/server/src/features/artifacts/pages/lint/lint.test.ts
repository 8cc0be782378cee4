// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the cases are scripts with templates
import assert from "node:assert/strict";
import { test } from "node:test";
import { pageNotes } from "./page-notes.ts";
import { unsafeHtmlWrite } from "./unsafe-html-write.ts";

const script = (code: string) => `<script>${code}</script>`;

for (const [page, ...expected] of [
  [
    '<img src="a.png"><a href=b.html><img src=a.png><video poster=c data=d>',
    /\(a.png, b.html, c, …\)/,
  ],
  ['<a href="#top"><a href="//example.test"><a href="mailto:a"><script src="/a/lib/v2/d3.js">'],
  ['<script src="/a/sdk/claude-v1.js"></script>'],
  ['<base href="/">', /from the root/],
  ['<iframe src="/x" src="https://example.test">', /from the root/, /frames its own files/],
  ["<!-- <img src=a> --><style><img src=b></style><!-- <img src=c>"],
  ["<script>new Function('x')", /code from text/],
  ['<p onclick="alert(1)">', /calls alert/],
  [script("window.confirm ('?')"), /calls alert/],
  [script("dialog.confirm(); reprompt(); api.fetch(); prefetch(); retrieval()")],
  ["<form>", /submits by GET/],
  ['<form method=post><form method=""><form onsubmit>'],
  [`<form>${script("event.preventDefault()")}`],
  [script("window.fetch; localStorage.x"), /uses localStorage, fetch, which/],
  ['<script src="https://example.test/d3@7"></script>', /loads D3 from example.test,/],
  [
    script('import("https://CDN.jsdelivr.net/npm/three@1/x"); "https://example.test/katex"'),
    /Three.js from CDN/,
  ],
  ['<script src="//example.test/d3-array/threejs/x"></script>', /styles from example.test,/],
  [
    "<link rel=stylesheet href=https://a.test/a.css><link rel=icon href=https://b.test/><script src=https://cdn.tailwindcss.com></script>",
    /styles from a.test, cdn.tailwindcss.com,/,
  ],
  [script('import React from "https://esm.sh/react"; "https://b.test/"'), /styles from esm.sh,/],
  [script('flag.src = "https://cdn.jsdelivr.net/flags/se.svg"')],
  [
    "<link rel=stylesheet href=https://fonts.googleapis.com/css2?family=Inter><script src=https://cdn.tailwindcss.com></script><script type=text/babel></script>",
  ],
  ["<script type=text/babel src=https://example.test/app.js></script>", /text\/babel .* left out/],
] as [string, ...RegExp[]][]) {
  test(`the notes on ${page}`, () => {
    const notes = pageNotes({ pages: [page], scripts: [], single: true });
    assert.equal(notes.length, expected.length, notes.join("\n"));
    for (const [at, note] of expected.entries()) assert.match(notes[at] ?? "", note);
  });
}

test("a folder's page may refer to the files beside it", () => {
  assert.deepEqual(pageNotes({ pages: ["<img src=a.png>"], scripts: [], single: false }), []);
});

const refusalOf = (code: string, page = "") =>
  unsafeHtmlWrite({ pages: [page], scripts: ["brivane.data.list('a')", code] });

for (const code of [
  'a.innerHTML = ""; b.innerHTML === text',
  "a.innerHTML = '<b>' // a comment\r\nnext()",
  "a.innerHTML = `<b>\n</b>`, b = c",
  'a.innerHTML = brivane.data.html`<ul>${all.map((x) => brivane.data.html`<li>${x["}`"]}`)}</ul>`;',
  "a.insertAdjacentHTML('beforeend', window.brivane.data.html`${x}`)",
  "a.outerHTML = DOMPurify.sanitize(f(x, ','))",
  "<p dangerouslySetInnerHTML={{ __html: DOMPurify.sanitize(x) }} />",
]) {
  test(`a page with data may write ${code}`, () => assert.equal(refusalOf(code), undefined));
}

for (const code of [
  "a.innerHTML += text",
  "a.innerHTML = `<b>${text}</b>`",
  "a.innerHTML = '<b>'\n  + text",
  "a.innerHTML = '<b>' /* joined: */ + text",
  "a.innerHTML = '' || text",
  "a.innerHTML = 'x' in y ? text : ''",
  "a.innerHTML = brivane.data.html`<b>${`;`}` + text",
  "a.innerHTML = brivane.data.html`<b>",
  "a.insertAdjacentHTML(where, text)",
  "document.writeln('<b>', text)",
  "h('p', { dangerouslySetInnerHTML: markup })",
  "a.innerHTML = DOMPurify.sanitize(text, options)",
  "a.innerHTML = DOMPurify.sanitize(a)\n  + text",
  "DOMPurify.addHook(f); a.innerHTML = DOMPurify.sanitize(text)",
]) {
  test(`a page with data may not write ${code}`, () => {
    assert.match(refusalOf(code) ?? "", /writes HTML from strings/);
    const withoutData = code.replaceAll("brivane.data", "own");
    assert.equal(unsafeHtmlWrite({ pages: [script(withoutData)], scripts: [] }), undefined);
  });
}

const LOCKED = '<script src="/a/lib/v2/mermaid.js"></script>';

for (const [code, page, refusal] of [
  ["mermaid.run(); 'https://mermaid.test'", LOCKED, /^$/],
  ["", '<script src="mermaid.min.js"></script>', /loads Mermaid from mermaid.min.js, which/],
  ["import('https://esm.sh/katex')", "", /loads KaTeX from https:\/\/esm.sh\/katex, which/],
  ["start({ 'secure': [], securityLevel })", LOCKED, /Mermaid a security option \(secure\)/],
  ["katex.render(x, y, { trust: true })", "", /KaTeX a security option \(trust\)/],
  ["a.innerHTML = text; 'mermaid.js'", "", /writes HTML from strings/],
] as const) {
  test(`the locked libraries and ${code || page}`, () => {
    assert.match(refusalOf(code, page) ?? "", refusal);
  });
}

test("a script made to have its text scanned over and over is refused", () => {
  assert.match(refusalOf("a.innerHTML = '' /*".repeat(100)) ?? "", /writes HTML from strings/);
});
