/*
 * Checks that kindOf, given no MIME type, ignores the extension's letter case and finds no kind
 * for a bare "xlsx".
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { kindOf } from "./kinds.ts";

test("a document with macros, a template and a slide show are read as what they are", () => {
  const names = ["till.XLSM", "letter.dotx", "talk.ppsx", "old.xls", "xlsx"];
  assert.deepEqual(
    names.map((name) => kindOf(name)),
    ["xlsx", "docx", "pptx", undefined, undefined],
  );
});
