/*
 * Runs the functions that change the chats' record against a real file and checks both the entries
 * and the exact text on disk. The record's folder is deleted before each test, so every test
 * starts without a record and its first write has to create the folder too. What one test stores
 * never reaches the next, though all use the same path and therefore the same queue of changes.
 */
import assert from "node:assert/strict";
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, beforeEach, test } from "node:test";
import { readAddedFoldersAt, readChatFoldersAt } from "./read-record.ts";
import { addChatFolder, dropChat, markScheduled, removeChatFolder } from "./record.ts";

let folder: string;
let file: string;
before(async () => {
  folder = await mkdtemp(join(tmpdir(), "record-"));
  file = join(folder, "server", "added-folders.json");
});
beforeEach(() => rm(join(folder, "server"), { recursive: true, force: true }));
after(() => rm(folder, { recursive: true }));

test("a chat's folders are written once each, in one form, for this user only", async () => {
  // The two spellings differ only in how the accent is encoded. In composed form they are equal,
  // so one folder and no alias is stored.
  await addChatFolder(file, "ses_b", "/data/Cafe\u0301", "/data/Caf\u00e9");
  await markScheduled(file, "ses_B", true);
  const entry = await addChatFolder(file, "ses_a", "/data/a", "/cloud/a");
  assert.deepEqual(entry, { folders: ["/data/a"], removed: [], aliases: ["/cloud/a"] });

  const text = await readFile(file, "utf8");
  // The order matters, because the text is compared as a whole. Chats are sorted by locale, while
  // a sort by character codes would put ses_B first.
  const chats = {
    ses_a: entry,
    ses_b: { folders: ["/data/Caf\u00e9"], removed: [], aliases: [] },
    ses_B: { folders: [], removed: [], aliases: [], scheduled: true },
  };
  assert.equal(text, `${JSON.stringify({ chats }, null, 2)}\n`);
  // The inode is kept to show below that the file was not replaced by a new one.
  const { mode, ino } = await stat(file);
  if (process.platform !== "win32") assert.equal(mode & 0o777, 0o600);

  assert.deepEqual(await addChatFolder(file, "ses_a", "/data/a"), entry);
  await removeChatFolder(file, "ses_a", "/data/b");
  assert.equal((await stat(file)).ino, ino, "a change of nothing writes nothing");
});

test("a folder taken off stays closed until it, or one around it, is added again", async () => {
  // "/a/in" comes twice on purpose: adding it again clears its removal, and taking it off again
  // puts it behind "/a-side".
  for (const name of ["/a/in", "/a-side", "/a/in"]) {
    await addChatFolder(file, "one", name);
    await removeChatFolder(file, "one", name);
  }
  // The folder is no longer among the chat's folders, so this changes nothing and adds no second
  // removal.
  await removeChatFolder(file, "one", "/a/in");
  const removed = ["/a-side", "/a/in"];
  assert.deepEqual(await readChatFoldersAt(file, "one"), { folders: [], removed, aliases: [] });
  // "/a/in" lies inside "/a" and is opened again. "/a-side" only begins with the same letters, so
  // it stays removed.
  const entry = await addChatFolder(file, "one", "/a");
  assert.deepEqual([entry.folders, entry.removed], [["/a"], ["/a-side"]]);
});

test("a scheduled run's mark comes and goes without the chat's folders", async () => {
  await addChatFolder(file, "one", "/a");
  for (const chat of ["one", "two"]) await markScheduled(file, chat, true);
  assert.equal((await readChatFoldersAt(file, "one")).scheduled, true);
  // "two" held nothing but the mark, so its entry goes with it, and "three" must not gain an empty
  // one.
  for (const chat of ["one", "two", "three"]) await markScheduled(file, chat, false);
  const one = { folders: ["/a"], removed: [], aliases: [] };
  assert.deepEqual([...(await readAddedFoldersAt(file))], [["one", one]]);
});

test("changes made at once all land, and a chat that had nothing leaves no file", async () => {
  // Without a file and without chats there is nothing to write.
  await dropChat(file, "one");
  await assert.rejects(stat(file), { code: "ENOENT" });
  const names = ["/a", "/b", "/c", "/d"];
  // Each change reads the whole record and writes it back. Without the queue they could all start
  // from the same text, and the last write would lose the others' folders.
  await Promise.all(names.map((name) => addChatFolder(file, "one", name)));
  assert.deepEqual((await readChatFoldersAt(file, "one")).folders, names);
  await dropChat(file, "one");
  // Once the file exists, an emptied record is written out, not deleted.
  assert.equal(await readFile(file, "utf8"), '{\n  "chats": {}\n}\n');
});

test("a record that can't be read is never written over, and the next change isn't held up", async () => {
  await addChatFolder(file, "one", "/a");
  const broken = '{ "chats": {"one": ';
  await writeFile(file, broken);
  const unreadable = { name: "AddedFoldersUnreadable" };
  await assert.rejects(addChatFolder(file, "two", "/b"), unreadable);
  await assert.rejects(dropChat(file, "one"), unreadable);
  assert.equal(await readFile(file, "utf8"), broken);
  assert.deepEqual(await readdir(join(folder, "server")), ["added-folders.json"]);
  await rm(file);
  // Two changes in this file's queue have just failed, and a third must still run.
  assert.deepEqual((await addChatFolder(file, "two", "/b")).folders, ["/b"]);
});
