/*
 * Checks who may print and which files may be printed. The first test goes through the HTTP route
 * of a running server, where the token and the print port are judged. The others call printForChat
 * directly, with a chat whose read rules are known and a port that records its arguments instead
 * of printing. An empty record is therefore the proof that a refused file never reached the
 * desktop.
 */
import assert from "node:assert/strict";
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { type PrintPort, setPrintPort } from "../core/desktop-slots/print-port.ts";
import { placesEnv } from "../engine/hosting/places-env.ts";
import { printForChat } from "../features/print/print-for-chat.ts";
import { runServer } from "../testing/running-server.ts";

/**
 * "private.html" matches both patterns and is expected to be asked about, so the narrower rule has
 * to stay after the catch-all.
 */
const RULES = [
  { permission: "read", pattern: "*", action: "allow" },
  { permission: "read", pattern: "*private*", action: "ask" },
] as const;

async function runPrinter(t: TestContext) {
  const { config, site } = await runServer(t);
  for (const name of ["page.HTML", "private.html", "notes.txt", "../outside.html"]) {
    await writeFile(join(site, name), "");
  }
  await mkdir(join(site, "folder.html"));
  // The target is relative to the link's own folder, so the link leads to the private file in the
  // site.
  await symlink("private.html", join(site, "link.html"));
  const prints: Parameters<PrintPort["print"]>[] = [];
  // A test may replace the chat's details. Passing {} leaves out the rules, which stands for
  // permissions that could not be read.
  const print = (body: Record<string, unknown>, chat: object = { rules: RULES }) =>
    printForChat({ chat: { id: "chat" }, ...body }, t.signal, {
      port: { print: async (...args) => ({ pdf: String(prints.push(args)), refused: [] }) },
      chatOf: async () => ({ directory: site, topChat: "chat", ...chat }),
      env: placesEnv(config),
    });
  return { site, prints, print };
}

test("only the app's own engine prints, and only in the app", async (t) => {
  const { ask } = await runServer(t);
  const { body: issued } = await ask("POST /tokens", { as: "host", body: { scope: "owner" } });
  const post = async (as: string) => (await ask("POST /app/print", { as, body: {} })).body;
  assert.equal((await post(String(issued.token))).code, "forbidden");
  assert.equal((await post("client")).code, "print_unavailable");

  // An error from this port would also come back as print_failed, so the message below is what
  // shows that the missing chat stopped the print first.
  setPrintPort({ print: () => assert.fail("printed without a chat") });
  t.after(() => setPrintPort(null));
  const { code, message } = await post("client");
  assert.equal(code, "print_failed");
  assert.match(String(message), /could not find this chat's folder/);
});

test("nothing is printed that the agent may not read without asking", async (t) => {
  const { print, prints } = await runPrinter(t);
  // The link is refused with the name of its target in the message, so the judgment falls on the
  // file that would really be read.
  for (const [body, words] of [
    [{}, /No HTML file was given/],
    [{ html: "private.html" }, /asks the member before it reads/],
    [{ html: "link.html" }, /asks the member before it reads .*private\.html/],
    [{ html: "../outside.html" }, /\[outside-folders\]/],
    [{ html: "notes.txt" }, /is not an HTML file/],
    [{ html: "folder.html" }, /is not a file/],
    [{ html: "page.HTML", beside: "private.html" }, /asks the member/],
  ] as const) {
    await assert.rejects(print(body), words);
  }
  await assert.rejects(print({ html: "page.HTML" }, {}), /could not read the agent's permissions/);
  assert.deepEqual(prints, []);
});

test("the desktop gets the real path, and the same judgment for each file beside it", async (t) => {
  const { print, prints, site } = await runPrinter(t);
  await print({ html: "page.HTML" });
  // The third argument is the check that the desktop calls for each file that the page loads. It
  // has to refuse the link too, though the link's own name matches no private pattern.
  const [html, , mayRead] = prints[0]!;
  assert.equal(html, join(site, "page.HTML"));
  const names = ["notes.txt", "private.html", "link.html", "../outside.html"];
  const verdicts = await Promise.all(names.map((name) => mayRead(join(site, name))));
  assert.deepEqual(verdicts, [true, false, false, false]);
});
