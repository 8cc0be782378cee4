/*
 * Runs the whole move against an older installation in a temporary folder and checks what arrives,
 * what is left behind and what the member is told. Each test fills the old database, calls start
 * once or more, and then reads the new database, the chats state and the report entries. A later
 * start in the same test sees what the earlier ones left, so the order of the calls is part of
 * each case. Lack of space is imitated through freeBytes, and a running engine by filling its
 * database before the move runs.
 */
import assert from "node:assert/strict";
import { existsSync, readFileSync, rmSync, statSync, truncateSync } from "node:fs";
import { dirname, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { readChatsState } from "@ombrelay/foundation/move/chats-state";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import type { MessageBoxOptions } from "electron";
import { tellOfOwedChats } from "../../owed-chats.ts";
import { takeChatsNotice } from "../../records.ts";
import {
  filesIn,
  OWN_PROMPT,
  olderInstallation,
  put,
  putChats,
  select,
} from "../../testing/older-installation.ts";

const OWN = { id: "own", prompt: OWN_PROMPT };

async function install(t: TestContext) {
  const older = olderInstallation(await temporaryFolder(t));
  const { roots, old } = older;
  return {
    ...older,
    source: join(old.engine.data, "opencode.db"),
    // Both helpers read from disk at each call, so they show the state after the latest start.
    chats: () => select(roots.engine.db, "SELECT id FROM session ORDER BY id"),
    state: () => readChatsState(roots.owner.chatsFile),
  };
}

test("only the app's own chats come, with their history, and no login", async (t) => {
  const { roots, old, source, start, chats, state, records, entryOf } = await install(t);
  // The grandchild is listed before its parent, so a single pass in list order would miss it.
  // "own-by-chat" has no model in its prompt and counts through the chat's own model, whose id has
  // the app's prefix.
  putChats(source, [
    OWN,
    { id: "own-grandchild", parent: "own-child", prompt: { agent: "general" } },
    { id: "own-child", parent: "own" },
    {
      id: "own-by-chat",
      prompt: { agent: "ombrelay" },
      model: { id: "brivane-ai/x" },
      project: "..",
    },
    { id: "other-model", prompt: { agent: "ombrelay", model: { providerID: "x" } }, project: "b" },
    { id: "other-agent", prompt: { ...OWN_PROMPT, agent: "build" } },
    { id: "empty" },
  ]);
  // Another program is running, and its login is still in the write-ahead log.
  const other = new DatabaseSync(source);
  // The connection stays open until the test ends, because closing the last one would fold the log
  // into the database and delete it.
  t.after(() => other.close());
  other.exec("PRAGMA journal_mode = WAL; INSERT INTO credential VALUES ('a-secret-login')");
  put(join(old.engine.data, "snapshot/garden/objects/aa/old"), "old");
  put(join(old.engine.data, "snapshot/garden/index"), "old");
  put(join(old.engine.data, "snapshot/b/index"), "another program's");
  // The engine has started once: it has a database without chats, and a store of its own.
  putChats(roots.engine.db, []);
  // The same path exists in the old store with other content, which must not replace this one.
  put(join(roots.engine.data, "snapshot/garden/index"), "new");
  const before = filesIn(old.engine.data);

  await start();
  assert.deepEqual(chats(), ["own", "own-by-chat", "own-child", "own-grandchild"]);
  // Searches the raw bytes, since a deleted row can survive in a free page where no query finds
  // it.
  assert.equal(readFileSync(roots.engine.db).includes("a-secret-login"), false);
  assert.deepEqual(select(roots.engine.db, "SELECT id FROM project ORDER BY id"), ["..", "garden"]);
  assert.deepEqual(filesIn(join(roots.engine.data, "snapshot")), {
    "garden/index": "new",
    "garden/objects/aa/old": "old",
  });
  // The project ".." keeps its row but gets no entry here: as a folder name it would lead out of
  // the snapshot store.
  assert.deepEqual([state().snapshots, entryOf("chats")?.status], [{ garden: "done" }, "done"]);
  const items = records.readReport().steps.chats?.skipped?.map(({ item }) => item);
  // Of 7 chats 4 are kept and 1 is empty, which leaves 2 that belong to others.
  assert.deepEqual(items, ["1 empty chat", "2 of 7 chats"]);
  assert.deepEqual(filesIn(old.engine.data), before);
});

test("history that finds no room turns undo off, until a start with room", async (t) => {
  const { roots, old, source, start, state, chats, entryOf } = await install(t);
  putChats(source, [OWN]);
  put(join(old.engine.data, "snapshot/garden/HEAD"), "old");
  // Only the engine's new data folder is full, so the chats themselves still arrive.
  await start({ freeBytes: async (folder) => (folder === roots.engine.data ? 0 : 1e9) });
  assert.deepEqual([state().snapshots, entryOf("cleanup")], [{ garden: "failed" }, undefined]);
  // With the chats gone, the next start has to bring the history without bringing them back.
  select(roots.engine.db, "DELETE FROM session");
  await start();
  assert.deepEqual([state().snapshots, state().keptAside], [{ garden: "done" }, null]);
  assert.deepEqual(chats(), [], "the member had deleted them");
  assert.ok(existsSync(join(roots.engine.data, "snapshot/garden/HEAD")));
});

test("history that goes away before it is copied turns undo off for good", async (t) => {
  const { roots, old, source, start, makeMove, state, entryOf } = await install(t);
  putChats(source, [OWN]);
  put(join(old.engine.data, "snapshot/garden/HEAD"), "old");
  // A promise that never settles stands for an app that quits while the history is being copied.
  // It also shows that runAtBoot does not wait for that work.
  const quit = () => new Promise<never>(() => {});
  const freeBytes = async (folder: string) => (folder === roots.engine.data ? quit() : 1e9);
  await makeMove({ freeBytes }).runAtBoot();
  rmSync(old.engine.data, { recursive: true });
  await start();
  // "failed" is final here: the step ends "done", since there is nothing left to copy from.
  assert.deepEqual([state().snapshots, entryOf("chats")?.status], [{ garden: "failed" }, "done"]);
});

test("chats that found no room are still owed after the member runs the move again", async (t) => {
  const { roots, source, start, chats, entryOf } = await install(t);
  putChats(source, [OWN]);
  let room = 0;
  // The function reads the variable at each call, so raising it later also reaches this same move.
  const move = await start({ freeBytes: async () => room });
  const boxes: MessageBoxOptions[] = [];
  const showMessageBox = async (options: MessageBoxOptions) => {
    boxes.push(options);
    return { response: 0 };
  };
  const asked = { showMessageBox, readLanguage: () => "en" as const };
  await tellOfOwedChats(move, asked);
  assert.match(boxes[0]?.detail ?? "", /Free some space.*before any new chat begins/s);
  putChats(roots.engine.db, []); // the engine has started, and holds its database open
  room = 1e9;
  await move.runAgain();
  // Space alone is not enough while the engine runs: the chats stay out, and the cleanup keeps
  // waiting.
  assert.deepEqual(
    [chats(), entryOf("chats")?.status, entryOf("cleanup")],
    [[], "partly done", undefined],
  );

  const next = await start();
  await tellOfOwedChats(next, asked);
  // The database without chats gave way at the start, and the count of boxes stays at 1 because
  // nothing was owed any more.
  assert.deepEqual([chats(), boxes.length], [["own"], 1]);
  // Chats that came once, and that the member has deleted, are not owed.
  select(roots.engine.db, "DELETE FROM session");
  // The step was done before, so an empty chat list now counts as the member's own doing.
  await next.runAgain();
  assert.deepEqual([chats(), entryOf("chats")?.status], [[], "done"]);
});

test("another program's chats that found no room are not said to be still to come", async (t) => {
  const { source, start } = await install(t);
  putChats(source, [{ id: "other", prompt: { ...OWN_PROMPT, agent: "build" } }]);
  const move = await start({ freeBytes: async () => 0 });
  // The lack of space stops the move before anything is copied, yet only the app's own chats may
  // count as owed.
  assert.equal(await move.whyChatsAreOwed(), undefined);
});

test("chats that the member brings to this computer after a finished move still come", async (t) => {
  const { roots, source, start, chats, entryOf } = await install(t);
  // Nothing is there to move yet, so this start finishes without chats.
  const move = await start();
  putChats(roots.engine.db, []);
  putChats(source, [OWN]);
  // The engine's database exists by now, so the chats have to wait for the next start.
  await move.runAgain();
  assert.equal(entryOf("chats")?.status, "partly done");
  await start();
  assert.deepEqual(chats(), ["own"]);
});

test("a database that is cut off is set aside, untouched and private, at the third start", async (t) => {
  const { roots, source, start, state, entryOf } = await install(t);
  putChats(source, [OWN]);
  // Cuts off the end of the file, so that no whole copy can be made from it.
  truncateSync(source, 40_000);
  const move = await start();
  assert.equal(await move.whyChatsAreOwed(), "", "the step's note is for support");
  await move.runAgain();
  await start();
  // Three runs but a count of 2, because the one the member asked for is not counted.
  assert.deepEqual([state().damagedStarts, entryOf("chats")?.status], [2, "partly done"]);
  assert.ok((await start()).done());
  const { file } = state().keptAside!;
  assert.deepEqual(readFileSync(file), readFileSync(source));
  // The folder needs 0o700 rather than 0o600, since without the execute bit its owner could not
  // open the file inside.
  assert.deepEqual(
    [file, dirname(file)].map((path) => statSync(path).mode & 0o777),
    [0o600, 0o700],
  );
  assert.match(takeChatsNotice(roots.owner.chatsFile)?.reason ?? "", /is damaged/);
  // Taking the notice uses it up, so the chat list shows it once.
  assert.equal(takeChatsNotice(roots.owner.chatsFile), null);
});

test("a newer engine's database is set aside at once", async (t) => {
  const { roots, source, start, state } = await install(t);
  // An id that the engine's list of migrations lacks is enough to make the database count as
  // newer.
  putChats(source, [OWN], "INSERT INTO migration VALUES ('20990101_future')");
  await start();
  assert.match(state().keptAside?.reason ?? "", /newer engine \(1 migration/);
  // No database may be put in place, so the engine begins with one of its own.
  assert.equal(existsSync(roots.engine.db), false);
});

// The old chat differs only in its prompt: the app's own is set aside and reported, while another
// agent's leaves no trace in the state. The move finishes in both cases.
for (const { prompt, isTold } of [
  { prompt: OWN_PROMPT, isTold: true },
  { prompt: { agent: "build" }, isTold: false },
]) {
  test(`new chats are never replaced, and the member is ${isTold ? "told of" : "not told of others'"} old ones`, async (t) => {
    const { roots, source, start, chats, state } = await install(t);
    putChats(source, [{ id: "old", prompt }]);
    putChats(roots.engine.db, [{ id: "new" }]);
    assert.ok((await start()).done());
    assert.deepEqual([chats(), state().keptAside !== null], [["new"], isTold]);
  });
}
