/*
 * Compiles small pages with the real bundler and the installed packages, then looks for telling
 * pieces of the resulting HTML, its notices or its error. Component files and HTML pages both
 * enter through compilePage, and one compiler serves them in turn, so a later page also shows that
 * nothing of an earlier one stays behind. The last two tests call the icon index and path helpers
 * directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { PageSource } from "../page-source.ts";
import { createPageCompiler } from "./compile-page.ts";
import { cutIconIndex } from "./icon-index.ts";
import { fromBundlerPath, toBundlerPath } from "./packages.ts";

/**
 * Shared by all the tests, since esbuild can be initialized only once in a thread.
 */
const { compilePage } = createPageCompiler(import.meta.dirname);

async function compiled(source: PageSource) {
  const result = await compilePage(source);
  assert.ok("html" in result, JSON.stringify(result));
  // The notices follow the script, so the last match is theirs. Where there are none, the index is
  // -1 and the slice leaves just the page's last character.
  const notices = result.html.slice(result.html.lastIndexOf("<!--\nThird-party"));
  return { html: result.html, notices };
}

test("a component becomes one page with only the classes and packages that it uses", async () => {
  const code = `import { Github, House } from "lucide-react";
    import { max } from "d3-array";
    import get from "lodash/get";
    import { Badge } from "@/components/ui/badge";
    export default () => <Badge className={'flex-grow'}><Github /><House />{max(get({}, "a", []))}</Badge>;`;
  const title = '<A> & "B"';
  const { html, notices } = await compiled({ kind: "jsx", code, title });
  assert.match(html, /^<!doctype html><html><head><meta charset="utf-8"><meta name="viewport"/);
  assert.ok(html.includes("<title>&lt;A&gt; &amp; &quot;B&quot;</title><style>"));
  // The first class stands in the page's code, the second only in the kit's badge source, so both
  // texts must reach the CSS builder.
  assert.ok(html.includes(".flex-grow{flex-grow:1}") && html.includes(".bg-secondary{"));
  assert.ok(html.endsWith("\n--></body></html>") && html.length < 350_000);
  for (const name of ["brivane-ui", "d3-array", "lodash", "lucide-react", "tailwindcss"]) {
    assert.match(notices, new RegExp(`^${name} `, "m"));
  }

  // Here d3-array is imported but never used. It adds no bytes to the script, and so it gets no
  // notice.
  const next = await compiled({
    kind: "jsx",
    code: 'import { max } from "d3-array"; export default () => <p />',
  });
  assert.ok(next.html.includes("<title>Page</title>") && !next.html.includes(".bg-secondary"));
  assert.doesNotMatch(next.notices, /brivane-ui|d3-array/);
});

const ROOTS = "react, react-dom, recharts, lucide-react, lodash, d3, papaparse";

// In the last case "export" is only a button's text. The compiler appends an empty export, which
// makes the file a module, so the entry's import of a default fails instead of giving a blank
// page.
for (const [code, expected] of [
  [
    '\nimport "./secrets.json"',
    `The page could not be compiled (line 2): "./secrets.json" cannot be imported here. A page may import only ${ROOTS} and brivane-ui (@/components/ui/...).`,
  ],
  [`import ${JSON.stringify(import.meta.filename)}`, "cannot be imported here"],
  ['require("yaml")', "cannot be imported here"],
  ['import "d3-array/../yaml"', "cannot be imported here"],
  [
    'import "@/components/ui/calendar"',
    "cannot be imported here. brivane-ui has only accordion, alert, avatar,",
  ],
  ['import "lodash/../yaml/package.json"', "is outside the lodash package"],
  ['import { Nope } from "lucide-react"; export default Nope', 'for import "Nope"'],
  [
    "function App() { return <button>export</button> }",
    'it has no default export. Write "export default" before the component to show.',
  ],
] as const) {
  test(`${code.trim().slice(0, 40)} is refused`, async () => {
    const result = await compilePage({ kind: "jsx", code });
    assert.ok(
      "error" in result && result.error.includes(expected),
      JSON.stringify(result).slice(0, 300),
    );
  });
}

const PLAY_CDN = '<script src="https://cdn.tailwindcss.com"></script>';
const marked = (code: string) => `<SCRIPT type=text/babel>${code}</SCRIPT >`;

test("a page without a marked script outside comments stays as it is", async () => {
  // The comment is matched as a whole, so no marked script is found and even the play CDN's script
  // stays.
  const code = `${PLAY_CDN}<!-- ${marked("<p/>")} -->`;
  assert.equal((await compiled({ kind: "html", code })).html, code);
});

test("marked scripts replace their shims, before the real closing tags", async () => {
  // These closing tags are decoys: inserting at the first textual match would put the style inside
  // the comment.
  const kept = '<!-- </head></body> --><script>"</head></body>"</script>';
  const shims = `<script src=//unpkg.com/react@18/umd/react.js></script>${PLAY_CDN}<script> tailwind.config = {}</script>`;
  const code = `<head>${shims}${kept}</head><body class="p-7">${marked("alert('$&')")}</body>`;
  const { html } = await compiled({ kind: "html", code });
  assert.ok(html.startsWith(`<head>${kept}<style>`) && html.includes(".p-7{"));
  assert.ok(
    html.includes('</style></head><body class="p-7"><script>') && html.endsWith("--></body>"),
  );
  // Used as a replacement string, the "$&" would turn into the matched text, so the script must be
  // inserted by slicing.
  assert.ok(html.includes('alert("$&")'));
});

test("without the play CDN a page gets no CSS; errors tell the line of the scripts and of the file", async () => {
  const { html, notices } = await compiled({ kind: "html", code: `<p>${marked("1")}` });
  assert.ok(html.startsWith("<p><script>") && !notices.includes("tailwindcss"));
  const result = await compilePage({ kind: "html", code: `\n\n${marked("1\n2")}${marked("(]")}` });
  assert.match(JSON.stringify(result), /compiled \(line 3\): .* \(In the file, that is line 4\.\)/);
});

test("the icon index is cut only where every icon is imported by name", () => {
  const lines = [
    "export { default as A, default as AIcon } from 'a';",
    "export { default as B } from 'b';",
  ];
  const index = lines.join("\n");
  const named = 'import { AIcon as Own } from "lucide-react";';
  assert.equal(cutIconIndex(index, named), `${lines[0]}\nexport {};`);
  // The package is mentioned twice but only one mention is a named import, so any icon might be
  // needed.
  assert.equal(cutIconIndex(index, `${named} import * as all from 'lucide-react'`), index);
  assert.equal(cutIconIndex(index, 'import { icons } from "lucide-react"'), index);
});

test("a path with a drive letter crosses to the bundler and back", () => {
  assert.equal(toBundlerPath("C:\\app\\a.js"), "/C:/app/a.js");
  // The slashes aren't turned back, since Windows accepts them as they are.
  assert.equal(fromBundlerPath("/C:/app/a.js"), "C:/app/a.js");
});
