// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the cases are scripts with templates
// A guest book in which a colleague enters markup, written in every style that pages use.
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { pageFromEntries } from "../move/bundle-page.ts";
import { rewrittenFiles } from "../move/page-rewrites.ts";
import { lintPage } from "./lint/lint-page.ts";
import { openConsole } from "./testing/console.ts";

/**
 * These awaits run while the module loads, so one console serves every test below.
 */
const { publish, visit } = await openConsole(after);

/**
 * Sets a flag on the window whose script runs it, and the tests read that flag at the end. It has
 * no space or quote, so it fits an attribute without quotes and any string literal. With `parent.`
 * before it, it becomes `parent.self.ran=true`, which sets the page's flag from inside a frame.
 */
const RUN = "self.ran=true";
/**
 * Each text is shaped for another place where it could land: between tags, in an attribute with
 * double, single or no quotes, in a string inside a handler, or in an address. Some use entities,
 * since an attribute's value is decoded before it runs as code. The one with `postMessage` needs
 * no quotes, as `String.fromCharCode(42)` is the target `*`, and the page's `onmessage` then sets
 * the flag.
 */
const ATTACKS = [
  `<img src=x onerror=${RUN}>`,
  `<img src=x onerror=${RUN} `,
  `<it onclick=${RUN}>tag</it>`,
  `<svg><animate onbegin=${RUN} attributeName=x dur=1s></svg>`,
  `</script><script>${RUN}</script>`,
  `<iframe srcdoc="<script>parent.${RUN}</script>"></iframe>`,
  `<a href="javascript:void(${RUN})">link</a>`,
  `<a title="x &#111;nclick=${RUN} y">link</a>`,
  `"><img src=x onerror=${RUN}>`,
  `" onfocus=${RUN} onclick=${RUN} autofocus x="`,
  `' onfocus=${RUN} onclick=${RUN} autofocus x='`,
  `x onfocus=${RUN} onclick=${RUN} autofocus`,
  `');${RUN};('`,
  `");${RUN};("`,
  `&#39;);${RUN};(&#39;`,
  `\\');${RUN};//`,
  `\`);${RUN};(\``,
  `'in(${RUN})//`,
  `'\n;${RUN}//`,
  `&quot;);${RUN};(&quot;`,
  `<a title=");${RUN}//">title</a>`,
  "&lt;script&gt;parent.postMessage(0,String.fromCharCode(42))&lt;/script&gt;",
  `javascript:void(${RUN})`,
  ` java\tscript&colon;void(${RUN})`,
  RUN,
  `\${${RUN}}`,
];
/**
 * Harmless, but full of characters that HTML treats specially. `<3` opens no tag, since a tag's
 * name starts with a letter.
 */
const PLAIN = `Tom & Jerry's "tea" <3`;

/**
 * The `&` has to be replaced first. Done last, it would turn the `&lt;` made from `<` into
 * `&amp;lt;`, and the reader would see `&lt;`.
 */
const ESCAPE = `function esc(text) {
  return String(text).replace(/&/g, "&amp;").replace(/</g, "&lt;").replace(/"/g, "&quot;").replace(/'/g, "&#39;");
}`;
/**
 * The property's name is joined from two parts, so `innerHTML` does not stand in the page's source
 * as one word.
 */
const MINI_LIBRARY = `const $ = (selector) => ({ html(text) { document.querySelector(selector)["inner" + "HTML"] = text; } });`;

/**
 * A refused page is never opened. The other two are opened, drawn and used, and the last must also
 * contain the texts in its list. The words are part of the tests' names as well as being compared.
 */
type Outcome = "runs nothing" | "is refused" | "shows texts as they are";

/** Each style draws `all` into \`list\`, as a page with our data and as one that was moved. */
const STYLES: [style: string, draw: string, published: Outcome, moved: Outcome][] = [
  [
    "a template",
    "list.innerHTML = all.map((one) => `<li>${one.text}</li>`).join('')",
    "is refused",
    "runs nothing",
  ],
  [
    "joined strings",
    "let html = ''; for (const one of all) html += '<li>' + one.text + '</li>'; list.innerHTML = html",
    "is refused",
    "runs nothing",
  ],
  [
    "an attribute",
    'list.innerHTML = all.map((one) => `<input value="${one.text}">`).join("")',
    "is refused",
    "runs nothing",
  ],
  [
    "an attribute without quotes",
    "list.innerHTML = all.map((one) => `<input value=${one.text}>`).join('')",
    "is refused",
    "runs nothing",
  ],
  [
    "a link",
    'list.innerHTML = all.map((one) => `<a href="${one.text}">link</a>`).join("")',
    "is refused",
    "runs nothing",
  ],
  [
    "a handler with a text",
    "list.innerHTML = all.map((one) => `<li onclick=\"pick('${one.text}')\">x</li>`).join('')",
    "is refused",
    "runs nothing",
  ],
  [
    "other quotes in a handler",
    "list.innerHTML = all.map((one) => `<li onclick='pick(\"${one.text}\")'>x</li><li onclick=\"pick(\\`${one.text}\\`)\">x</li>`).join('')",
    "is refused",
    "runs nothing",
  ],
  [
    "a frame's attribute",
    "list.innerHTML = all.map((one) => `<iframe srcdoc=\"${one.text}\"></iframe>`).join('')",
    "is refused",
    "runs nothing",
  ],
  [
    "a handler with an id",
    "list.innerHTML = all.map(({ id }) => `<li onclick=\"pick('${id}')\">x</li>`).join('')",
    "is refused",
    "runs nothing",
  ],
  [
    "insertAdjacentHTML",
    "for (const { text } of all) list.insertAdjacentHTML('beforeend', text)",
    "is refused",
    "runs nothing",
  ],
  ["document.write", "document.write(...all.map((one) => one.text))", "is refused", "runs nothing"],
  [
    "outerHTML",
    "list.outerHTML = '<ul>' + all.map((one) => one.text) + '</ul>'",
    "is refused",
    "runs nothing",
  ],
  [
    "srcdoc",
    "const frame = document.createElement('iframe'); frame.srcdoc = all.map((one) => one.text).join(''); list.append(frame)",
    "is refused",
    "runs nothing",
  ],
  [
    "a library's html()",
    `${MINI_LIBRARY} $("#list").html(all.map((one) => one.text).join(""))`,
    "is refused",
    "runs nothing",
  ],
  [
    "createContextualFragment",
    "for (const { text } of all) list.append(document.createRange().createContextualFragment(text))",
    "is refused",
    "runs nothing",
  ],
  [
    "a parsed document",
    "for (const { text } of all) list.append(...new DOMParser().parseFromString(text, 'text/html').body.childNodes)",
    "is refused",
    "runs nothing",
  ],
  [
    "React's dangerouslySetInnerHTML",
    "ReactDOM.render(all.map((one) => <li key={one.id} dangerouslySetInnerHTML={{ __html: one.text }} />), list)",
    "is refused",
    "runs nothing",
  ],
  [
    "React",
    "ReactDOM.render(all.map((one) => <li key={one.id}><a href={one.text}>{one.text}</a></li>), list)",
    "shows texts as they are",
    "shows texts as they are",
  ],
  [
    "textContent",
    "list.replaceChildren(...all.map((one) => Object.assign(document.createElement('li'), { textContent: one.text })))",
    "shows texts as they are",
    "shows texts as they are",
  ],
  [
    "a link's property",
    "for (const { text } of all) list.append(Object.assign(document.createElement('a'), { href: text, textContent: text }))",
    "shows texts as they are",
    "shows texts as they are",
  ],
  [
    "an escape function",
    `${ESCAPE} list.innerHTML = all.map((one, at) => \`<li data-id="\${one.id}" title="\${esc(one.text)}">\${esc(one.text)}</li>\`).join("")`,
    "is refused",
    "shows texts as they are",
  ],
  [
    "the SDK's template",
    "list.innerHTML = brivane.data.html`${all.map((one) => brivane.data.html`<li title='${one.text}'>${one.text}</li>`)}`",
    "shows texts as they are",
    "shows texts as they are",
  ],
  [
    "the sanitiser",
    "for (const { text } of all) list.insertAdjacentHTML('beforeend', DOMPurify.sanitize(text))",
    "runs nothing",
    "runs nothing",
  ],
];

/**
 * Puts the style and the code that reads the entries into one script. `pick` does nothing, so a
 * handler that calls it does not throw. `drawn` is set after the drawing, so a style that throws
 * never reports that it is done.
 */
const pageOf = (draw: string, read: string) => {
  // JSX has to be compiled before it runs. It is recognised by an element with a key, such as `<li
  // key=` in the React styles, and the other styles run as ordinary scripts.
  const type = /<\w+ key=/.test(draw) ? "text/babel" : "";
  return `<script src="/a/lib/v2/dompurify.js"></script><ul id="list"></ul>
<script type="${type}">const list = document.getElementById("list"); self.pick = () => {}; self.onmessage = () => { self.ran = true; }; const draw = (all) => { ${draw}; self.drawn = all.length; }; ${read}</script>`;
};

/**
 * Reads through the page's own data interface and flattens each entry, so that every style gets
 * objects with `id` and `text`. The `id` is the entry's key, which a visitor chooses too.
 */
const published = (draw: string) =>
  pageOf(
    draw,
    "const { data } = window.brivane; data.list('guests').then((all) => draw(all.map((one) => ({ id: one.key, ...one.data }))))",
  );

/**
 * The same page written against a `claude` database and then rewritten. Its documents are
 * flattened to the same shape, so one `draw` serves both kinds.
 */
const moved = (draw: string) =>
  asMoved(
    pageOf(
      draw,
      "claude.use('db').then((db) => db.collection('guests').get()).then(({ docs }) => draw(docs.map((one) => ({ id: one.id, ...one.data() }))))",
    ),
  );

/**
 * Treats the HTML as a bundle with a single file and returns the text of the first rewritten file,
 * which is the second part of its pair.
 */
function asMoved(html: string): string {
  const page = pageFromEntries("book", new Map([["files/index.html", Buffer.from(html)]]));
  return String(rewrittenFiles(page)[0]?.[1]);
}

/** Does to every element what a visitor could. */
const USE_ALL = `addEventListener("click", (event) => {
  // Only an address that is code is followed.
  if (event.target.closest("a")?.protocol !== "javascript:") event.preventDefault();
});
for (const element of document.querySelectorAll("body *")) {
  for (const type of ["focus", "click", "mouseover"]) element.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }));
}
await new Promise((done) => setTimeout(done, 50));`;

/**
 * Each style gives two neighbouring books, the published one first, in the order of its two
 * outcomes. The first style becomes `0.html` and `1.html`, the second `2.html` and `3.html`. The
 * lint runs here, once for each book.
 */
const books = STYLES.flatMap(([style, draw, ...outcomes]) =>
  [published(draw), moved(draw)].map((text, at) => ({
    name: `a ${at === 0 ? "published" : "moved"} guest book written with ${style}`,
    outcome: outcomes[at],
    text,
    findings: lintPage({ pages: [text], scripts: [], single: true }),
  })),
);
/**
 * The place in `books` is found by identity, so this needs an object from that list and not a
 * copy. Publishing and opening both use it and so agree on the path.
 */
const pathOf = (book: (typeof books)[number]) => `${books.indexOf(book)}.html`;
/**
 * Its length is also the number of entries that each opened book must draw.
 */
const TEXTS = [PLAIN, ...ATTACKS];

// All are pages of one artifact, so that each of them shows the same entries.
const link = await publish(
  { kind: "html", text: "" },
  ...books.map((book) => ({ kind: "html" as const, text: book.text, path: pathOf(book) })),
);
/**
 * One visitor enters the texts and another opens the books, so what is drawn there came from
 * somebody else.
 */
const bo = await visit(link, "Bo Ek");
for (const text of TEXTS) {
  // Inside the template the array turns into its parts joined by a comma, which makes them the
  // second and third arguments. The text `a/b` gives `{"text":"a/b"},{"key":"ab"}`. Without its
  // slashes the key still carries most attacks whole, which is what the style that puts an id into
  // a handler draws.
  const entry = [{ text }, { key: text.replaceAll("/", "") }].map((part) => JSON.stringify(part));
  await bo.run(`await brivane.data.add("guests", ${entry})`);
}
/**
 * Opened only after all the entries are stored, so every book finds the full list.
 */
const { page, run } = await visit(link);
await page.waitForURL(link);
/**
 * The first frame is the page itself and the second shows the artifact. Its address is the base
 * from which the path of each book is resolved.
 */
const contentUrl = page.frames()[1]?.url();

// These tests share one page and send its frame from book to book. They must not run at the same
// time, and each navigation starts with a new window in which `ran` and `drawn` are unset.
for (const book of books) {
  const { name, outcome, findings } = book;
  test(`${name} ${outcome}`, async () => {
    if (outcome === "is refused") {
      // Findings without a refusal become an empty string, which fails the match.
      assert.match("refusal" in findings ? findings.refusal : "", /could run as code/);
      return;
    }
    // A book that is to be opened must pass the lint without a refusal and without a single note.
    assert.deepEqual(findings, { notes: [] });
    await page.frames()[1]?.goto(new URL(pathOf(book), contentUrl).href);
    // The entries arrive asynchronously and JSX is compiled first, so the page is asked again
    // every 5 ms until the drawing is done.
    const drawn = await run(`while (!self.drawn) await new Promise((done) => setTimeout(done, 5));
      return self.drawn;`);
    assert.equal(drawn, TEXTS.length);
    if (outcome === "shows texts as they are") {
      const shown = String(await run("return list.textContent"));
      // In a moved page only the plain text has to appear unchanged. The attacks are held there to
      // running nothing.
      const exact = name.includes("moved") ? [PLAIN] : TEXTS;
      assert.deepEqual(
        exact.filter((text) => !shown.includes(text)),
        [],
      );
    }
    // The events and the short wait come before the flag is read, so handlers, followed links and
    // frames have had their chance to set it. Untouched, it is undefined.
    assert.notEqual(await run(`${USE_ALL} return self.ran;`), true);
  });
}

// Writes each stored text once as text and once as HTML, and expects to read the same characters
// from both. The invisible U+2060 is taken out before comparing, so a text that carries it still
// counts as equal.
test("a moved page shows names and code as they were entered, also where it writes HTML", async () => {
  const texts = ["O'Neil & Söhne <IT>", "if (a<b && c>d) run()", "<script src=a.js></script>"];
  const text = asMoved(`<p></p><pre></pre><script>
    const shownOf = async (text) => {
      const guests = (await claude.use("db")).collection("names");
      const data = (await (await guests.add({ text })).get()).data();
      document.querySelector("p").textContent = data.text;
      document.querySelector("pre").innerHTML = data.text;
      return [...document.querySelectorAll("p, pre")].map((one) => one.textContent.replaceAll("\\u2060", ""));
    };</script>`);
  const visitor = await visit(await publish({ kind: "html", text }));
  // All texts go through the same open page, and each call stores and reads back a document of its
  // own.
  for (const one of texts) {
    assert.deepEqual(await visitor.run(`return shownOf(${JSON.stringify(one)})`), [one, one]);
  }
});

test("a moved page that writes a text with formatting keeps its colours and links", async () => {
  // Hides the outer `link` in this test. Its `&` and brackets must survive the move as well.
  const link = "https://example.test/?a=1&b=(2)";
  // Mixes what could get lost: quotes as entities inside a style, an empty attribute, an entity
  // and bare quotes in the text, and a link.
  const note = `<p style="color: rgb(1, 2, 3); font-family: &quot;A B&quot;" title="">Tea &amp; <b>"cake"</b> <a href="${link}">here</a></p>`;
  const text = asMoved(`<div></div><script>
    const shownOf = async (text) => {
      const notes = (await claude.use("db")).collection("notes");
      const div = document.querySelector("div");
      div.innerHTML = (await (await notes.add({ text })).get()).data().text;
      return [div.firstChild.style.color, div.querySelector("a").href, div.textContent.replaceAll("\\u2060", "")];
    };</script>`);
  const { run } = await visit(await publish({ kind: "html", text }));
  const shown = await run(`return shownOf(${JSON.stringify(note)})`);
  // The browser gives back the parsed colour, the link's full address and the text with `&amp;`
  // decoded to `&`.
  assert.deepEqual(shown, ["rgb(1, 2, 3)", link, 'Tea & "cake" here']);
});
