// Prepared pages in a real browser, shown by the stand-in console's viewer.
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { after, test } from "node:test";
import { libraryFiles } from "@ombrelay/page-library/library";
import { lintPage } from "./lint/lint-page.ts";
import { openConsole } from "./testing/console.ts";

/**
 * One console, opened here and shared by all the tests, turns source text into a published page
 * and shows it to visitors. A test passes its files to `publish`, opens the link it gets back with
 * `visit`, and then works on the live page through keys, locators or code evaluated inside it.
 * Checks wait for text or elements to appear, since compiling, drawing and storing all take time.
 * The same link can be visited more than once, which is how one test lets two members meet on a
 * page.
 */
const { publish, visit } = await openConsole(after);

test("every component of the kit works by keyboard, beside an icon and a chart", async () => {
  const text = readFileSync(new URL("testing/whole-kit.jsx", import.meta.url), "utf8");
  const { page, frame, shows, problems } = await visit(await publish({ kind: "jsx", text }));
  // A script element ends at the first "</script>", and "<!-- <script>" changes how a parser looks
  // for that end. Showing this text whole proves that none of it was read as markup.
  await shows("<!-- <script> </script> <script>");
  // `nth` counts from zero, so this waits for the second bar.
  await frame.locator(".recharts-bar-rectangle").nth(1).waitFor();
  await shows("AL");
  // Clicking the label moves the focus into its field, where the first key below is typed.
  await frame.getByText("Name").click();
  const focused = (text: string) => `:focus:has-text("${text}")`;
  // Order matters: each row starts from the focus that the row before left. Escape, for instance,
  // must give the focus back to "Open", or the next Tab wouldn't reach the menu. A control added
  // to the kit page in between shifts all rows after it.
  for (const [keys, selector] of [
    ["a", "text=name a"],
    ["Tab b", "text=text b"],
    ["Tab Space", "text=checkbox true"],
    ["Tab Space", "text=switch true"],
    ["Tab", "text=A hint"],
    ["Enter", "text=pressed"],
    ["Tab Enter", "[role=dialog] :focus"],
    ["Escape", focused("Open")],
    ["Tab Enter", focused("Copy")],
    ["Enter", `body:has-text("copied") ${focused("Menu")}`],
    ["Tab Enter", `[role=option]${focused("Tea")}`],
    ["Enter", 'body:has-text("drink tea") [role=combobox]:focus'],
    ["Tab ArrowRight", '[role=progressbar][aria-valuenow="41"]'],
    ["Tab Enter", "text=Unfolded"],
    ["Tab ArrowRight", "td >> text=A cell"],
  ] as const) {
    for (const key of keys.split(" ")) await page.keyboard.press(key);
    // Waiting for each row's effect keeps the next keys from arriving before a dialog or menu has
    // taken the focus. `first` is needed because a locator that matches several elements is
    // refused.
    await frame.locator(selector).first().waitFor();
  }
  assert.deepEqual(problems, []);
});

test("in a narrow place no part of the kit hides or covers anything", async () => {
  // Each part is given too little room: a chart of 400 pixels in a main of 240, and a long label
  // on a narrow button. The card without a header shows whether its text keeps a distance from the
  // top edge.
  const text = `import { House } from "lucide-react";
    import { Bar, BarChart } from "recharts";
    import { Button } from "@/components/ui/button";
    import { Card, CardAction, CardContent, CardHeader, CardTitle } from "@/components/ui/card";
    export default () => <main style={{ width: 240 }}>
      <Button className="w-20"><House />Add a participant</Button>
      <Card><CardContent><p>Without a header</p></CardContent></Card>
      <Card>
        <CardHeader><CardTitle>Everything for the harvest festival</CardTitle><CardAction>Edit</CardAction></CardHeader>
        <CardContent><BarChart width={400} height={90} data={[{ kg: 2 }]}><Bar dataKey="kg" /></BarChart></CardContent>
      </Card>
    </main>;`;
  const { frame, run } = await visit(await publish({ kind: "jsx", text }));
  await frame.locator(".recharts-bar-rectangle").waitFor();
  // An icon still 16 pixels wide wasn't squeezed. For the chart, the point at x = 300 lies beyond
  // the 240 pixels of the main but within the chart's own 400, so finding the chart there would
  // mean that it spills out. The viewport must be wider than 300, since `elementFromPoint` gives
  // null outside it.
  const shown = await run(`
    const box = (selector) => document.querySelector(selector).getBoundingClientRect();
    const [button, icon, words] = ["button", "button svg", "p"].map(box);
    return {
      icon: icon.width === 16 && icon.left >= button.left,
      words: words.top - document.querySelector("p").closest(".rounded-xl").getBoundingClientRect().top > 16,
      title: box("h3").right <= box(".card-action").left,
      chart: document.documentElement.scrollWidth <= innerWidth && !document.elementFromPoint(300, box(".recharts-wrapper").top + 50).closest(".recharts-wrapper"),
    };`);
  assert.deepEqual(shown, { icon: true, words: true, title: true, chart: true });
});

test("pages find React's globals, and marked scripts run in one scope", async () => {
  const greeting = 'const Hello = () => <p>{React.useState("Hello")[0]}</p>;';
  // `Hello` is declared in one script and used in the other, which works only if both share a
  // scope.
  const drawnBy = (code: string) =>
    `<div id="app"></div><script type="text/babel">${greeting}</script><script type="text/jsx">${code}</script>`;
  // The last page draws twice into the same element, first a <b> and then `Hello`, so the second
  // call must replace what the first drew.
  for (const [kind, text] of [
    ["jsx", `${greeting} export default Hello;`],
    ["html", drawnBy('ReactDOM.createRoot(document.getElementById("app")).render(<Hello />)')],
    ["html", drawnBy('for (const Tag of ["b", Hello]) ReactDOM.render(<Tag />, window.app)')],
  ] as const) {
    await (await visit(await publish({ kind, text }))).shows("Hello");
  }
});

test("a component that fails while it draws says so, at first and after a click", async () => {
  const text = `export default function Page() {
    const [list, setList] = React.useState([]);
    return <button onClick={() => setList(undefined)}>{list.length} found</button>;
  }`;
  const failure = /^This page could not be drawn\. TypeError: .*length/;
  const shown = async (code: string, click: boolean) => {
    const { frame } = await visit(await publish({ kind: "jsx", text: code }));
    if (click) await frame.getByRole("button").click();
    await frame.getByText(failure).waitFor();
  };
  await shown(text, true);
  // Without the empty list the first draw already reads `length` of undefined, so no click is
  // needed.
  await shown(text.replace("useState([])", "useState()"), false);
});

test("a compiled page keeps its inline handlers and its faded colours", async () => {
  // An inline handler finds only global names, so the script's `let`, `const` and function must
  // stay reachable from there after compiling. The handler also assigns: with a mere copy of
  // `count`, `greet` would still show 0 instead of 0 + 2.
  const text = `<script src="https://cdn.tailwindcss.com"></script><p id="shown"></p>
    <button class="bg-black bg-opacity-50" onclick="count += step; greet()">Greet</button>
    <script type="text/babel">
      let count = 0;
      const step = 2;
      function greet() { ReactDOM.render(<b>Hello {count}</b>, shown); }
    </script>`;
  const { frame, shows, run } = await visit(await publish({ kind: "html", text }));
  await frame.getByRole("button").click();
  await shows("Hello 2");
  const colour = 'getComputedStyle(document.querySelector("button")).backgroundColor';
  assert.match(String(await run(`return ${colour}`)), /0\.5\)$/);
});

test("code that a visitor copies from a moved page or from its field is what was entered", async () => {
  const text = `<script src="/a/lib/v2/dompurify.js"></script><script src="/a/sdk/claude-v1.js"></script>
    <pre></pre><textarea id="from"></textarea><textarea id="to"></textarea><script>
    const entered = "<script src=a.js>";
    claude.use("db").then((db) => db.collection("codes").add({ entered })).then((code) => code.get()).then((code) => {
      document.querySelector("pre").textContent = document.querySelector("#from").value = code.data().entered;
    });</script>`;
  const { page, frame, shows } = await visit(await publish({ kind: "html", text }));
  // U+2060 is an invisible word joiner; behind the "<" it keeps the stored text from being read as
  // a tag.
  await shows("<\u2060script src=a.js>");
  for (const selector of ["pre", "#from"]) {
    await frame.locator(selector).click({ clickCount: 3 });
    await page.keyboard.press("ControlOrMeta+c");
    // Emptied each time, so that the second round can't pass on what the first one pasted.
    await frame.locator("#to").fill("");
    await page.keyboard.press("ControlOrMeta+v");
    const copied = await frame.locator("#to").inputValue();
    // `trim` drops a line break that the triple click may select, but not a U+2060, so one left in
    // the copy still fails.
    assert.equal(copied.trim(), "<script src=a.js>", selector);
  }
});

test("the data guide's sign-up page keeps what two members enter, under its rules", async () => {
  const text =
    String(libraryFiles().get("data.md")?.()).split("```html").at(-1)?.replace("```", "") ?? "";
  const written = { pages: [text], scripts: [], single: true };
  // Strict equality also rules out a refusal beside the empty notes.
  assert.deepEqual(lintPage(written), { notes: [] });
  const link = await publish({ kind: "html", text });
  async function signUp(member: string, dish: string) {
    const visitor = await visit(link, member);
    await visitor.frame.getByLabel("I'll bring").fill(dish);
    await visitor.frame.getByText("Sign up").click();
    await visitor.shows(`${member}: ${dish}`);
    return visitor;
  }
  const ada = await signUp("Ada Lind", "<b>soup</b>");
  const bo = await signUp("Bo Ek", "bread");
  await bo.shows("Ada Lind: <b>soup</b>");
  // Ada's page was opened before Bo signed up, so it must take in his entry without a reload.
  await ada.shows("Bo Ek: bread");
  // Run as Bo: the first entry has to be Ada's for its removal to be refused, and Bo already has
  // his one. Each rejection is turned into its code, so `Promise.all` resolves with both.
  const refusals = await bo.run(`const { list, add, remove } = brivane.data;
    const [{ key }] = await list("signups");
    return Promise.all([remove("signups", key), add("signups", {})].map((call) => call.catch(({ code }) => code)));`);
  assert.deepEqual(refusals, ["not_allowed", "one_each"]);
});

test("a folder gets its own files and the library's fonts, and reaches nothing else", async () => {
  const text = `<link rel=stylesheet href="https://fonts.googleapis.com/css?family=Lora">
    <link rel=stylesheet href="css/my site.css"><p>Text</p><script>try { eval("1") } catch { window.noEval = true }</script>`;
  const link = await publish(
    { kind: "html", text },
    { kind: "css", path: "css/my site.css", text: "p{font-family:Lora}" },
  );
  const { run } = await visit(link);
  // `fonts.load` gives an empty list for a font that no style sheet declares, so one "loaded"
  // proves the fonts' sheet arrived. The origin "null" is that of a sandboxed frame.
  const seen = await run(`const font = getComputedStyle(document.querySelector("p")).fontFamily;
    const faces = await document.fonts.load("1em " + font);
    return [faces.map(({ status }) => status), noEval, origin, await fetch("/a/lib/v2/d3.js").catch(() => "blocked")];`);
  assert.deepEqual(seen, [["loaded"], true, "null", "blocked"]);
  for (const path of ["content", "content/made-up/index.html"]) {
    // These requests come from the test's own process, without the visitor's session.
    assert.equal((await fetch(`${link}/${path}`)).status, 401);
  }
});

test("every library loads, and Mermaid and KaTeX ignore their security options", async () => {
  const names = ["d3", "dompurify", "highlight", "katex", "lucide", "mermaid", "papaparse"];
  const text = names.map((name) => `<script src="/a/lib/v2/${name}.js"></script>`).join("");
  const bridge = '<script src="/a/sdk/claude-v1.js"></script>';
  const { run } = await visit(await publish({ kind: "html", text: text + bridge }));
  // Backslashes are halved twice, by this template and by the string in the page: four before
  // `href` reach KaTeX as one. `indexOf(undefined)` is -1 when every listed export exists.
  const seen = await run(`const { Scene } = await import("/a/lib/v2/three.module.js");
    // Of the levels, only this one changes what is drawn without a plugin: it would drop the link.
    mermaid.initialize({ securityLevel: "stricter" });
    const { svg } = await mermaid.render("id", 'flowchart LR\\n A\\n click A "https://example.test"');
    const note = (await claude.use("db")).doc("notes/n");
    await note.set({ text: "<img src=x onerror=hit()>" });
    return {
      missing: [Scene, d3.max, hljs.highlight, lucide.createIcons, Papa.parse, renderMathInElement].indexOf(undefined),
      diagramHasLink: svg.includes("https://example.test"),
      formulaHasLink: katex.renderToString("\\\\href{https://example.test}{a}", { trust: true }).includes("<a "),
      stored: (await note.get()).data().text,
    };`);
  assert.deepEqual(seen, {
    missing: -1,
    diagramHasLink: true,
    formulaHasLink: false,
    stored: "<\u2060img src=x onerror\u2060=hit()>",
  });
});
