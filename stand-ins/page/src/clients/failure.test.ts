/*
 * Checks how toFailure splits a rejected bridge call into message and code.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { toFailure } from "./failure.ts";

test("a desktop command's failure loses the runtime's words and keeps its code", () => {
  const rejected = "Error invoking remote method 'ombrelay:desktop': Error: [code:EACCES] No way.";
  // The second pass finds no marker in the text, so it must keep the code field.
  const { message, code } = toFailure(toFailure(new Error(rejected)));
  assert.deepEqual({ message, code }, { message: "No way.", code: "EACCES" });
});
