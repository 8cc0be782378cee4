/*
 * Pins how `removeRetrying` retries, using a fake removal that refuses a set number of times, and
 * then runs the real removal on a read-only tree with links in it.
 */
import assert from "node:assert/strict";
import { chmod, readdir, stat, symlink } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "../testing/temporary-folder.ts";
import { removeRetrying } from "./remove-entries.ts";

// EBUSY is refused on tries 1 to 3 and passes on the 4th; EIO would pass on a 2nd try but must not
// get one.
for (const { code, refusals, tries, isGone } of [
  { code: "EBUSY", refusals: 3, tries: 4, isGone: true },
  { code: "ENOTEMPTY", refusals: Number.POSITIVE_INFINITY, tries: 6, isGone: false },
  { code: "EIO", refusals: 1, tries: 1, isGone: false },
]) {
  test(`a removal refused with ${code} is tried ${tries} times`, async () => {
    let tried = 0;
    const remove = async () => {
      tried += 1;
      if (tried <= refusals) throw Object.assign(new Error(code), { code });
    };
    const removal = removeRetrying("held", { remove, sleep: async () => {} });
    await (isGone ? removal : assert.rejects(removal, { code }));
    assert.equal(tried, tries);
  });
}

test("a read-only tree is removed without touching what its links lead to", async (t) => {
  const root = await temporaryFolder(t, { "tree/a/file": "", "outside/key": "" });
  await symlink(join(root, "outside"), join(root, "tree/a/folder-link"));
  await symlink(join(root, "outside/key"), join(root, "tree/a/file-link"));
  await chmod(join(root, "outside/key"), 0o400);
  // Comes after the links, since a folder without write permission takes no new entries.
  await chmod(join(root, "tree/a"), 0o555);
  await chmod(join(root, "tree"), 0o500);
  await removeRetrying(join(root, "tree"));
  assert.deepEqual(await readdir(root), ["outside"]);
  // Making the tree writable through `file-link` would have changed this mode.
  assert.equal((await stat(join(root, "outside/key"))).mode & 0o777, 0o400);
});
