/*
 * Drives one running app through what it does with HTML pages: reading published ones, printing
 * them to PDF, previewing them and opening them beside the chat. A test lays files in the project
 * folder, sets the agent or the window to work, and reads the outcome from the answer, the written
 * file or the page itself. A small local server notes each request it gets, so an empty `heard`
 * shows that no page got out. The tests share the app and its sign-in, so the one that signs out
 * comes last.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, symlink, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { after, test } from "node:test";
import type { PublishResult } from "@ombrelay/types/artifacts";
import { waitFor } from "desktop-stand-in";
import { extractText } from "unpdf";
import { startApp } from "./start-app.ts";

const app = await startApp();
const examples = await (await fetch(`${app.cloud.page}examples`)).text();
/**
 * Takes the first two page links in the order of the list: the poll that the member may read, then
 * the one that is refused.
 */
const [poll = "", forbidden = ""] = examples.match(/http:[^<\s]+\/a\/[\w-]+/g) ?? [];

/** A server that no page may reach. */
const heard: string[] = [];
/**
 * `push` returns a number, which `end` does not take as a body; `void` makes it undefined, so the
 * address is noted and the answer is empty.
 */
const outsider = createServer((request, response) => response.end(void heard.push(request.url!)));
// Port 0 lets the system choose a free one, which `address()` can tell only once the server
// listens.
await once(outsider.listen(0, "127.0.0.1"), "listening");
after(() => outsider.close());
const outside = `http://127.0.0.1:${(outsider.address() as AddressInfo).port}`;

async function lay(files: Record<string, string | Buffer>) {
  for (const [name, text] of Object.entries(files)) {
    // Names may hold folders, as `report/logo.svg` does. The recursive form also accepts a folder
    // that is already there.
    await mkdir(dirname(join(app.project, name)), { recursive: true });
    await writeFile(join(app.project, name), text);
  }
}

async function publish(name: string, html: string) {
  await lay({ [name]: html });
  const path = join(app.project, name);
  return (await app.server<PublishResult>("POST /app/artifacts/publish", { path })).link;
}

/**
 * The first layer of a window is the app's own page; what lies above it are the views.
 */
const shownViews = async () =>
  (await app.control.windows()).flatMap(({ layers }) => layers.slice(1));

/** Opens the link as the window's page would, and returns the page id of its view. */
async function openLink(link: string) {
  // `JSON.stringify` makes the link a quoted script string, and `void` keeps the evaluation from
  // handing back the new window object.
  await app.page.evaluate(`void window.open(${JSON.stringify(link)})`);
  const view = await waitFor("the view", async () =>
    (await shownViews()).find(({ url }) => url.startsWith(link)),
  );
  return view.pageId;
}

test("the agent reads a colleague's page with its records, fenced, by its tool and by a fetch", async () => {
  await app.newChat();
  for (const words of [`what did people answer on ${poll}`, `fetch ${poll}`]) {
    const answer = await app.ask(words);
    // The eight characters after the first END must come again after the last one, with the page's
    // content between them. The `s` flag lets the dots run across lines.
    assert.match(
      answer,
      /not by the member.*"END (\w{8})".*Owner: Bo Ek.*Lunch on Friday.*Noodles.*END \1/s,
    );
  }
  assert.match(await app.ask(`read ${forbidden}`), /do not have access.*belongs to Bo Ek/);
});

test("the agent prints a report from its own folder, and nothing else gets in", async () => {
  // Enough rows for more than one page. The last is "Plot 119", looked for below to show that the
  // table was not cut off.
  const rows = Array.from({ length: 120 }, (_, at) => `<tr><td>Plot ${at}<td>${at * 7} kg`);
  const picture = (words: string) =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="200" height="40"><text y="20">${words}</text></svg>`;
  // SECRET-WORD marks what must stay out: a dot file inside the folder and two files beside it.
  // The note is stored in Latin-1 and says so itself, so its "ü" survives only if that is
  // respected.
  await lay({
    "report/.env": "SECRET-WORD",
    "report/note.html": Buffer.from('<meta charset="iso-8859-1">Frosty Frühling', "latin1"),
    "report/logo.svg": picture("Orchard logo"),
    "neighbour.html": "SECRET-WORD",
    "neighbour.svg": picture("SECRET-WORD"),
    "report/harvest report.html": `<!doctype html><link rel="stylesheet" href="/_fonts/fonts.css">
      <meta http-equiv="refresh" content="0; url=${outside}/away">
      <body style="font-family: Inter"><h1>Harvest</h1><img src="logo.svg"><img src="${outside}/pixel.png">
      <img src=".env"><img src="../neighbour.svg"><img src="link.svg"><iframe src="../neighbour.html"></iframe>
      <iframe src="note.html"></iframe>
      <script>document.write("SCRIPT-WORD")</script><table>${rows.join("")}</table>`,
  });
  // The link lies inside the folder but leads out of it, so a check of the name alone would let it
  // through.
  await symlink("../neighbour.svg", join(app.project, "report/link.svg"));
  await app.newChat();
  const answer = await app.ask('call pdf with {"html": "report/harvest report.html"}');
  assert.match(answer, /pixel\.png: blocked by the document's content security policy/);
  for (const name of [".env", "neighbour.svg", "link.svg"]) {
    assert.ok(answer.includes(`doc/${name}: not found in the document's folder`), answer);
  }

  // Without an `out`, the PDF lands beside the page under the same name.
  const pdf = await readFile(join(app.project, "report/harvest report.pdf"));
  // A PDF that embeds part of a font puts a tag and a plus sign before its name, so this finds
  // Inter embedded and not merely mentioned.
  assert.match(pdf.toString("latin1"), /\+Inter/);
  const { text, totalPages } = await extractText(new Uint8Array(pdf), { mergePages: true });
  assert.ok(totalPages > 1);
  assert.match(text, /Harvest.*Orchard logo.*Frosty Frühling.*Plot 119/s);
  assert.doesNotMatch(text, /SECRET-WORD|SCRIPT-WORD/);
  // Neither the outside picture nor the redirect in the page's head reached the server.
  assert.deepEqual(heard, []);
  assert.deepEqual(await readdir(join(app.userData, "print-jobs")), []);

  assert.match(
    await app.ask('call pdf with {"html": "neighbour.html", "out": "notes.md"}'),
    /end in \.pdf/,
  );
  assert.match(await app.ask('call pdf with {"html": "gone.html"}'), /is not a file/);
  assert.equal(existsSync(join(app.project, "gone.pdf")), false);
});

test("the agent hears which pages of a PDF came out empty, as where a script fades them in", async () => {
  const slides = [
    "<h1>Harvest</h1>",
    '<h1 class="fade">Apples</h1>',
    '<h1 class="rise">Pears</h1>',
    '<img src="logo.svg">',
    '<div style="background: navy"><h1 class="fade">Plums</h1></div>',
  ];
  await lay({
    "deck/logo.svg": '<svg xmlns="http://www.w3.org/2000/svg"><text y="20">Logo</text></svg>',
    "deck/deck.html": `<style>
      section { break-after: page } .fade { opacity: 0; transition: opacity 1s }
      @keyframes rise { from { opacity: 0 } } .rise { animation: rise 60s both }
    </style>${slides.map((slide) => `<section>${slide}</section>`).join("")}`,
  });
  // Page 2 is fully transparent, and page 3 is printed near the start of a 60-second rise from
  // nothing. Page 4 has no words but its picture counts; page 5 has a coloured ground, but its
  // words are hidden, so it is named too.
  assert.match(await app.ask('call pdf with {"html": "deck/deck.html"}'), / on page 2, 3, 5\. /);
});

test("a preview draws with the library, and finds neither the bridge nor the app's origin", async () => {
  await lay({
    "diagram.html": `<!doctype html><pre class="mermaid">graph LR; Seed --> Tree</pre>
      <script src="/a/lib/v2/mermaid.js"></script>
      <script>
        let app = "closed";
        try { app = typeof parent.__OMBRELAY_DESKTOP__ } catch {}
        mermaid.run().then(() => parent.postMessage([
          document.querySelector("svg").textContent.includes("Tree"),
          typeof brivane, typeof __OMBRELAY_DESKTOP__, origin, app,
        ], "*"));
      </script>`,
  });
  await app.newChat();
  await app.ask("present diagram.html");
  await app
    .conversation()
    .getByRole("button", { name: /Open|diagram/ })
    .last()
    .click();
  // The page posts its report once, so the listener has to be in place before the preview opens.
  await app.page.evaluate('addEventListener("message", ({ data }) => (window.report = data))');
  await app.button("Preview").click();
  const report = await waitFor("the preview", () => app.page.evaluate("window.report"));
  // In order: the diagram was drawn, `brivane` is there, the bridge is not, the origin is opaque,
  // and reading the parent threw, which left `app` at "closed".
  assert.deepEqual(report, [true, "object", "undefined", "null", "closed"]);
});

test("a form is tried in the preview before it is published", async () => {
  await lay({
    "signup.html": `<!doctype html><form id="form"><input name="dish" required><button>Sign up</button></form>
      <form><input type="submit" value="Again"></form><form><input type="search"></form>
      <dialog open><form method="dialog"><button>Close</button></form></dialog>
      <dialog open><form><button formmethod="dialog">Cancel</button></form></dialog><ul></ul>
      <script>
        addEventListener("submit", (event) => {
          if (event.target.closest("dialog")) return;
          event.preventDefault();
          if (event.target.id !== "form") return document.getElementById("form").requestSubmit();
          brivane.data.add("signups", Object.fromEntries(new FormData(event.target)));
        });
        brivane.data.watch("signups", (records) => {
          document.querySelector("ul").replaceChildren(...records.map(({ createdBy, data }) =>
            Object.assign(document.createElement("li"), { textContent: createdBy.name + ": " + data.dish })));
        });
      </script>`,
  });
  await app.newChat();
  await app.ask("present signup.html");
  await app.conversation().getByRole("button", { name: "Open" }).click();
  await app.button("Preview").click();
  const preview = app.page.frameLocator('iframe[title="Preview of signup.html"]');
  // Cancel comes first because its dialog is later in the page and lies over the other. One closes
  // by its form's method, the other by its button's `formmethod`.
  for (const name of ["Cancel", "Close"]) {
    const button = preview.getByRole("button", { name });
    await button.click();
    await button.waitFor({ state: "hidden" });
  }
  // The required field is still empty, so the browser holds this submission back and no record is
  // added.
  await preview.getByRole("button", { name: "Sign up" }).click();
  await preview.getByRole("textbox").fill("Pie");
  await preview.getByRole("textbox").press("Enter");
  await preview.getByText("You: Pie").waitFor();
  // The second form's submission is turned into one of the first, whose field still says Pie, so
  // the same record is added again.
  await preview.getByRole("button", { name: "Again" }).press("Enter");
  await preview.getByText("You: Pie").nth(1).waitFor();
  await preview.getByRole("searchbox").press("Enter");
  await preview.getByText("You: Pie").nth(2).waitFor();
  // Three records for Enter in the field, Again and Enter in the search box; the click on the
  // empty form added none.
  assert.equal(await preview.getByRole("listitem").count(), 3);
});

test("a link opens beside the chat without a sign-in, walled in, and a pop-up is only offered", async () => {
  const link = await publish("popup.html", '<script>open("https://example.test/offer")</script>');
  const view = await openLink(link);
  const offer = app.page.getByRole("region", { name: "Refused pop-up" });
  await offer.getByText("example.test").waitFor();
  assert.equal(await app.control.evaluate(view, "typeof __OMBRELAY_DESKTOP__"), "undefined");
  // With `no-cors` the fetch would succeed even though the server sends no CORS headers, so
  // "refused" means that the request itself was stopped.
  const reach = `fetch("${outside}/from-view", { mode: "no-cors" }).then(() => "sent", () => "refused")`;
  assert.equal(await app.control.evaluate(view, reach), "refused");
  assert.deepEqual(heard, []);

  // Set before the click, so that the address is held for the check and not passed on.
  await app.control.holdAddresses();
  await offer.getByRole("button", { name: "Open" }).click();
  await offer.waitFor({ state: "detached" });
  assert.deepEqual(await app.control.heldAddresses(), ["https://example.test/offer"]);
  await app.control.releaseAddresses();
});

test("a page that loops freezes only its own view, and can be stopped", async () => {
  await openLink(await publish("loop.html", "<p>Busy</p><script>for (;;);</script>"));
  // This button belongs to the app's page, so being able to click it already shows that the loop
  // did not hold up the window.
  await app.button("Stop the page").click();
  await app.page.getByText("The page was stopped.").waitFor();
  assert.equal(await app.control.evaluate(await openLink(poll), "document.title"), "Lunch poll");
});

test("a console that refuses the entry or has ended the session is told in the tab", async () => {
  await openLink(poll);
  for (const [faults, words] of [
    ["status=400,only=/auth/handoff/redeem", "The console did not let the app in."],
    ["sessions-ended", "Your session at the console has ended."],
  ] as const) {
    // The fault is set before the reload, so the tab meets it on a fresh entry.
    app.cloud.changeFaults(faults);
    await app.button("Load again").click();
    await app.page.getByText(words).waitFor();
  }
  app.cloud.changeFaults("");
  await app.button("Load again").click();
});

test("sign-out leaves no view", async () => {
  const view = await openLink(poll);
  await app.callBridge("brivaneAuth.signOut");
  // Evaluating in a view that is gone rejects, which is the sign waited for here, so both outcomes
  // become a plain yes or no.
  const isGone = () =>
    app.control.evaluate(view, "0").then(
      () => false,
      () => true,
    );
  await waitFor("the view's end", isGone);
  assert.deepEqual(await shownViews(), []);
});
