/*
 * Checks `replaceMemberFile` on real files, along both of its ways to save. Normally a temporary
 * file takes over the old one's access rights and is moved into place. Where that takeover fails,
 * which `cannotTakeOver` brings about, the text is written into the existing file. The last test
 * covers the queue that changes of one path share.
 */
import assert from "node:assert/strict";
import { chmod, link, open, readdir, readFile, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { temporaryFolder } from "../testing/temporary-folder.ts";
import { replaceMemberFile } from "./member-files.ts";

const posix = { skip: process.platform === "win32" };

test("a replaced file keeps its permissions and its group", posix, async (t) => {
  const folder = await temporaryFolder(t, { "shared.md": "old" });
  const path = join(folder, "shared.md");
  // A user may give their own file to a group they belong to. The last one listed may differ from
  // the group a new file gets, which would show a group that was lost.
  const group = process.getgroups?.().at(-1);
  const handle = await open(path);
  if (group !== undefined) await handle.chown(-1, group);
  // More than the usual umask leaves to a new file.
  await handle.chmod(0o666);
  await handle.close();

  await replaceMemberFile(path, "new");
  const { mode, gid } = await stat(path);
  assert.deepEqual([mode & 0o777, gid], [0o666, group ?? gid]);
  assert.equal(await readFile(path, "utf8"), "new");
});

const skip = process.getuid?.() === 0 && "to root no file is closed";

test("a write-protected file is not replaced", { skip }, async (t) => {
  const folder = await temporaryFolder(t, { "final.md": "old" });
  const path = join(folder, "final.md");
  await chmod(path, 0o444);
  await assert.rejects(replaceMemberFile(path, "new"), { code: /EACCES|EPERM/, path });
  // The refusal comes before the temporary file is made, so nothing else is in the folder.
  assert.deepEqual([await readFile(path, "utf8"), await readdir(folder)], ["old", ["final.md"]]);
});

/** As with a file of somebody else, which only root could make anew for them. */
async function cannotTakeOver(t: TestContext, path: string) {
  // The class of file handles isn't exported, so its methods are reached through an open handle.
  // The mock then holds for handles opened later, too.
  const handle = await open(path);
  const methods = Object.getPrototypeOf(handle) as typeof handle;
  await handle.close();
  t.mock.method(methods, "chmod", () => Promise.reject(new Error("not permitted")));
  return methods;
}

test("a file that can't be made anew for its owner is written in place", async (t) => {
  const folder = await temporaryFolder(t, { "theirs.md": "theirs" });
  const path = join(folder, "theirs.md");
  // A second name for the same file. A move into place would leave the old text under this name,
  // so reading through it shows that the file itself was written.
  await link(path, join(folder, "same"));
  await cannotTakeOver(t, path);
  // The first text grows the file from 6 to 13 bytes; the second shrinks it to 5, which needs the
  // cut at the end.
  for (const text of ["a longer text", "short"]) {
    const { size, mtimeMs } = await replaceMemberFile(path, text);
    assert.deepEqual([size, mtimeMs], [text.length, (await stat(path)).mtimeMs]);
    assert.equal(await readFile(join(folder, "same"), "utf8"), text);
  }
  // What was written beside it goes in the background.
  while ((await readdir(folder)).length > 2) await wait(10);
});

test("a full disk leaves the old text of a file that is written in place", async (t) => {
  const folder = await temporaryFolder(t, { "theirs.md": "theirs" });
  const path = join(folder, "theirs.md");
  const methods = await cannotTakeOver(t, path);
  const write = methods.write as (...args: unknown[]) => Promise<unknown>;
  t.mock.method(methods, "write", function (this: unknown, ...args: unknown[]) {
    // The arguments are the bytes, the offset in them, the length and the position in the file, so
    // this is where the write ends in the file.
    const end = Number(args[2]) + Number(args[3]);
    // Plays a disk with room for 8 bytes. The 7 bytes beyond the old end go first, at position 6,
    // and would end at 13, so they are refused while "theirs" is untouched. Were the first 6 bytes
    // written before them, they would fit and the old text would be lost.
    if (end > 8) return Promise.reject(Object.assign(new Error("full"), { code: "ENOSPC" }));
    return write.apply(this, args);
  });
  await assert.rejects(replaceMemberFile(path, "a longer text"), { code: "ENOSPC" });
  assert.equal(await readFile(path, "utf8"), "theirs");
});

test("changes of one file take turns, and each may still be called off", async (t) => {
  const folder = await temporaryFolder(t, { "a.md": "0" });
  const path = join(folder, "a.md");
  // Seconds here, so `mtimeMs` is 1000 until the first save replaces the file. The saves queued
  // behind it then find another time and call themselves off.
  await utimes(path, 1, 1);
  const saves = ["1", "2", "3"].map((text) =>
    replaceMemberFile(path, text, {
      async beforeChange() {
        if ((await stat(path)).mtimeMs !== 1000) throw new Error("changed");
      },
    }),
  );
  const outcomes = await Promise.allSettled(saves);
  // Which save comes first isn't fixed, since each writes its temporary file before it queues.
  // Index 0 wrote "1", hence the `saved + 1` below.
  const saved = outcomes.findIndex(({ status }) => status === "fulfilled");
  assert.equal(outcomes.filter(({ status }) => status === "fulfilled").length, 1);
  assert.equal(await readFile(path, "utf8"), `${saved + 1}`);
});
