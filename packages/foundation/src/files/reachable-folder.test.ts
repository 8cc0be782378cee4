/*
 * Checks isReachableFolder with a probe that the test answers by hand, then with the usual one on
 * a real folder.
 */
import assert from "node:assert/strict";
import { chmod } from "node:fs/promises";
import { test } from "node:test";
import { temporaryFolder } from "../testing/temporary-folder.ts";
import { isReachableFolder } from "./reachable-folder.ts";

test("a folder that is silent counts as gone, and is asked once however often the list is", async () => {
  const share = Promise.withResolvers<boolean>();
  let asked = 0;
  const probe = () => {
    asked += 1;
    return share.promise;
  };
  assert.equal(await isReachableFolder("/share", probe, 1), false);
  assert.equal(await isReachableFolder("/share", probe, 1), false);
  assert.equal(asked, 1);
  // Still joins the first probe, which outlived both time limits. Only once that has settled does
  // the next call ask again, hence two in the end.
  const waiting = isReachableFolder("/share", probe);
  share.resolve(true);
  assert.equal(await waiting, true);
  assert.equal(await isReachableFolder("/share", probe), true);
  assert.equal(asked, 2);
});

test("a folder that this user can't enter counts as gone", {
  skip: process.getuid?.() === 0 && "to root no folder is closed",
}, async (t) => {
  const folder = await temporaryFolder(t);
  assert.equal(await isReachableFolder(folder), true);
  // Without the execute bit a folder can't be entered, even by its owner.
  await chmod(folder, 0o600);
  assert.equal(await isReachableFolder(folder), false);
});
