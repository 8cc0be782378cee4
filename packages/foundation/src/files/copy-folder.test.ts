/*
 * Runs `copyFolder` on real temporary folders and checks what ends up in the target. The first
 * test covers names that are already taken, the second an entry that vanishes midway, and the
 * third a check that throws while other copies are under way. The last two use the hooks that
 * `copyFolder` accepts to step in while it runs.
 */
import assert from "node:assert/strict";
import { rmSync } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate as turn } from "node:timers/promises";
import { copyFolder } from "./copy-folder.ts";

async function createFolders(t: TestContext) {
  const root = await mkdtemp(join(tmpdir(), "copy-folder-"));
  t.after(() => rm(root, { recursive: true }));
  const folders = { source: join(root, "source"), target: join(root, "target") };
  for (const folder of Object.values(folders)) await mkdir(folder);
  return folders;
}

test("what stands in the target stays, also where a file meets a folder", async (t) => {
  const { source, target } = await createFolders(t);
  for (const name of ["file", "new"]) await writeFile(join(source, name), "copy");
  await mkdir(join(source, "folder"));
  await writeFile(join(source, "folder", "inside"), "copy");
  // Here a folder of the source meets a file, and on the next line a file meets a folder. Both end
  // as EEXIST, which counts as taken and doesn't reach `onFailure`, whose default would reject the
  // copy.
  await writeFile(join(target, "folder"), "mine");
  await mkdir(join(target, "file"));
  await copyFolder(source, target);
  assert.deepEqual((await readdir(target)).sort(), ["file", "folder", "new"]);
  assert.equal(await readFile(join(target, "folder"), "utf8"), "mine");
});

test("an entry that can't be copied fails the copy, unless the caller goes on without it", async (t) => {
  const { source, target } = await createFolders(t);
  await writeFile(join(source, "stays"), "");
  // Called between the listing and the copy.
  function leavesOut(path: string) {
    if (path.includes("goes")) rmSync(path, { recursive: true });
    return false;
  }
  // A vanished folder fails in `readdir`, before its copy is made, and a vanished file in
  // `copyFile`.
  for (const make of [mkdir, (path: string) => writeFile(path, "")]) {
    await make(join(source, "goes"));
    await assert.rejects(copyFolder(source, target, { leavesOut }), { code: "ENOENT" });
    // The rejected run has deleted the entry, so it is made again.
    await make(join(source, "goes"));
    const skipped: string[] = [];
    const onFailure = (path: string) => void skipped.push(path);
    await copyFolder(source, target, { leavesOut, onFailure });
    assert.deepEqual(await readdir(target), ["stays"]);
    assert.deepEqual(skipped, [join(source, "goes")]);
  }
});

test("a copy that failed writes nothing any more", async (t) => {
  const { source, target } = await createFolders(t);
  for (let at = 0; at < 100; at += 1) await writeFile(join(source, `${at}`), "");
  let working = 0;
  const refused = new Error("The disk is full.");
  const mayStay = async (copy: string) => {
    working += 1;
    await turn();
    // The refused call never counts down, so its own 1 remains. The others need one more turn, so
    // the count is 1 only if the copy waits for them before it rejects.
    if (copy === join(target, "5")) throw refused;
    await turn();
    working -= 1;
    return true;
  };
  await assert.rejects(copyFolder(source, target, { mayStay }), refused);
  assert.equal(working, 1, "others still work");
  assert.ok((await readdir(target)).length < 100);
});
