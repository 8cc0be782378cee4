/*
 * Runs the path resolvers and the guarded open against real folders, links and permissions on
 * disk. A fresh tree is built before each test and removed after it, so a test may move, swap or
 * lock parts of it. Paths are first resolved and then opened or checked again, as a caller would
 * do it, and several tests change the disk between those two steps. Two tests race a second writer
 * or a rename against the code, so they repeat the same step many times.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import {
  chmod,
  mkdir,
  mkdtemp,
  readFile,
  realpath,
  rename,
  rm,
  symlink,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, parse } from "node:path";
import test, { afterEach, beforeEach } from "node:test";
import {
  assertParentUnmoved,
  entryExists,
  openInside,
  resolveRealChildPath,
  resolveRealEntryPath,
  resolveRealReadPath,
  strictRealPath,
} from "./real-paths.ts";

/**
 * Holds both the root and the folder outside it, so that one removal clears everything a test
 * made.
 */
let base: string;
let root: string;
const at = (...names: string[]) => join(root, ...names);

beforeEach(async () => {
  // The system's temporary folder may itself lie behind a link, as on macOS. The resolvers answer
  // with real paths, so without `realpath` the paths built by `at` would not match them.
  base = await realpath(await mkdtemp(join(tmpdir(), "real-paths-")));
  root = join(base, "root");
  await mkdir(at("sub"), { recursive: true });
  await mkdir(join(base, "outside"));
  await writeFile(join(base, "outside", "secret"), "secret");
  await writeFile(at("sub", "file"), "text");
  // `out` leads to a folder outside the root, `in` to a file inside it, `dangling` to a name that
  // isn't there, and `loop` to itself.
  await symlink(join(base, "outside"), at("out"));
  await symlink(at("sub", "file"), at("in"));
  await symlink(at("missing"), at("dangling"));
  await symlink(at("loop"), at("loop"));
});
afterEach(() => rm(base, { recursive: true }));

const leaves = "Path leaves the workspace through a link";
const isRoot = "Path must point to a file";
const traverses = "Path traversal is not allowed";
const nowhere = "Path goes through a link that leads nowhere";

test("every name is judged by where it leads; an entry itself may be a link", async () => {
  // A list gives the names expected below the root, a string the message of the refusal. The two
  // resolvers part only where the last name is itself a link: `in` becomes `sub/file` as a path
  // but stays `in` as an entry, for which only the folder above is resolved. `..file` is an
  // ordinary name despite its dots. `../root-2/file` shares the letters of the root's own path, so
  // only a comparison that includes the separator refuses it.
  for (const { child, path, entry } of [
    { child: "sub/file", path: ["sub", "file"], entry: ["sub", "file"] },
    { child: "new/folder/file", path: ["new", "folder", "file"], entry: ["new", "folder", "file"] },
    { child: "in", path: ["sub", "file"], entry: ["in"] },
    { child: "out", path: leaves, entry: ["out"] },
    { child: "out/secret", path: leaves, entry: leaves },
    { child: "out/new", path: leaves, entry: leaves },
    { child: "dangling", path: nowhere, entry: ["dangling"] },
    { child: "dangling/new", path: nowhere, entry: nowhere },
    { child: "loop", path: "Path goes round in links", entry: ["loop"] },
    { child: "..file", path: ["..file"], entry: ["..file"] },
    { child: "sub/..", path: isRoot, entry: isRoot },
    { child: "../root-2/file", path: traverses, entry: traverses },
  ]) {
    for (const { resolve, expected } of [
      { resolve: resolveRealChildPath, expected: path },
      { resolve: resolveRealEntryPath, expected: entry },
    ]) {
      if (typeof expected === "string") {
        const refusal = { code: "invalid_path", status: 400, message: expected };
        await assert.rejects(resolve(root, child), refusal, child);
      } else {
        assert.equal(await resolve(root, child), at(...expected), child);
      }
    }
  }
  // The link leads nowhere, but the entry itself is looked at, not its target.
  assert.equal(await entryExists(at("dangling")), true);
});

test("a root may itself be reached through a link, and may be a drive", async () => {
  const linked = join(base, "linked");
  await symlink(root, linked);
  assert.equal(await resolveRealChildPath(linked, "sub/file"), at("sub", "file"));
  // The top of the drive already ends in a separator. If another were added, no path would start
  // with the result and every child would be refused.
  assert.equal(await resolveRealChildPath(parse(root).root, at("sub", "file")), at("sub", "file"));
});

test("a name that no folder can hold reads as missing and can't be written", async () => {
  // One character more than the 255 that a name may have.
  const child = "n".repeat(256);
  await assert.rejects(resolveRealChildPath(root, child), { message: "Path cannot be looked at" });
  // The read resolver hands back the path by name instead of refusing it, and the open then finds
  // nothing there.
  assert.equal(await openInside(root, await resolveRealReadPath(root, child)), undefined);
});

test("a folder that became a link after it was approved is not written through", async () => {
  const path = await resolveRealChildPath(root, "sub/new");
  // Passes while `sub` is still a real folder, so the refusal below can only come from the swap.
  await assertParentUnmoved(path);
  await rename(at("sub"), at("moved"));
  await symlink(join(base, "outside"), at("sub"));
  await assert.rejects(assertParentUnmoved(path), { message: leaves });
});

test("only the file that was judged is opened", async () => {
  // `in` was resolved to `sub/file` beforehand, so an open that follows no link still succeeds.
  const file = await openInside(root, await resolveRealReadPath(root, "in"));
  assert.equal(await file?.readFile("utf8"), "text");
  await file?.close();
  assert.equal(await openInside(root, at("gone")), undefined);

  // Swapped for a link, then reached through a swapped folder.
  const path = await resolveRealReadPath(root, "sub/file");
  // The path stays the same text, but what it names is now a link to a file outside.
  await rm(path);
  await symlink(join(base, "outside", "secret"), path);
  await assert.rejects(openInside(root, path), { message: leaves });
  // Here the last name is a plain file and the folder above it is the link, so refusing a final
  // link would not be enough.
  await assert.rejects(openInside(root, at("out", "secret")), { message: leaves });
  // An ordinary read gets through, which shows that the file is there and that the refusal above
  // was about its place.
  assert.equal(await readFile(at("out", "secret"), "utf8"), "secret");
});

test("a file that another program keeps replacing can be opened", async () => {
  const [path, next] = [at("sub", "file"), at("sub", "next")];
  let isOver = false;
  // The rename puts a finished file in place of the old one, so the path always names something,
  // but not the same file for long.
  async function replace() {
    while (!isOver) {
      await writeFile(next, "text");
      await rename(next, path);
    }
  }
  const replacing = replace();
  try {
    // A file may be replaced between its open and its check. `openInside` then opens again or, on
    // Linux, returns the version it holds.
    for (let round = 0; round < 30; round += 1) {
      const file = await openInside(root, await resolveRealReadPath(root, "sub/file"));
      assert.equal(await file?.readFile("utf8"), "text");
      await file?.close();
    }
  } finally {
    // The loop must have ended before the folder is removed, also when an assertion failed.
    isOver = true;
    await replacing;
  }
});

/**
 * `getuid` doesn't exist on Windows, where this is false and the test runs. Otherwise the text
 * serves as the reason for skipping.
 */
const asRoot = process.getuid?.() === 0 && "to root no file is closed";

test("a file that may not be read is not taken for a missing one", { skip: asRoot }, async () => {
  await chmod(at("sub", "file"), 0);
  // Code and path are those of the system's own error: a refused access is passed on and not
  // turned into "Path cannot be looked at".
  const refused = { code: /EACCES|EPERM/, path: at("sub", "file") };
  await assert.rejects(openInside(root, at("sub", "file")), refused);
  await chmod(at("sub"), 0);
  await assert.rejects(resolveRealReadPath(root, "sub/file"), refused);
  // Opened again, or the clean-up could not empty the folder.
  await chmod(at("sub"), 0o700);
});

test("a pipe never holds an open", { skip: process.platform === "win32" }, async () => {
  // A plain open for reading waits until some program writes to the pipe, which here never
  // happens.
  execFileSync("mkfifo", [at("pipe")]);
  const pipe = await openInside(root, at("pipe"));
  // The pipe is opened and handed over; telling it from a file is left to the caller.
  assert.equal((await pipe?.stat())?.isFile(), false);
  await pipe?.close();
});

// The engine's skills folder is replaced like this while another project's engine is checked.
test("a folder that is being replaced isn't taken for a link that leads nowhere", async () => {
  const file = at("sub", "file");
  for (let round = 0; round < 200; round += 1) {
    await rename(at("sub"), at("next"));
    // The look-up starts while `sub` is away and may find it back a moment later. Both ways the
    // answer is the same path, since missing names are kept as they are.
    const [real] = await Promise.all([strictRealPath(file), rename(at("next"), at("sub"))]);
    assert.equal(real, file);
  }
});
