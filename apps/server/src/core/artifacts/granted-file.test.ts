/*
 * Reads real files through readGrantedFile and expects each refusal by its reason. The first test
 * uses files that are wrong from the start. The others mock file system calls to change a path or
 * fail a read in the middle of one call, at moments that a real race would seldom hit. Those mocks
 * reach every user of the patched function, so they must end with their test.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import {
  appendFileSync,
  renameSync,
  symlinkSync,
  truncateSync,
  unlinkSync,
  writeFileSync,
} from "node:fs";
import disk, { type FileHandle, link, open, symlink } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { readGrantedFile } from "./granted-file.ts";

const posixOnly = { skip: process.platform === "win32" };

test("only a regular file with one name inside the root is read", posixOnly, async (t) => {
  const folder = await temporaryFolder(t, { "w/page": "12345", "w/twin": "x", "out/secret": "x" });
  const root = join(folder, "w");
  await symlink(join(root, "page"), join(root, "link"));
  await symlink(join(folder, "out"), join(root, "door"));
  await link(join(root, "twin"), join(root, "other-name"));
  execFileSync("mkfifo", [join(root, "pipe")]);

  assert.equal(String(await readGrantedFile(join(root, "page"), { root, maxBytes: 5 })), "12345");
  // Only the listed properties of the error are compared. The page holds 5 bytes, so a limit of 4
  // is too large and an expected size of 4 means a change; both report 5.
  for (const [name, options, refusal] of [
    ["link", {}, { reason: "link" }],
    ["missing", {}, { reason: "gone" }],
    ["pipe", {}, { reason: "not-a-file" }],
    ["twin", {}, { reason: "hard-linked" }],
    ["door/secret", {}, { reason: "outside" }],
    ["page", { maxBytes: 4 }, { reason: "too-large", size: 5 }],
    ["page", { size: 4 }, { reason: "changed", size: 5 }],
  ] as const) {
    await assert.rejects(readGrantedFile(join(root, name), { root, ...options }), refusal);
  }
});

test("a folder that is a link whenever the file is opened or looked at leads nowhere", {
  skip: process.platform !== "linux",
}, async (t) => {
  const folder = await temporaryFolder(t, { "w/d/page": "own", "out/page": "secret" });
  const [root, kept] = [join(folder, "w"), join(folder, "kept")];
  const door = join(root, "d");
  renameSync(door, kept);
  symlinkSync(join(folder, "out"), door);
  const { realpath } = disk;
  // The real folder is back only while the path is resolved. A check by name alone would thus see
  // w/d/page inside the root, although the opened file is out/page.
  const resolving = t.mock.method(disk, "realpath", async (path: string) => {
    unlinkSync(door);
    renameSync(kept, door);
    const real = await realpath(path);
    renameSync(door, kept);
    symlinkSync(join(folder, "out"), door);
    return real;
  });
  // Copies the mock to the named exports of node:fs/promises, which otherwise keep the real
  // function. It is needed again after the restore, or the mock would stay there.
  syncBuiltinESMExports();
  t.after(() => {
    resolving.mock.restore();
    syncBuiltinESMExports();
  });
  await assert.rejects(readGrantedFile(join(door, "page"), { root }), { reason: "outside" });
});

for (const [what, change, message] of [
  ["grows", (path: string) => appendFileSync(path, "6"), "changed size"],
  ["shrinks", (path: string) => truncateSync(path, 2), "changed size"],
  [
    "is replaced",
    (path: string) => {
      renameSync(path, `${path}.old`);
      writeFileSync(path, "other");
    },
    "was replaced",
  ],
] as const) {
  test(`a file that ${what} after it was opened is refused`, posixOnly, async (t) => {
    const root = await temporaryFolder(t, { page: "12345" });
    const path = join(root, "page");
    await using probe = await open(path);
    const { stat } = probe;
    // The handle's class isn't exported, so a probe gives access to its prototype. The true stat
    // finishes first and the change follows, so the caller still sees 5 bytes. Growth then shows
    // as a sixth byte, and shrinking as a read that returns 0 after 2 bytes.
    t.mock.method(Object.getPrototypeOf(probe), "stat", async function (this: FileHandle) {
      return await stat.call(this, { bigint: true }).finally(() => change(path));
    });
    await assert.rejects(readGrantedFile(path, { root }), { reason: "changed", message });
  });
}

test("a file that its synced folder can't fetch now says so", async (t) => {
  const root = await temporaryFolder(t, { page: "12345" });
  const path = join(root, "page");
  await using probe = await open(path);
  const failure = Object.assign(new Error("EIO: i/o error, read"), { code: "EIO" });
  // Opening and stat still work, so the failure comes only with the bytes.
  t.mock.method(Object.getPrototypeOf(probe), "read", () => Promise.reject(failure));
  const message = /^can't be reached now/;
  await assert.rejects(readGrantedFile(path, { root }), { reason: "unreadable", message });
});
