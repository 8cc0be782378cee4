/*
 * Checks isOrLiesIn on Linux and Windows paths with the platform passed in, so both sets of rules
 * run on whatever host there is; the last column is the expected answer.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { isOrLiesIn } from "./paths.ts";

for (const [platform, folder, path, inside] of [
  ["linux", "/a/b", "/a/b", true],
  ["linux", "/a/b", "/a/b/..cache", true],
  ["linux", "/a/b", "/a/bc", false],
  ["linux", "/a/b", "/a/b/../c", false],
  ["linux", "/a/b", "/A/b/c", false],
  ["linux", "/", "/a", true],
  ["win32", "C:\\Users\\M", "c:\\users\\m\\x", true],
  ["win32", "C:\\Users\\M", "D:\\Users\\M\\x", false],
] as const) {
  test(`${platform}: ${path} ${inside ? "lies" : "does not lie"} in ${folder}`, () => {
    assert.equal(isOrLiesIn(folder, path, platform), inside);
  });
}
