/*
 * Checks the retried renames with counted failures and a sleep that only adds up its waits, then
 * whole-file replacement on a real temporary folder. The replacement tests look at what a reader
 * would find afterwards: the text, the permissions and which temporary files remain.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { chmod, mkdtemp, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import {
  moveRetrying,
  renameSyncWithRetry,
  renameWithRetry,
  replaceFileWhole,
  writePrivateFile,
} from "./private-files.ts";

/**
 * The count is shared by all calls of the returned function, so successive retries use it up and
 * the next call succeeds.
 */
const failing = (code: string, times: number) => {
  let left = times;
  return async () => {
    if (left-- > 0) throw Object.assign(new Error(code), { code });
  };
};

// A rename is tried once more than there are delays. The desktop's seven add up to 9500 ms, so
// seven failures still succeed and an eighth is final; the server's five add up to 3000 ms. ENOENT
// isn't a code to retry, so it fails without a wait.
for (const { name, rename, code, failures, waited, succeeds } of [
  {
    name: "desktop",
    rename: renameWithRetry,
    code: "EBUSY",
    failures: 7,
    waited: 9500,
    succeeds: true,
  },
  {
    name: "desktop",
    rename: renameWithRetry,
    code: "EPERM",
    failures: 8,
    waited: 9500,
    succeeds: false,
  },
  {
    name: "server",
    rename: moveRetrying,
    code: "EACCES",
    failures: 5,
    waited: 3000,
    succeeds: true,
  },
  {
    name: "server",
    rename: moveRetrying,
    code: "EACCES",
    failures: 6,
    waited: 3000,
    succeeds: false,
  },
  { name: "server", rename: moveRetrying, code: "ENOENT", failures: 1, waited: 0, succeeds: false },
]) {
  test(`the ${name}'s rename refused ${failures} times with ${code} ${succeeds ? "succeeds" : "fails"}`, async () => {
    let ms = 0;
    const sleep = async (wait: number) => (ms += wait);
    const done = rename("a", "b", { renameFn: failing(code, failures), sleep });
    if (succeeds) await done;
    else await assert.rejects(done, { code });
    assert.equal(ms, waited);
  });
}

test("the blocking rename waits as long as the other", () => {
  let ms = 0;
  const renameSyncFn = () => {
    throw Object.assign(new Error(), { code: "EPERM" });
  };
  const call = () =>
    renameSyncWithRetry("a", "b", { renameSyncFn, sleepSync: (wait) => (ms += wait) });
  assert.throws(call, { code: "EPERM" });
  assert.equal(ms, 9500);
});

/** A rename that fails so many times and then works. */
function heldOpen(times: number) {
  const refuse = failing("EBUSY", times);
  const renameFn = async (from: string, to: string) => {
    await refuse();
    await rename(from, to);
  };
  return (from: string, to: string) =>
    renameWithRetry(from, to, { renameFn, sleep: async () => {} });
}

test("a replaced file is private, and holds the new text or, when the rename never succeeds, the old", async (t) => {
  const folder = await mkdtemp(join(tmpdir(), "private-files-"));
  t.after(() => rm(folder, { recursive: true }));
  const file = join(folder, "new", "secret.json");

  await writePrivateFile(file, "zeroth");
  await chmod(file, 0o644); // as an older version may have left it
  await writePrivateFile(file, "first");
  if (process.platform !== "win32") {
    assert.equal((await stat(join(folder, "new"))).mode & 0o777, 0o700);
    assert.equal((await stat(file)).mode & 0o777, 0o600);
  }

  await replaceFileWhole(file, "second", { move: heldOpen(2) });
  assert.equal(await readFile(file, "utf8"), "second");
  // Infinity less one is still Infinity, so every try is refused and the replacement gives up
  // after its last delay.
  const move = heldOpen(Number.POSITIVE_INFINITY);
  await assert.rejects(replaceFileWhole(file, "third", { move }), { code: "EBUSY" });
  assert.equal(await readFile(file, "utf8"), "second");
  // The failed replacement must take its temporary file with it, since that holds the new secret.
  assert.deepEqual(await readdir(join(folder, "new")), ["secret.json"]);
});

test("what a killed writer left beside a file goes with the next write", async (t) => {
  const folder = await mkdtemp(join(tmpdir(), "private-files-"));
  t.after(() => rm(folder, { recursive: true }));
  const leftBy = (pid: number) => `env.json.${pid}.${randomUUID()}.tmp`;
  // spawnSync returns after the program has ended, which leaves the id of a process that no longer
  // runs.
  const gone = spawnSync(process.execPath, ["--version"]).pid;
  // These stay: one whose writer, the parent process, still runs, one without a UUID, and one that
  // belongs to another file.
  const kept = [leftBy(process.ppid), "env.json.1.tmp", `other.${leftBy(gone)}`];
  for (const name of [leftBy(gone), leftBy(process.pid), ...kept]) {
    await writeFile(join(folder, name), "half");
  }
  // Both writes must await one shared clean-up. A second one could delete the other write's
  // temporary file, because this process's own id counts as a leftover's.
  await Promise.all(["a", "b"].map((text) => replaceFileWhole(join(folder, "env.json"), text)));
  assert.deepEqual((await readdir(folder)).sort(), ["env.json", ...kept].sort());
});
