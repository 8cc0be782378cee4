// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the cases are scripts with templates
import assert from "node:assert/strict";
import { test } from "node:test";
import { lintPage } from "./lint-page.ts";
import type { PageInput } from "./read-page.ts";

function notesOn(input: PageInput): string[] {
  const findings = lintPage(input);
  assert.ok("notes" in findings, JSON.stringify(findings));
  return findings.notes;
}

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
  [script("window.confirm ('?')"), /calls alert/],
  [script("dialog.confirm(); reprompt(); api.fetch(); prefetch(); retrieval()")],
  [script("// No alert() or localStorage here\n const sample = `fetch('a')`")],
  [script("const { confirm } = dialogs; window.alert = show; confirm(); alert()")],
  ["<script type=text/babel>useState()</script>", /uses useState without an import/],
  ["<form>", /submits by GET/],
  ['<form method=post><form method=""><form onsubmit>'],
  [`<form>${script("event.preventDefault()")}`],
  [script("window.fetch; typeof localStorage"), /uses localStorage, fetch, which/],
  [script('d3.csv("a.csv").then(draw); d3.csvParse(text)'), /uses d3.csv, which/],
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
  [script('import("https://esm.sh/react"); "https://b.test/"'), /styles from esm.sh,/],
  [script('flag.src = "https://cdn.jsdelivr.net/flags/se.svg"')],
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
    assert.equal(notes.length, expected.length, notes.join("\n"));
    for (const [at, note] of expected.entries()) assert.match(notes[at] ?? "", note);
  });
}

test("a component's pictures have to be in it, since no folder can hold one", () => {
  const [note = ""] = notesOn({ pages: [], scripts: ['<img src="a.png" />'], single: true });
  assert.match(note, /\(a.png\).* a picture as a data: address/);
});

test("a component is told which components and hooks it forgot to import", () => {
  const code = `import { Sun as Light } from "lucide-react"; const { useRef } = React;
    const useOwn = () => useRef(), Own = () => <Light.Ray />, text = "<Moon />";
    export default ({ as: Tag }) => { const [a] = useState(useOwn()), b = useRef<string>(""); return <Tag><Own /><Trophy a={a} /><p>{text}</p></Tag>; }`;
  const notes = notesOn({ pages: [], scripts: [code], single: true });
  assert.deepEqual(
    notes.map((note) => /uses (.*) without/.exec(note)?.[1]),
    ["Trophy, string, useState"],
  );
});

test("a folder's page may refer to the files beside it", () => {
  assert.deepEqual(notesOn({ pages: ["<img src=a.png>"], scripts: [], single: false }), []);
});

function refusalOf(code: string, page = "", reading = "brivane.data.list('a')") {
  const findings = lintPage({ pages: [page], scripts: [reading, code] });
  return "refusal" in findings ? findings.refusal : "";
}

const ESCAPE =
  "const esc = (text) => String(text).replace(/[&<>\"']/g, (char) => `&#${char.charCodeAt(0)};`);";
const ESCAPE_BY_BROWSER =
  "function esc(text) { const p = document.createElement('p'); p.textContent = text; return p.innerHTML; }";

for (const code of [
  'a.innerHTML = ""; b.innerHTML === text',
  "a.innerHTML = '<b>' // a comment\r\nnext()",
  'a.innerHTML = brivane.data.html`<ul>${all.map((x) => brivane.data.html`<li>${x["}`"]}`)}</ul>`;',
  "a.insertAdjacentHTML('beforeend', window.brivane.data.html`${x}`)",
  "const { html: h } = brivane.data; a.innerHTML = h`<p>${x}</p>`",
  "a.outerHTML = DOMPurify.sanitize(f(x, ','))",
  "<p dangerouslySetInnerHTML={{ __html: DOMPurify.sanitize(x) }} />",
  `${ESCAPE} a.innerHTML = all.map((x, at) => \`<li data-key="\${x.key}" title="\${esc(x.text)}">\${at + 1}: \${esc(x.text)}, \${new Date(x.createdAt).toLocaleString()}</li>\`).join("")`,
  `${ESCAPE} const row = ({ text }, css) => '<tr class="' + css + '"><td>' + esc(text).replace(/\\n/g, "<br>") + "</td>";
    async function draw() { let html = ""; for (const x of await load()) html += row(x, "odd"); a.innerHTML = html || "<p>None</p>"; }`,
  `${ESCAPE} const parts = []; all.forEach((x) => parts.push(\`<li>\${esc(x.text)}\`)); a.innerHTML = parts.join("")`,
  `${ESCAPE_BY_BROWSER} const ui = { item: (x) => "<li>" + esc(x.text) + "</li>" }; a.innerHTML = all.reduce((html, x) => html + ui.item(x), "")`,
  `const esc = (text) => text.split("&").join("&amp;").split("<").join("&lt;"); a.innerHTML = esc(x.text)`,
  `const Text = { ${ESCAPE.replace("const esc =", "escape:").replace(/;$/, "")} }; const { escape } = Text; a.innerHTML = escape(x.text)`,
  `${ESCAPE} const html = (texts, ...values) => texts.reduce((all, text, at) => all + text + (at < values.length ? esc(values[at]) : ""), ""); a.innerHTML = html\`<b>\${x.text}</b>\``,
  `${ESCAPE} class View { row(x) { return "<li>" + esc(x.text); } draw(all) { a.innerHTML = all.map((x) => this.row(x)).join(""); } } new View().draw(all)`,
  "let state = { all: [], page: 1 }; const change = (some) => { state = { ...state, ...some }; a.innerHTML = `<b>${state.page}</b>`; }; load().then((all) => change({ all }))",
  "const votes = {}; for (const x of all) votes[x.text] = (votes[x.text] || 0) + 1; a.innerHTML = `<b>${votes.tea ?? 0}</b>`",
  "const votes = {}; for (const x of all) votes[x.text] = (votes[x.text] || 0) + 1; a.innerHTML = Object.values(votes).map((count) => `<b>${count}</b>`).join('')",
  `${ESCAPE} const votes = all.reduce((sums, x) => { sums[x.text] = (sums[x.text] || 0) + 1; return sums; }, {});
    a.innerHTML = Object.entries(votes).sort((one, two) => two[1] - one[1]).map(([name, count]) => \`<li>\${esc(name)}: \${count}\`).join("")`,
  `${ESCAPE} const votes = new Map(); for (const x of all) votes.set(x.text, (votes.get(x.text) ?? 0) + 1);
    a.innerHTML = [...votes].sort().map(([name, count]) => \`<li>\${esc(name)}: \${count}\`).join("") + votes.get("tea"); votes.forEach((count) => { a.innerHTML += count; })`,
  "const state = { votes: {} }; for (const x of all) state.votes[x.text] = (state.votes[x.text] || 0) + 1; a.innerHTML = `<b>${state.votes.tea}</b>`",
  `const esc = (() => { ${ESCAPE.replace("esc", "inner")} return (text) => inner(text); })(); a.innerHTML = esc(x.text)`,
  "const DAYS = ['Mon', 'Tue']; a.innerHTML = DAYS.map((day) => `<th>${day}</th>`).join('')",
  "const COLOURS = { tea: 'red' }; a.innerHTML = `<i style=\"color: ${COLOURS[x.kind] ?? 'black'}\">${all.length}</i>`",
  "const euro = new Intl.NumberFormat('de'); a.innerHTML = `<b>${euro.format(x.sum)}</b> ${Number(x.sum).toFixed(2)}`",
]) {
  test(`a page with data may write ${code}`, () => assert.equal(refusalOf(code), ""));
}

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
  "a.innerHTML = text.replace('<', '&lt;')",
  "a.innerHTML = text.replace(/<[^>]*>/g, '')",
  "a.innerHTML = String.raw`<b>${text}</b>`",
  "$(list).append('<li>' + text + '</li>')",
  "const load = (done) => list('a', done); load((all) => { a.innerHTML = all.join(); })",
  "const load = () => new Promise((done) => list('a').then(done)); load().then((all) => { a.innerHTML = all.join(); })",
  "const listeners = []; listeners.push((all) => { a.innerHTML = all.join(); })",
  "const store = { list: () => brivane.data.list('a') }; store.list().then((all) => { a.innerHTML = all.join(); })",
  "const draw = (title, ...texts) => { a.innerHTML = texts.join(); }; draw('Tea', x.text)",
  "const draw = (title, text) => { a.innerHTML = text; }; draw(...all)",
  "const votes = {}; for (const x of all) votes[x.text] = 1; for (const name in votes) a.innerHTML += `<li>${name}`",
  "const votes = {}; for (const x of all) votes[x.text] = 1; a.innerHTML = Object.keys(votes).map((name) => `<li>${name}`)",
  "const votes = {}; for (const { text } of all) votes[text] = 1; a.innerHTML = Object.entries(votes).map(([name, count]) => `<li>${name}: ${count}`)",
  "const votes = new Map(); for (const x of all) votes.set(x.text, 1); votes.forEach((count, name) => { a.innerHTML += name; })",
  "const state = { votes: new Map() }; for (const x of all) state.votes.set(x.text, 1); state.votes.forEach((count, name) => { a.innerHTML += name; })",
  "const days = new Map([['Mon', []]]); for (const x of all) days.get(x.day).push(x.text); for (const [day, texts] of days) a.innerHTML += texts",
  "const teams = {}; for (const x of all) (teams[x.team] ||= []).push(x.text); for (const team in teams) a.innerHTML += teams[team].join()",
  "const teams = {}; for (const x of all) (teams[x.team] || (teams[x.team] = [])).push(x.text); a.innerHTML = Object.values(teams).map((texts) => texts.join())",
  "window.seen = {}; for (const x of all) seen[x.key] = x.text; a.innerHTML = seen.tea",
  "const state = { user: { name: '' } }; state.user.name = x.text; a.innerHTML = state.user.name",
  "class Store { #all = new Map(); set(key, text) { this.#all.set(key, text); } get(key) { return this.#all.get(key); } } const store = new Store(); store.set('a', x.text); a.innerHTML = store.get('a')",
  "let all, one; ({ all } = await load()); for (one of all) a.innerHTML += one",
  "const seen = {}; function keep(all) { seen.all = all; } load().then(keep); a.innerHTML = seen.all.join()",
  `${ESCAPE} a.innerHTML = \`<li onclick="pick('\${esc(text)}')">\``,
  `${ESCAPE} a.innerHTML = \`<input value=\${esc(text)}>\``,
  `${ESCAPE_BY_BROWSER} a.innerHTML = \`<input value="\${esc(text)}">\``,
]) {
  test(`a page with data may not write ${code}`, () => {
    assert.match(refusalOf(code), /writes HTML from strings/);
    const withoutData = code.replaceAll("brivane.data", "own");
    assert.equal(refusalOf(withoutData, "", "'https://brivane.test'"), "");
  });
}

test("a component with data may hold any text", () => {
  const code = `export default () => <label htmlFor="a">Is 5 > 3? {brivane.data.x} }</label>`;
  assert.deepEqual(notesOn({ pages: [], scripts: [code], single: true }), []);
});

test("a page with data and a syntax error is refused for that, with its line", () => {
  const refusal = refusalOf("a.innerHTML =\n text)");
  assert.match(refusal, /^Not published: .* can't be checked\. .* \(line 2, "text\)"\)/);
});

test("the refusal names the value that is left to mend", () => {
  const list = (values: string) =>
    `${ESCAPE} a.innerHTML = "<ul>" + all.map((x) => \`${values}\`).join("")`;
  const values = "<li>${esc(x.text)} ${x.sum} ${x.name}";
  assert.match(refusalOf(list(values)), /Not escaped .*: "x.sum", "x.name"\.$/);
  assert.match(refusalOf(list("<li onclick=\"pick('${x.key}')\">")), /handler .*: "x.key"/);
});

for (const way of [
  "window.brivane?.data.list('a')",
  "const { data } = brivane",
  "self['brivane']",
  "parent.postMessage({ brivaneData: call }, '*', [port])",
]) {
  test(`a page reaches its data by ${way}`, () => {
    assert.match(refusalOf("a.innerHTML = text", "", way), /keeps data/);
  });
}

test("the scripts of a folder's pages have nothing to do with one another", () => {
  const pages = [
    script("const label = 'Tea'; a.innerHTML = `<b>${label}</b>`;"),
    script("const label = brivane.data.list('a'); a.textContent = label;"),
  ];
  assert.deepEqual(notesOn({ pages, scripts: [] }), []);
  const { refusal = "" } = lintPage({ pages: [pages.join("")], scripts: [] }) as {
    refusal?: string;
  };
  assert.match(refusal, /writes HTML/);
});

test("a moved page may put stored texts into HTML and ids into handlers, but no text into code", () => {
  const refusalWith = (value: string) =>
    refusalOf(
      `claude.use("db").then(draw); const draw = (all) => { a.innerHTML = all.map((x) => \`<li title="\${x.text}" onclick="pick('\${${value}}')">\${x.text}\`) }`,
      '<script src="/a/sdk/claude-v1.js"></script>',
      "",
    );
  assert.equal(refusalWith("x.id"), "");
  assert.match(refusalWith("x.text"), /puts what members enter into its own code/);
});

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
    assert.match(refusalOf(code, page), refusal);
  });
}
