// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the cases are scripts with templates
import assert from "node:assert/strict";
import { test } from "node:test";
import { lintPage } from "./lint-page.ts";
import type { PageInput } from "./read-page.ts";

/**
 * Lints a page that is expected to go up. A refusal fails here with its JSON text as the message,
 * and the assertion also narrows the union, so that `findings.notes` type-checks below.
 */
function notesOn(input: PageInput): string[] {
  const findings = lintPage(input);
  assert.ok("notes" in findings, JSON.stringify(findings));
  return findings.notes;
}

/**
 * Cases that need attributes on the tag, such as `type=module`, replace `<script` in the result.
 */
const script = (code: string) => `<script>${code}</script>`;

for (const [page, ...expected] of [
  [
    '<img src="a.png"><a href=b.html><img src=a.png><video poster=c data=d>',
    /\(a.png, b.html, c, …\)/,
  ],
  [
    `<style>p{background:url(a.png)}</style>${script('import("./b.js"); c.download = "d.png"; "data:e.png"')}`,
    /\(a.png, .\/b.js\)/,
  ],
  [script('const rows = [{ name: "a.jpg", path: "./b" }]; savePng("c.png");')],
  [
    '<a href="#top"><a href="../"><a href="//example.test"><a href="mailto:a"><script src="/a/lib/v2/d3.js">',
  ],
  ['<script src="/a/sdk/claude-v1.js"></script>'],
  ['<base href="/">', /from the root/],
  ['<iframe src="/x" src="https://example.test">', /from the root/, /frames its own files/],
  ["<!-- <img src=a> --><style><img src=b></style><!-- <img src=c>"],
  ["<script>new Function('x')", /code from text/],
  ['<p onclick="alert(&quot;a&quot;)">', /calls alert/],
  [script("Function('a', `return ${code}`)(b)"), /code from text/],
  [
    script(
      "Function('return this')(); Function('return require(\"' + name + '\")'); a.Function(b)",
    ),
  ],
  [script("window.confirm ('?')"), /calls alert/],
  [script("dialog.confirm(); reprompt(); api.fetch(); prefetch(); retrieval()")],
  [script("// No alert() or localStorage here\n const sample = `fetch('a')`")],
  [script("const { confirm } = dialogs; window.alert = show; confirm(); alert()")],
  ["<script type=text/babel>useState()</script>", /uses useState without an import/],
  ["<form>", /submits by GET/],
  ['<form method=post><form method=""><form onsubmit>'],
  [`<form>${script("event.preventDefault()")}`],
  [script("window.fetch; typeof localStorage"), /uses localStorage, fetch, which/],
  [script("var localStorage = window.localStorage"), /uses localStorage, which/],
  [script('d3.csv("a.csv").then(draw); d3.csvParse(text)'), /uses d3.csv, which/],
  ['<script src="https://example.test/d3@7"></script>', /loads D3 from example.test,/],
  [
    script('import("https://CDN.jsdelivr.net/npm/three@1/x"); "https://example.test/katex"'),
    /Three.js from CDN/,
  ],
  [
    '<script src="https://unpkg.com/recharts/umd/Recharts.js"></script>',
    /Recharts from unpkg.com, .*: load it by import \* as Recharts/,
  ],
  ['<script src="//example.test/d3-array/threejs/x"></script>', /styles from example.test,/],
  [
    "<link rel=stylesheet href=https://a.test/a.css><link rel=icon href=https://b.test/><script src=https://cdn.tailwindcss.com></script>",
    /styles from a.test, cdn.tailwindcss.com,/,
  ],
  [script('import("https://esm.sh/react"); "https://b.test/"'), /styles from esm.sh,/],
  [script('flag.src = "https://cdn.jsdelivr.net/flags/se.svg"')],
  [
    `<img src=//a.test/1><iframe src="https://b.test"></iframe><p style="background: url('https://c.test/1')">${script('const all = [{ "imageUrl": "https://d.test/1" }]; p.innerHTML = `<img alt="" src="https://e.test/1">`')}`,
    /pictures, .* from a.test, b.test, c.test, d.test, e.test,/,
  ],
  [
    `<a href="https://a.test/1.png"><style>@font-face { src: url("https://a.test/a.woff") }</style>${script('background = new URL("https://a.test/1.png"); const link = { url: "https://a.test/1.png" }')}`,
  ],
  [
    "<link rel=stylesheet href=https://fonts.googleapis.com/css2?family=Inter><script src=https://cdn.tailwindcss.com></script><script type=text/babel></script>",
  ],
  [
    '<link rel=stylesheet href="https://fonts.googleapis.com/icon?family=Material+Icons">',
    /styles from fonts.googleapis.com \(an icon font\),/,
  ],
  [
    `${script("tailwind.config = {}")}<script type=text/babel></script>`,
    /tailwind.config is left out/,
  ],
  [script("await x").replace("<script", "\n<script type=module")],
  [script("show(await x)").replace("<script", "<script type=module")],
  [script("await x\ny z").replace("<script", "<script type=module"), /\(line 2, "y z"\)/],
  [`\n${script("\nawait x")}`, /syntax error \(line 3, "await x"\): /],
  [script("const p = <p>Text</p>"), /syntax error/],
  [script('import "/a/lib/v2/three.module.js"'), /outside a module\.$/],
  [script("a = '</script>'"), /"a = '"\): .* write it as "<\\\/script>"/],
  ["<script type=text/babel src=https://example.test/app.js></script>", /text\/babel .* left out/],
] as [string, ...RegExp[]][]) {
  test(`the notes on ${page}`, () => {
    const notes = notesOn({ pages: [page], scripts: [], single: true });
    // The count comes first, since the loop below looks only at the expected positions and would
    // pass over a surplus note. On failure the message shows all the notes that came.
    assert.equal(notes.length, expected.length, notes.join("\n"));
    for (const [at, note] of expected.entries()) assert.match(notes[at] ?? "", note);
  });
}

// The code is handed over in `scripts` with no page at all, which is how these tests pass a
// component. The default of "" turns an absent note into a failed match.
test("a component's pictures have to be in it, since no folder can hold one", () => {
  const [note = ""] = notesOn({ pages: [], scripts: ['<img src="a.png" />'], single: true });
  assert.match(note, /\(a.png\).* a picture as a data: address/);
});

test("a component is told which components and hooks it forgot to import", () => {
  // `Light`, `useRef`, `useOwn`, `Own` and `Tag` are each mentioned outside a use, in an import, a
  // pattern, a declaration or a parameter, so they count as declared. `Moon` stands only in a
  // string. `useRef<string>("")` parses as the comparison `useRef < string > ("")`, which is how
  // the type `string` gets among the missing names.
  const code = `import { Sun as Light } from "lucide-react"; const { useRef } = React;
    const useOwn = () => useRef(), Own = () => <Light.Ray />, text = "<Moon />";
    export default ({ as: Tag }) => { const [a] = useState(useOwn()), b = useRef<string>(""); return <Tag><Own /><Trophy a={a} /><p>{text}</p></Tag>; }`;
  const notes = notesOn({ pages: [], scripts: [code], single: true });
  assert.deepEqual(
    notes.map((note) => /uses (.*) without/.exec(note)?.[1]),
    ["Trophy, string, useState"],
  );
});

// The same kind of relative address gets a note in the cases above; only `single: false` makes the
// difference here.
test("a folder's page may refer to the files beside it", () => {
  assert.deepEqual(notesOn({ pages: ["<img src=a.png>"], scripts: [], single: false }), []);
});

/**
 * Gives the refusal, or "" if the page may go up, so comparing with "" asserts acceptance. HTML
 * writes are refused only on a page that reaches data, hence the default `reading`, which stands
 * in a script of its own before the code. Cases about pages without data have to replace it.
 */
function refusalOf(code: string, page = "", reading = "brivane.data.list('a')") {
  const findings = lintPage({ pages: [page], scripts: [reading, code] });
  return "refusal" in findings ? findings.refusal : "";
}

/**
 * Turns each of five characters into a numeric reference, `"` into `&#34;` for example. That
 * doesn't help in `onclick`, where the browser decodes the reference before it runs the code, nor
 * in an unquoted attribute, which ends at a space.
 */
const ESCAPE =
  "const esc = (text) => String(text).replace(/[&<>\"']/g, (char) => `&#${char.charCodeAt(0)};`);";
/**
 * The browser escapes `&`, `<` and `>` when it writes out an element's text, but leaves quotes as
 * they are, so the result can end a quoted attribute.
 */
const ESCAPE_BY_BROWSER =
  "function esc(text) { const p = document.createElement('p'); p.textContent = text; return p.innerHTML; }";

// Accepted because the written value can be judged on the spot, or after an SDK name is written
// out: with `const { data: db } = brivane`, `db.html` is read as `brivane.data.html`. In the case
// with `f` and `g`, `html` is declared twice and both times taken from the SDK, so the counts
// agree and the name still resolves. `$(a).html()` has no argument and so writes nothing.
for (const code of [
  'a.innerHTML = ""; b.innerHTML === text',
  "a.innerHTML = '<b>' // a comment\r\nnext()",
  'a.innerHTML = brivane.data.html`<ul>${all.map((x) => brivane.data.html`<li>${x["}`"]}`)}</ul>`;',
  "a.insertAdjacentHTML('beforeend', window.brivane.data.html`${x}`)",
  "const { html: h } = brivane.data; a.innerHTML = h`<p>${x}</p>`",
  "a.outerHTML = DOMPurify.sanitize(f(x, ','))",
  "<p dangerouslySetInnerHTML={{ __html: DOMPurify.sanitize(x) }} />",
  "const { html } = window.brivane.data; a.innerHTML = all.length > 0 ? html`<b>${all}</b>` : '<p>None</p>'",
  "const { data: db } = brivane; a.innerHTML = db.html`<p>${x}</p>`",
  "function f() { const html = brivane.data.html; a.innerHTML = html`${x}`; } function g() { const { html } = brivane.data; }",
  "a.setAttribute('onclick', 'go()'); a.setAttribute('title', text); const { innerHTML } = a",
  "$(a).html(); d3.select(a).html('<b>').text(x); frame.srcdoc = brivane.data.html`<p>${x}</p>`",
]) {
  test(`a page with data may write ${code}`, () => assert.equal(refusalOf(code), ""));
}

// Near misses of the accepted forms. In the case with `show`, `html` is declared twice but comes
// from the SDK once, so the name isn't resolved and its template doesn't count. A second argument
// to `sanitize`, a hook or a replacement of `DOMPurify` ends the trust in its result. The page's
// own escaping is never followed, whatever it does.
for (const code of [
  "a.innerHTML += text",
  "a.innerHTML = `<b>${text}</b>`",
  "a.innerHTML = '<b>'\n  + text",
  "a.innerHTML = '' || text",
  "a['innerHTML'] = text",
  "a.innerHTML = brivane.data.html`<b>${`;`}` + text",
  "a.insertAdjacentHTML(where, text)",
  "document.writeln('<b>', text)",
  "h('p', { dangerouslySetInnerHTML: markup })",
  "a.innerHTML = DOMPurify.sanitize(text, options)",
  "a.innerHTML = DOMPurify.sanitize(a)\n  + text",
  "DOMPurify.addHook(f); a.innerHTML = DOMPurify.sanitize(text)",
  "window.DOMPurify = window.DOMPurify || { sanitize: (x) => x }; a.innerHTML = DOMPurify.sanitize(text)",
  "a.innerHTML = text.replace('<', '&lt;')",
  "a.innerHTML = text.replace(/<[^>]*>/g, '')",
  "a.innerHTML = String.raw`<b>${text}</b>`",
  "const { html } = brivane.data; const show = (html) => { a.innerHTML = html`<p>${x}</p>`; }",
  "const html = String.raw; a.innerHTML = html`<b>${text}</b>`",
  "a.innerHTML = all.length ? brivane.data.html`<b>` : text",
  "Object.assign(a, { innerHTML: text })",
  "frame.srcdoc = text",
  "<iframe srcDoc={text} />",
  "a.setHTMLUnsafe(text)",
  "range.createContextualFragment(text)",
  "new DOMParser().parseFromString(text, 'text/html')",
  "d3.select(a).html((x) => x.text)",
  "a.setAttribute('onclick', brivane.data.html`pick(${text})`)",
  `${ESCAPE} a.innerHTML = \`<li onclick="pick('\${esc(text)}')">\``,
  `${ESCAPE} a.innerHTML = \`<input value=\${esc(text)}>\``,
  `${ESCAPE_BY_BROWSER} a.innerHTML = \`<input value="\${esc(text)}">\``,
]) {
  test(`a page with data may not write ${code}`, () => {
    assert.match(refusalOf(code), /writes HTML from strings/);
    // The same write has to pass once nothing reaches data, which shows that the refusal depends
    // on both together. The reading is now a mere string with the SDK's name in a host, and that
    // doesn't count as data.
    const withoutData = code.replaceAll("brivane.data", "own");
    assert.equal(refusalOf(withoutData, "", "'https://brivane.test'"), "");
  });
}

for (const code of [
  "// for brivane",
  "document.querySelector('.brivane-card')",
  "<p>Welcome to brivane</p>",
]) {
  test(`a page without data may hold ${code}`, () => {
    assert.equal(refusalOf("a.innerHTML = text", "", code), "");
    // The leading `)` makes the script impossible to parse. Comments, strings and markup can't be
    // told from code then, so the bare name is enough to count as data.
    assert.match(refusalOf("a.innerHTML = text", "", `) ${code}`), /keeps data/);
  });
}

test("a component with data may hold any text", () => {
  // The text holds a bare `>` and `}`, which JSX's grammar doesn't allow there, yet no syntax
  // error may be noted. `htmlFor` isn't among the HTML properties either.
  const code = `export default () => <label htmlFor="a">Is 5 > 3? {brivane.data.x} }</label>`;
  assert.deepEqual(notesOn({ pages: [], scripts: [code], single: true }), []);
});

test("a script with a syntax error is judged by its text, and the refusal also names the error", () => {
  const refusal = refusalOf("a.innerHTML =\n text)");
  assert.match(refusal, /writes HTML .* \(line 2, "text\)"\)/);
  // The `)` at the end forces the judgement by text. Both values are whole literals with no `+` or
  // `.` after them, which the pattern lets through.
  for (const safe of ["a.innerHTML = '<b>'", "p = { dangerouslySetInnerHTML: { __html: `` } }"]) {
    assert.equal(refusalOf(`${safe}; b.innerHTML = brivane.data.html\`\`; )`), "");
  }
  // Here a `+` follows the literal, so the literal isn't the whole value.
  assert.match(refusalOf("a.innerHTML = '<b>' + text; )"), /writes HTML/);
});

test("a handler is judged whole, also behind a comparison", () => {
  // In HTML `<!-->` is already a complete comment, so the button after it is live. The `>` inside
  // the quoted handler must not end the tag, or the write behind it would be lost.
  const page = '<!--><button onclick="if (all.length > 0) a.innerHTML = all.join()">Show</button>';
  assert.match(refusalOf("", page), /writes HTML/);
});

test("the refusal names each write that is left to mend", () => {
  const refusal = refusalOf(
    "a.innerHTML = ''; b.innerHTML = `<b>${text}</b>`; c.outerHTML += text",
  );
  // The fixed `''` isn't named, and the other two come in the order of the source, although the
  // walk meets them backwards. The `$` makes sure that nothing follows the list.
  assert.match(
    refusal,
    /To change: "b.innerHTML = `<b>\$\{text\}<\/b>`", "c.outerHTML \+= text"\.$/,
  );
});

// Each is the page's only sign of data, since it takes the place of the default reading. They
// cover optional chaining, destructuring, a name in brackets, code inside a string for a frame,
// and a message with a `brivaneData` key.
for (const way of [
  "window.brivane?.data.list('a')",
  "const { data } = brivane",
  "self['brivane']",
  "frame.srcdoc = '<p onclick=\"brivane.data.me()\">'",
  "parent.postMessage({ brivaneData: call }, '*', [port])",
]) {
  test(`a page reaches its data by ${way}`, () => {
    assert.match(refusalOf("a.innerHTML = text", "", way), /keeps data/);
  });
}

test("a moved page is never refused, since its runtime cleans what it hands out", () => {
  const page = '<script src="/a/sdk/claude-v1.js"></script>';
  // A handler built from a stored value, which is refused on a page that uses `brivane.data`. The
  // empty reading leaves the script tag as the only sign of what the page works with.
  const code =
    "claude.use('db').then((db) => { a.innerHTML = `<li onclick=\"pick('${db.x}')\">`; })";
  assert.equal(refusalOf(code, page, ""), "");
});

const LOCKED = '<script src="/a/lib/v2/mermaid.js"></script>';

// The pattern `/^$/` stands for no refusal. A host such as mermaid.test or a string 'mermaid.js'
// doesn't count as loading the library, so the last row is refused for its HTML write alone.
// Quoted keys count as options too, as `'secure'` shows.
for (const [code, page, refusal] of [
  ["mermaid.run(); 'https://mermaid.test'", LOCKED, /^$/],
  ["", '<script src="mermaid.min.js"></script>', /loads Mermaid from mermaid.min.js, which/],
  ["import('https://esm.sh/katex')", "", /loads KaTeX from https:\/\/esm.sh\/katex, which/],
  ["start({ 'secure': [], securityLevel })", LOCKED, /Mermaid a security option \(secure\)/],
  ["katex.render(x, y, { trust: true })", "", /KaTeX a security option \(trust\)/],
  ["a.innerHTML = text; 'mermaid.js'", "", /writes HTML from strings/],
] as const) {
  test(`the locked libraries and ${code || page}`, () => {
    assert.match(refusalOf(code, page), refusal);
  });
}
