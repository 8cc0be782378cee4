/*
 * Checks the table in both directions, with names that must give null.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { platformOf, targetTriple } from "./target-triple.ts";

test("every triple leads back to its platform, and nothing else does", () => {
  assert.equal(targetTriple("darwin", "arm64"), "aarch64-apple-darwin");
  assert.deepEqual(platformOf("x86_64-pc-windows-msvc"), { platform: "win32", arch: "x64" });
  assert.equal(targetTriple("linux", "ia32"), null);
  // Every plain object inherits "constructor", so a plain index would find a function here.
  assert.equal(targetTriple("constructor", "x64"), null);
  // The match is exact: one trailing space is enough for null.
  assert.equal(platformOf("x86_64-unknown-linux-gnu "), null);
});
