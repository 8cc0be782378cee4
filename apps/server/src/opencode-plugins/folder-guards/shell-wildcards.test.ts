/*
 * Checks when a path with "**" may name a given file, including that many of them don't make the
 * search explode.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { wildcardsOf } from "./shell-wildcards.ts";

const mayNameFile = (path: string, file: string) => wildcardsOf(path)?.mayNameFile(file);

test('"**" stands for any number of visible folders, at once even with many of them', () => {
  const many = "/**".repeat(40);
  for (const [pattern, names] of [
    ["/**/file", true],
    ["/a/**/**/f*", true],
    ["/a/**/c/file", true],
    ["/a/**/d/file", false],
    ["/**", false],
    [`${many}/file`, true],
    [`${many}/other`, false],
  ] as const) {
    assert.equal(mayNameFile(pattern, "/a/b/c/file"), names, pattern);
  }
  // "**" stops before a name that begins with a dot.
  assert.equal(mayNameFile("/**/file", "/a/.b/file"), false);
  // With each way tried by itself, this would never end.
  assert.equal(mayNameFile(`${many}/other`, "/a/b/c/d/e/f/g/h/i/j/k/l/file"), false);
});
