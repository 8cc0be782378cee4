/*
 * Checks how a read-only tree is opened and removed, on real temporary files with links that lead
 * outside the tree, and how often a failing operation is tried.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { chmod, stat, symlink } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { makeWritableBelowSync, removeReadOnlyTree, retryWhileBusy } from "./read-only-tree.ts";

test("a read-only tree is opened and removed without touching what its links lead to", async (t) => {
  const root = await temporaryFolder(t, { "tree/a/file": "", "outside/key": "" });
  const modeOf = async (path: string) => (await stat(join(root, path))).mode & 0o777;
  await symlink(join(root, "outside"), join(root, "tree/a/folder-link"));
  await symlink(join(root, "outside/key"), join(root, "tree/a/file-link"));
  await chmod(join(root, "outside/key"), 0o400);
  const before = await modeOf("outside/key");

  await chmod(join(root, "tree/a"), 0o555);
  makeWritableBelowSync(join(root, "tree"));
  assert.ok((await modeOf("tree/a")) & 0o200);
  // Closed again, because the synchronous call has just opened it and the removal must manage that
  // by itself.
  await chmod(join(root, "tree/a"), 0o555);
  await removeReadOnlyTree(join(root, "tree"));
  assert.equal(existsSync(join(root, "tree")), false);
  // `chmod` follows links, so a call on `file-link` would have changed the mode of this file.
  assert.equal(await modeOf("outside/key"), before);
});

test("only a busy file on Windows is tried again, four times in all", async () => {
  for (const [platform, code, expected] of [
    ["win32", "EBUSY", 4],
    ["win32", "ENOSPC", 1],
    ["linux", "EBUSY", 1],
  ] as const) {
    let tries = 0;
    // Each rejection carries its own count, so the error that comes out at the end tells how many
    // tries were made: the first and three retries for a busy file on Windows.
    const failing = () => Promise.reject({ code, tried: ++tries });
    await assert.rejects(retryWhileBusy(failing, platform, 0), { code, tried: expected });
  }
});
