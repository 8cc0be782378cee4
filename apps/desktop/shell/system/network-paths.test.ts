import assert from "node:assert/strict";
import { test } from "node:test";
import { isUnknownNetworkPath } from "./network-paths.ts";

test("a path on another computer is unknown unless it plainly lies in a member's folder", async () => {
  const folders = () => [String.raw`\\nas\team\plans`];
  for (const [path, isUnknown] of [
    [String.raw`C:\plans\a.txt`, false],
    ["/home/ada/../a.txt", false],
    [String.raw`\\NAS\Team\plans\a.txt`, false],
    ["//nas/team/plans", false],
    [String.raw`\\nas\team\plans-old\a.txt`, true],
    [String.raw`/\elsewhere\team\plans\a.txt`, true],
    [String.raw`\\nas\team\plans\x\..\a.txt`, true],
    [String.raw`\\\nas\team\plans\a.txt`, true],
    [String.raw`\??\UNC\nas\team\plans\a.txt`, true],
  ] as const) {
    assert.equal(await isUnknownNetworkPath(path, folders), isUnknown, path);
  }
  assert.equal(await isUnknownNetworkPath("//nas/team/plans"), true);
});
