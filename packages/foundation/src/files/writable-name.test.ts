/*
 * Checks which part of a full path `unwritableIn` reports.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { unwritableIn } from "./writable-name.ts";

test("of a path, the name is found that Windows would lose or hide", () => {
  for (const name of ["Meeting 10:30.md", "why?.md", "aux.md", "notes.", "plan "]) {
    assert.equal(unwritableIn(`C:\\work\\${name}\\a.txt`), name);
  }
  // The drive's colon is in the skipped first part, and `auxiliary` only starts like a device
  // name.
  for (const path of ["C:\\", "C:\\work\\.env", "\\\\server\\share\\auxiliary.md"]) {
    assert.equal(unwritableIn(path), undefined);
  }
});
