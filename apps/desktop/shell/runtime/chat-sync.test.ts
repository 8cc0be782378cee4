/*
 * Runs the chat sync against small scripts written to a temporary folder, and checks its result,
 * its log line and whether the program was started. That folder is also the engine's data folder,
 * so a script can leave a trace there for the test to read. The log is mocked because the sync
 * resolves to a bare boolean, and the reason for a failure shows only in the log.
 */
import assert from "node:assert/strict";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { syncChatsIntoOpencode } from "./chat-sync.ts";

/** A harness that runs the script, and the engine's folder. */
async function createHarness(t: TestContext, script: string) {
  const folder = await mkdtemp(join(tmpdir(), "chat-sync-"));
  t.after(() => rm(folder, { recursive: true }));
  const harness = join(folder, "harness");
  // The first line names the running Node by its full path, and the mode lets execFile start the
  // script as a program.
  await writeFile(harness, `#!${process.execPath}\n${script}`, { mode: 0o755 });
  return { harness, store: join(folder, "harness.db"), folders: { XDG_DATA_HOME: folder } };
}

const NOTES_ITS_CALL = `require("fs").writeFileSync(
  process.env.XDG_DATA_HOME + "/called", process.argv.slice(2).join());`;

for (const { title, script, isSynced, said } of [
  { title: "works", script: 'console.error(" 2 chats ")', isSynced: true, said: "2 chats" },
  {
    title: "fails",
    script: 'console.error("locked"); process.exit(3)',
    isSynced: false,
    said: "locked",
  },
]) {
  test(`a harness with chats is run on the engine's folders, and it is known that it ${title}`, async (t) => {
    const info = t.mock.method(console, "info", () => {});
    const sync = await createHarness(t, `${NOTES_ITS_CALL} ${script}`);
    const called = join(sync.folders.XDG_DATA_HOME, "called");
    assert.equal(await syncChatsIntoOpencode(sync), false);
    // The store doesn't exist yet, so the sync must return before it starts anything.
    await assert.rejects(readFile(called), { code: "ENOENT" });

    // An empty file will do, as the sync checks only that the store exists.
    await writeFile(sync.store, "");
    assert.equal(await syncChatsIntoOpencode(sync), isSynced);
    assert.equal(await readFile(called, "utf8"), "sync-opencode");
    assert.deepEqual(info.mock.calls.at(-1)?.arguments, [`[agent-engine] ${said}`]);
  });
}

test("no harness holds up the start for long, and the log tells of one that failed", async (t) => {
  const info = t.mock.method(console, "info", () => {});
  const hanging = await createHarness(t, "setInterval(() => {}, 1000)");
  // The script doubles as the store, so the last two rounds get past that check.
  const sync = { ...hanging, store: hanging.harness, timeoutMs: 50 };
  for (const harness of [undefined, join(sync.harness, "missing"), sync.harness]) {
    assert.equal(await syncChatsIntoOpencode({ ...sync, harness }), false);
  }
  // Three rounds give two lines: without a harness the sync returns before it logs.
  const [missing, hung] = info.mock.calls.map(({ arguments: [line] }) => line);
  assert.match(missing, /^\[agent-engine\] .* not brought over: spawn /);
  assert.match(hung, /^\[agent-engine\] .* not brought over: Command failed: /);
});
