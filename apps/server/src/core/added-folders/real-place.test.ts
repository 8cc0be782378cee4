/*
 * Checks where paths lead, first on real folders and links in a temporary folder, then for Windows
 * on any system. The real links go through the asynchronous and synchronous forms, which must
 * agree, and through the place finder. The Windows cases drive the shared generator by hand: the
 * test answers each path it yields from a small list, so no such disk is needed.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, realpath, rm, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import {
  createPlaceFinder,
  isNetworkPath,
  realPathNow,
  realPathOf,
  searchRealPath,
} from "./real-place.ts";

let root: string;
before(async () => {
  // The temporary folder may itself lie behind a link, and the expected paths are built from its
  // real path.
  root = await realpath(await mkdtemp(join(tmpdir(), "real-place-")));
  await mkdir(join(root, "chat"));
  await mkdir(join(root, "other", "sub"), { recursive: true });
  const link = (name: string, target: string) => symlink(target, join(root, "chat", name));
  await link("folder", "../other");
  await link("deep", "../other/sub");
  await link("dangling", "../other/new.txt");
  await link("loop", "loop");
  // chain0 points at "../end", which doesn't exist, and every other link at the one before it, so
  // chain39 takes 40 links to reach the end.
  for (let at = 0; at <= 41; at += 1) await link(`chain${at}`, at ? `chain${at - 1}` : "../end");
});
after(() => rm(root, { recursive: true }));

// From chain41, 40 links lead to chain1, which is then treated as a plain name in its folder. The
// loop stops by the same limit.
for (const { path, real } of [
  { path: "new/file.txt", real: "chat/new/file.txt" },
  { path: "folder/new/file.txt", real: "other/new/file.txt" },
  { path: "dangling", real: "other/new.txt" },
  { path: "chain39", real: "end" },
  { path: "chain41", real: "chat/chain1" }, // more links than the system follows
  { path: "loop", real: "chat/loop" },
]) {
  test(`${path} is judged at ${real}`, async () => {
    const folder = join(root, "chat");
    assert.equal(await realPathOf(folder, path), join(root, real));
    assert.equal(realPathNow(folder, path), join(root, real));
  });
}

test('a ".." behind a link counts as the system reads it and as a tidy program does', async () => {
  // Dropping "deep/.." as text leaves chat/x. Following the link first leads to other/sub, whose
  // parent is other, hence other/x.
  const both = [join(root, "chat", "x"), join(root, "other", "x")];
  const folder = join(root, "chat");
  assert.deepEqual(await createPlaceFinder(folder)("deep/../x"), both);
  assert.deepEqual(await createPlaceFinder("/")(`${folder}/deep/../x`), both);
  // Nothing named "a" exists, so there is no link to follow and both readings end at the same
  // place, which is listed once.
  assert.deepEqual(await createPlaceFinder(folder)("a/../x"), both.slice(0, 1));
});

for (const { path, real, disk } of [
  { path: "\\\\?\\C:\\chat\\a.txt", real: "C:\\chat\\a.txt", disk: ["C:\\chat\\a.txt"] },
  { path: "token.json::$DATA", real: "C:\\chat\\token.json", disk: ["C:\\chat\\token.json"] },
  { path: "token.json. .", real: "C:\\chat\\token.json", disk: ["C:\\chat\\token.json"] },
  { path: "C:\\new.txt", real: "C:\\new.txt", disk: ["C:\\"] },
  { path: "\\\\?\\UNC\\server\\share\\a", real: "\\\\server\\share\\a", disk: [] },
  { path: "//server/share/a", real: "//server/share/a", disk: [] },
]) {
  test(`on Windows ${path} is ${real}`, () => {
    const asked: string[] = [];
    const search = searchRealPath("C:\\chat", path, "win32");
    let step = search.next();
    while (!step.done) {
      asked.push(step.value);
      const isThere = disk.includes(step.value);
      // A drive's root is answered as "C:" to check that its backslash is put back. Otherwise
      // joining "new.txt" would give "C:new.txt", a path relative to the drive's current folder.
      step = search.next(isThere ? { real: step.value.replace(/^C:\\$/, "C:") } : {});
    }
    assert.equal(step.value, real);
    if (disk.length === 0) assert.deepEqual(asked, [], "another computer is never asked about");
  });
}

test("only Windows has paths of other computers", () => {
  assert.ok(isNetworkPath("\\??\\UNC\\server", "win32"));
  // The long-path prefix also starts with two backslashes, so it has to come off before the path
  // is tested.
  assert.ok(!isNetworkPath("\\\\?\\C:\\x", "win32"));
  assert.ok(!isNetworkPath("//server/share", "linux"));
});
