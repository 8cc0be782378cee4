/*
 * Runs the readers of both records against real files in one temporary folder that the file tests
 * share. `env` names a configuration file there, and the readers look for the records beside it.
 * The tests run in the order written and leave files behind, so a test that needs a missing record
 * relies on its own clean-up or on no earlier test having written it.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import {
  chatCopiesDir,
  readAddedFoldersAt,
  readChatFoldersStrict,
  readEveryProjectFolders,
  readProjectFolders,
} from "./read-record.ts";

let folder: string;
let env: Record<string, string>;
before(async () => {
  folder = await mkdtemp(join(tmpdir(), "read-record-"));
  // The spaces must be trimmed before the folder is derived, and config.json itself is not
  // created, since only its folder counts.
  env = { OPENCODE_CONFIG: ` ${join(folder, "config.json")} ` };
});
after(() => rm(folder, { recursive: true }));

const nobody = { folders: [], removed: [], aliases: [] };

test("a chat's entry is read without what doesn't belong in it", async () => {
  const entry = { folders: ["/b", 7, " ", "/a"], removed: "x", scheduled: true, extra: 1 };
  await writeFile(join(folder, "added-folders.json"), JSON.stringify({ chats: { one: entry } }));
  const read = { folders: ["/b", "/a"], removed: [], aliases: [], scheduled: true };
  assert.deepEqual(await readChatFoldersStrict("one", env), read);
  assert.deepEqual(await readChatFoldersStrict("two", env), nobody);
  // Without a configuration path there is no place to look, so the entry just written for "one" is
  // not found.
  assert.deepEqual(await readChatFoldersStrict("one", {}), nobody);
});

test("a missing record has no chats, and one that can't be read fails where it matters", async () => {
  const file = join(folder, "added-folders.json");
  await rm(file, { force: true });
  assert.deepEqual(await readChatFoldersStrict("one", env), nobody);
  // The first text is no JSON, the second has no `chats`, and in the third `chats` is a string.
  for (const text of ["{", "[]", '{"chats":"one"}']) {
    await writeFile(file, text);
    await assert.rejects(readChatFoldersStrict("one", env), { name: "AddedFoldersUnreadable" });
    assert.equal((await readAddedFoldersAt(file)).size, 0);
  }
});

test("the projects' folders are read by their keys, and never taken for none when they can't be read", async () => {
  const file = join(folder, "project-folders.json");
  assert.equal((await readEveryProjectFolders(env)).size, 0);
  await writeFile(file, JSON.stringify({ [folder]: ["/data", 1] }));
  assert.deepEqual(await readProjectFolders(join(folder, "."), env), ["/data"]);
  await writeFile(file, "{");
  await assert.rejects(readEveryProjectFolders(env), { name: "ProjectFoldersUnreadable" });
  await rm(file);
  // A folder in the file's place can't be read either, but it does exist, so it must not pass for
  // a missing record.
  await mkdir(file);
  await assert.rejects(readEveryProjectFolders(env), { name: "ProjectFoldersUnreadable" });
});

test("a chat's copies lie in the root, whatever its id", () => {
  const copies = (id: string) => chatCopiesDir(join("/", "copies"), id);
  assert.equal(copies("ses_1-a"), join("/", "copies", "ses_1-a"));
  // Both dots and the slash each become "_", which gives "___x", so the id can't climb out of the
  // root.
  assert.equal(copies("../x"), join("/", "copies", "___x"));
  assert.equal(copies(""), join("/", "copies", "_"));
});
