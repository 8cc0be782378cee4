/*
 * Checks folder containment on a real temporary directory, and the secret-file check on path text
 * alone. Since disks differ in how they treat letter case, the first test finds out what this one
 * does and expects the matching answers.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, rm, stat, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { foldersHolding, ignoresCase, isInsideAddedFolder } from "./inside.ts";
import { createSecretCheck } from "./secret-files.ts";

test("an added folder holds its files in any Unicode form, and in any case where its disk ignores it", async () => {
  const root = await mkdtemp(join(tmpdir(), "inside-"));
  try {
    const folder = join(root, "Café");
    await mkdir(folder);
    const other = join(root, "cAFÉ");
    const diskIgnoresCase = await stat(other).then(
      () => true,
      () => false,
    );
    // A link of that name is another entry, though it leads to the same folder.
    if (!diskIgnoresCase) await symlink(folder, other);
    // The swapped spelling of "Café" is "cAFÉ", the name made above. On a case-sensitive disk
    // lstat sees the link itself, whose inode differs from the folder's, so the answer stays
    // false.
    assert.equal(await ignoresCase(folder), diskIgnoresCase);
    assert.equal(await isInsideAddedFolder(folder, join(root, "CAFÉ", "a")), diskIgnoresCase);
    assert.ok(await isInsideAddedFolder(folder, join(root, "Cafe\u0301", "a")));
    // "Café 2" begins with the folder's whole name, but no separator follows it.
    assert.ok(!(await isInsideAddedFolder(folder, `${folder} 2`)));
    assert.deepEqual(await foldersHolding([root, "/elsewhere", folder], folder), [root, folder]);
  } finally {
    await rm(root, { recursive: true });
  }
});

test("a secret database's side files are as secret, and so is what a program was started with", () => {
  const isSecretFile = createSecretCheck([join("/", "app", "chats.db")]);
  for (const name of ["chats.db", "chats.db-wal", "chats.db-journal", "chats.db/x"]) {
    assert.ok(isSecretFile(join("/", "app", name)), name);
  }
  assert.ok(!isSecretFile(join("/", "app", "chats.db.txt")));
  assert.ok(isSecretFile("/proc/7/environ"));
});
