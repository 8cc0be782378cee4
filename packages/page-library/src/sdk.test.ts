// The SDK and the bridge without a viewer, as in a local preview.
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { createContext, runInContext } from "node:vm";
import { SDK_FOLDER } from "./folders.ts";

/** Runs the body of an async function in a page that has loaded both scripts. */
async function inPage(code: string) {
  const blocks: Record<string, object> = {
    "claude-bridge": { collections: { Old: "named_by_the_move" } },
    "brivane-data": { days: { rule: "owner", seed: [{ name: "Monday" }, { name: "Friday" }] } },
  };
  // The rules may stand below the script that asks for the records.
  const document = {
    readyState: "loading",
    // Answers null for the seeds until parsing ends. If the SDK looked too early, it would swallow
    // the error and start `days` empty.
    getElementById: (id: string) =>
      id === "brivane-data" && document.readyState === "loading"
        ? null
        : { textContent: JSON.stringify(blocks[id]) },
  };
  // Click and key listeners are dropped. The delay lets the scripts and the start of the test's
  // code run while the page still counts as loading.
  function addEventListener(name: string, listener: () => void) {
    if (name !== "DOMContentLoaded") return;
    setImmediate(() => {
      document.readyState = "interactive";
      listener();
    });
  }
  const page = createContext({
    crypto,
    structuredClone,
    document,
    HTMLFormElement: class {},
    addEventListener,
    // The poll of `watch` never fires here, so its watchers learn of changes only from the refresh
    // after a write.
    setTimeout() {},
    clearTimeout() {},
  });
  const scripts = ["v2.js", "claude-v1.js"].map((name) => readFileSync(join(SDK_FOLDER, name)));
  // With parent equal to window the SDK picks its memory store and never reads `location`, which
  // this context lacks. The trailing const stays visible to the code run next in the same context.
  runInContext(
    `window = parent = this; ${scripts.join("")}; const { html, list } = brivane.data;`,
    page,
  );
  // Values made in the context have that context's prototypes, which strict deepEqual would
  // reject. The round trip rebuilds them here and turns what `html` returns into a plain string.
  return JSON.parse(JSON.stringify(await runInContext(`(async () => { ${code} })()`, page)));
}

// "{…}" is a placeholder.
const filled = (template: string) => inPage(`return html\`${template.replaceAll("{", "${")}\``);

// In the last case two values and a colon join into " Java\tscript:1". Without blanks that is a
// script address, so the whole attribute becomes href="#", while '#{2}' is only filled in.
for (const [template, expected] of [
  ["<p>{'<i>&'}{null}{0}", "<p>&#60;i&#62;&#38;0"],
  ["<ul>{['<', html`<li>{1}`]}", "<ul>&#60;<li>1"],
  [`<p title="a>{'"'}" id={'a onclick=b'}>{2}`, '<p title="a>&#34;" id=a&#32;onclick&#61;b>2'],
  ["<input {'checked'} onclick='f()'>", "<input checked onclick='f()'>"],
  ["<a href='{' Java\\tscript'}:{1}'><a href='#{2}'>", `<a href="#"><a href='#2'>`],
] as const) {
  test(`html escapes ${template}`, async () => assert.equal(await filled(template), expected));
}

// A value may stand as a bare attribute, like `checked` above, but not as a name before an equals
// sign, where it could choose a handler.
for (const template of [
  "<p onclick='f({1})'>",
  "<script>{1}</script>",
  "<{'script'}>",
  "<p {'onclick'}=f()>",
]) {
  test(`html refuses ${template}`, () => assert.rejects(filled(template), /takes values only/));
}

// The first text counts as a script address inside `ask`, which only remembers it for the click
// listener and returns the record unchanged.
test("every text comes back exactly as it was entered", async () => {
  const texts = [
    "JavaScript: first steps",
    "<img src=x onerror=hit()>",
    "a\u2060b",
    "java&Tab;script:",
  ];
  const seen = await inPage(`
    await brivane.data.add("notes", { texts: ${JSON.stringify(texts)} });
    return (await list("notes"))[0].data.texts;`);
  assert.deepEqual(seen, texts);
});

// The first call on a collection creates it with its seeds before the operation runs, so Sunday
// comes third.
test("a preview begins with the records that the page is seeded with", async () => {
  const names = await inPage(`
    await brivane.data.add("days", { name: "Sunday" });
    return (await list("days")).map(({ data }) => data.name);`);
  assert.deepEqual(names, ["Monday", "Friday", "Sunday"]);
});

// The page gets an id and ownerId without quotes or brackets. Writing both back must reach the
// same record and restore the original text, so one entry is expected.
test("a moved page's ids hold nothing that could end a string in code, and still find their documents", async () => {
  const seen = await inPage(`
    const notes = (await claude.use("db")).collection("notes");
    await notes.doc("it's").set({ ownerId: "');hit()" });
    const [{ id, data }] = (await notes.get()).docs;
    await notes.doc(id).set({ ...data(), done: true });
    const stored = (await list("notes")).map(({ key, data }) => [key, data]);
    return [/['"()]/.test(id + data().ownerId), stored];`);
  assert.deepEqual(seen, [false, [["it's", { ownerId: "');hit()", done: true }]]]);
});

// `me` becomes the visitor's id, "preview". The page's own user_data/u must not land in the
// collection user_data, which holds just the visitor's prefs.
test("a moved page's documents become records under the move's names and keys", async () => {
  const keys = await inPage(`
    const db = await claude.use("db");
    for (const path of ["boards/b1/cards/c2", "Tasks/t", "2024-notes/n", "Old/o", "user_data/u", "data/users/me/prefs"]) {
      await db.doc(path).set({});
    }
    const names = ["boards_cards_v7nl", "tasks_hpq3", "c_2024_notes_ser3", "named_by_the_move", "user_data"];
    return Promise.all(names.map(async (name) => (await list(name)).map(({ key }) => key).join()));`);
  assert.deepEqual(keys, ["b1/c2", "t", "n", "o", "preview/prefs"]);
});

// The first snapshot holds c4 and c3, so c4 is deleted; the next holds c3 and c2 and ends the
// wait. The card of size 9 belongs to b2 and would lead the descending order if boards were mixed.
test("a moved page changes, queries and watches its documents", async () => {
  const seen = await inPage(`
    const db = await claude.use("db");
    const cards = db.doc("boards/b1").collection("cards");
    await db.collection("boards/b2/cards").add({ size: 9 });
    for (const size of [1, 2, 3, 4]) await cards.doc("c" + size).set({ size });
    await cards.doc("c2").update({ done: true });
    const query = cards.where("size", ">", 1).orderBy("size", "desc").limit(2);
    const docs = await new Promise((resolve) => {
      query.onSnapshot(({ docs }) => docs[0].id === "c3" ? resolve(docs) : cards.doc("c4").delete());
    });
    const { exists } = await cards.doc("c4").get();
    return [docs.map((doc) => doc.data()), exists, await (await claude.use("user")).id(), await claude.use("mcp")];`);
  assert.deepEqual(seen, [[{ size: 3 }, { size: 2, done: true }], false, "preview", null]);
});
