// The packaged app, far from the repository: all that it needs must have been shipped.
import assert from "node:assert/strict";
import { globSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { defaultUserData, resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { put, putChats, select } from "../../apps/desktop/shell/move/testing/older-installation.ts";
import { fixturePath } from "../../apps/server/src/agent/attachment-extractors/testing/documents.ts";
import { DESKTOP_ENTRY } from "../build/bundles.ts";
import { startApp } from "./start-app.ts";

/**
 * An empty env is passed in, so no variable of the machine that runs the tests can shift the
 * folders. With the same home, only the identity separates one edition's folders from another's.
 */
const rootsOf = (home: string, identity: string) => {
  const place = { platform: process.platform, env: {}, home };
  return resolveRoots({ ...place, userData: defaultUserData({ ...place, identity }) });
};

/**
 * Started once while the module loads, and shared by the tests below.
 */
const app = await startApp({
  packaged: true,
  env: { DESKTOP_APP_IDENTITY: "beta", DESKTOP_APP_ID: "example.maker.app" },
  async prepare(home) {
    // These files stand in for an earlier normal edition. They have to be there before the first
    // start, because that is when the chats are copied.
    const normal = rootsOf(home, "example.maker.app");
    put(normal.desktop.lastRunVersionFile, "0.1.0");
    putChats(normal.engine.harnessDb, [{ id: "earlier" }]);
  },
});
const resources = app.resources!;

test("it runs as the edition that it was built as, on the page that it ships", () => {
  // The $ matters: the normal edition's folder, ending in example.maker.app, must not pass.
  assert.match(app.userData, /example\.maker\.app\.beta$/);
  assert.match(app.page.url(), /^file:.*\/app-dist\/index\.html/);
});

test("its first start copies the normal edition's chats, on the worker that it ships", async () => {
  assert.equal(await app.callBridge("move.copyNotice"), null);
  const { harnessDb } = rootsOf(app.home, "example.maker.app.beta").engine;
  // The row is read straight from the beta edition's own database, so the check doesn't depend on
  // what the window shows.
  assert.deepEqual(select(harnessDb, "SELECT id FROM session"), ["earlier"]);
});

test("the shipped engine answers about an attached Word file", async () => {
  await app.control.holdDialogs();
  await app.newChat();
  await app.button("Attach").click();
  const picker = await app.control.nextShown("picker");
  await app.control.answer(picker.id, { paths: [fixturePath("lease.docx")] });
  // A chip with no spinner inside means that the attachment has been taken in. Asking sooner could
  // send the question without the document's text.
  await app.page.locator(".composer .chip:not(:has(.spinner))").waitFor();
  assert.match(await app.ask("What does it say?"), /rent the plot behind the old mill/);
});

test("a page is compiled from the packages beside the archive", async () => {
  const path = join(app.project, "page.jsx");
  // The page uses the class p-4 but defines it nowhere, so a rule for it in the answer must have
  // been generated while the page was compiled.
  await writeFile(path, 'export default () => <p className="p-4" />;');
  const { baseUrl, clientToken } = await app.serverInfo();
  const preview = await fetch(`${baseUrl}/app/artifacts/preview?${new URLSearchParams({ path })}`, {
    headers: { authorization: `Bearer ${clientToken}` },
  });
  assert.match(await preview.text(), /\.p-4\{/);
});

test("a print has the shipped fonts", async () => {
  const page = '<link rel="stylesheet" href="/_fonts/fonts.css"><p style="font-family: Inter">Tea';
  await writeFile(join(app.project, "menu.html"), page);
  await app.ask('call pdf with {"html": "menu.html"}');
  // PDF is binary, and latin1 turns each byte into one character, so a regex can search it. An
  // embedded subset of a font is named with a six-letter tag and a plus, such as ABCDEF+Inter.
  assert.match(await readFile(join(app.project, "menu.pdf"), "latin1"), /\+Inter/);
});

test("the legal notices hold the licences of bundled and of shipped packages", async () => {
  const notices = await readFile(join(resources, "legal/OMBRELAY-LICENSE.txt"), "utf8");
  // With the m flag, ^ matches at the start of any line, so the entries may stand anywhere in the
  // file.
  assert.match(notices, /^zod [\d.]+ \(MIT\)\n\nMIT License/m);
  assert.match(notices, /^@lydell\/node-pty /m);
});

test("the entry removes the trust switches before any of the app's modules loads", async () => {
  const read = (name: string) => readFile(join(resources, "app.asar", name), "utf8");
  const entry = await read(`${DESKTOP_ENTRY}.mjs`);
  // Imported chunks run before the entry's own code. The bundler names each source in a comment.
  const chunks = Array.from(entry.matchAll(/^(?:import|\}) .*"(\.\/.+)";$/gm), ([, name]) => name!);
  const loadedFirst = (await Promise.all(chunks.map(read))).join("\n");
  assert.match(entry, /^scrubTrustSwitches\(\);$/m);
  // A global match returns null, not an empty array, when nothing is found. On failure the diff
  // lists the offending sources.
  assert.deepEqual(loadedFirst.match(/^\/\/ (apps|node_modules)\/.*/gm), null);
});

test("no source map and no test ships", () => {
  assert.deepEqual(globSync("**/*.{map,test.js,test.ts}", { cwd: resources }), []);
});
