/*
 * Checks which file or folder refusedAccessMessage blames, and what it advises. The first test
 * provokes real refusals by closing files and folders; the others mostly build errors with just
 * the fields that the function reads.
 */
import assert from "node:assert/strict";
import { chmod, open, readdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "../testing/temporary-folder.ts";
import { refusedAccessMessage } from "./refused-access.ts";

const skip = process.getuid?.() === 0 && "to root no file is closed";

test("a refused file is named with what opens it, also when a folder above it is closed", {
  skip,
}, async (t) => {
  const root = await temporaryFolder(t, { "a/b/it's.txt": "", "closed/in/file": "" });
  const file = join(root, "a/b/it's.txt");
  // Wraps the refusal as a cause, so the message has to be found through the chain, and keeps only
  // the command after the fixed words.
  const mending = async (work: Promise<unknown>) => {
    const error = await work.catch((refusal: unknown) => refusal);
    const message = refusedAccessMessage(new Error("Not saved", { cause: error }));
    return message?.split("run in a terminal: ")[1];
  };

  await chmod(file, 0o400);
  assert.equal(await mending(open(file, "a")), `chmod u+rwX '${root}/a/b/it'\\''s.txt'`);
  // Removing or creating a name needs write access to the folder, so from here the folder is
  // blamed and not the file.
  await chmod(join(root, "a/b"), 0o500);
  assert.equal(await mending(rm(file)), `chmod u+rwX '${root}/a/b'`);
  assert.equal(await mending(open(join(root, "a/b/new"), "w")), `chmod u+rwX '${root}/a/b'`);
  // The source's folder is open and the target's is closed, so the advice must name the second of
  // the two places.
  const moved = rename(join(root, "closed"), join(root, "a/b/moved"));
  assert.equal(await mending(moved), `chmod u+rwX '${root}/a/b'`);
  await chmod(join(root, "closed"), 0);
  // The path's own folder can't even be looked at, so the search from the outside in stops at
  // "closed".
  assert.equal(await mending(readdir(join(root, "closed/in"))), `chmod u+rwX '${root}/closed'`);
  await chmod(join(root, "closed"), 0o700);
});

test("of a drive that can only be read, a file or folder is named that the member knows", async (t) => {
  const root = await temporaryFolder(t, { "plan.md": "" });
  // The second file doesn't exist, as a temporary one wouldn't by then, so its folder is named
  // instead.
  for (const [file, named] of [
    ["plan.md", join(root, "plan.md")],
    ["plan.md.tmp-1", root],
  ] as const) {
    const refusal = Object.assign(new Error(), { code: "EROFS", path: join(root, file) });
    assert.match(refusedAccessMessage(refusal) ?? "", new RegExp(`^${named} is on a drive`));
  }
});

test("a file that another program has open is said to be in use", () => {
  const held = { code: "EBUSY", path: "/x/plan.xlsx" };
  // In the second case the path is a temporary file that is gone, and the name comes from "dest".
  for (const paths of [{}, { path: "/x/plan.xlsx.tmp-1", dest: held.path }]) {
    const failure = Object.assign(new Error(), held, paths);
    assert.match(refusedAccessMessage(failure) ?? "", /^\/x\/plan\.xlsx is in use/);
  }
});

test("of a program that the system doesn't run, neither owner nor permissions are blamed", () => {
  // EACCES also stands for a refused file; the "spawn" at the start of the syscall is what tells
  // them apart.
  for (const facts of [
    { code: "EACCES", syscall: "spawn /bin/sh" },
    { code: "UNKNOWN", syscall: "spawn" },
  ]) {
    const refusal = Object.assign(new Error(), facts, { path: "/bin/sh" });
    assert.match(refusedAccessMessage(refusal) ?? "", /^The system doesn't let \/bin\/sh run/);
  }
});

test("another user's file is never made the member's, and other failures are left alone", () => {
  const refusal = (path: string) => Object.assign(new Error(), { code: "EACCES", path });
  if (process.getuid?.() !== 0) {
    // "/etc/new" needn't exist: its folder can't be written to and is root's, but lies in no
    // folder of the member's, so no chown is offered.
    assert.match(refusedAccessMessage(refusal("/etc/new")) ?? "", /^\/etc belongs to another user/);
  }
  assert.equal(refusedAccessMessage(Object.assign(refusal("/x"), { code: "ENOENT" })), undefined);
  assert.equal(refusedAccessMessage(Object.assign(refusal("/x"), { path: undefined })), undefined);
});
