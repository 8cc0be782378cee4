/*
 * Tests createLastRun on real files in a temporary folder. One call of `run` plays one start of
 * the app, and the calls within a test share the folder, so a later run reads what an earlier one
 * acknowledged.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { createLastRun } from "./last-run.ts";

function setUp(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), "last-run-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const files = {
    lastRunVersionFile: join(folder, "last-run-version"),
    webViewLocalStorage: join(folder, "Local Storage"),
  };
  return { files, run: (currentVersion: string) => createLastRun({ files, currentVersion }) };
}

test("each run is told the version whose page last acknowledged", (t) => {
  const { files, run } = setUp(t);
  const first = run("1.0.0");
  // Made only after the first run was created, so that run still reports false, while later ones
  // find the folder.
  mkdirSync(files.webViewLocalStorage);
  assert.deepEqual(first.facts(), { previousVersion: null, profileExisted: false });
  first.acknowledge();
  // This run never acknowledges, so 1.2.0 is told 1.0.0 and not 1.1.0.
  run("1.1.0");
  assert.deepEqual(run("1.2.0").facts(), { previousVersion: "1.0.0", profileExisted: true });
});

test("a version file that can't be used costs two warnings and nothing else", (t) => {
  const warn = t.mock.method(console, "warn", () => {});
  const { files, run } = setUp(t);
  // A folder in the file's place makes the read and the write fail, with one warning each. The
  // second acknowledge returns early, because the version in memory already matches.
  mkdirSync(files.lastRunVersionFile);
  const lastRun = run("1.0.0");
  lastRun.acknowledge();
  lastRun.acknowledge();
  assert.equal(lastRun.facts().previousVersion, "1.0.0");
  assert.equal(warn.mock.callCount(), 2);
});

test("a version file that this user can't use any more is replaced", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, (t) => {
  t.mock.method(console, "warn", () => {});
  const { files, run } = setUp(t);
  // The neighbour ending in `.tmp` is closed too, so a leftover of that name mustn't stop the
  // replacement either.
  for (const name of ["", ".tmp"]) writeFileSync(files.lastRunVersionFile + name, "", { mode: 0 });
  run("1.0.0").acknowledge();
  assert.equal(run("1.1.0").facts().previousVersion, "1.0.0");
});
