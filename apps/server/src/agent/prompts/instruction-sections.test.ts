/*
 * Checks that combining, expanding and deleting treat sections by id, using three that share the
 * id "a" and compete for it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  combineInstructionSections,
  deleteInstructionSection,
  expandInstructionSection,
} from "./instruction-sections.ts";

const empty = { id: "a", body: "" };
const first = { id: "a", body: "first" };
const second = { id: "a", body: "second" };
const other = { id: "b", body: "" };

test("the first section of an id that says something wins, in its place", () => {
  const last = { id: "c", body: "last" };
  // The empty section does not claim its id, so "first" gets it and "second" comes too late.
  assert.deepEqual(combineInstructionSections(empty, null, [first, last], undefined, second), [
    first,
    last,
  ]);
});

test("a section that says nothing any more goes, and the others stay as they are", () => {
  assert.deepEqual(
    expandInstructionSection([first, other], "a", () => " "),
    [other],
  );
  // The "$&" must survive as plain text, and the empty "b" stays because only the named section is
  // checked.
  assert.deepEqual(
    expandInstructionSection([other, first], "a", (body) => ` ${body} $& `),
    [other, { id: "a", body: "first $&" }],
  );
  assert.deepEqual(deleteInstructionSection([first, other, second], "a"), [other]);
});
