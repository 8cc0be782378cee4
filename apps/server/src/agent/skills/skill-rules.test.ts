/*
 * Runs three validators through one table that holds, for each, accepted values, refused values
 * and the status of the refusal. Lengths are tried on both sides of a limit: a skill name passes
 * with 62 + 2 = 64 characters and fails with 65.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { sanitizeCommandName, validateCommandName } from "./command-names.ts";
import { validateDescription, validateSkillName } from "./skill-rules.ts";

test("names and descriptions pass at their limits and no further", () => {
  for (const { validate, good, bad, status } of [
    {
      validate: validateSkillName,
      good: ["a", `${"a".repeat(62)}-b`],
      bad: ["", "A", "a--b", "a".repeat(65)],
      status: 400,
    },
    {
      validate: validateDescription,
      good: ["x", "x".repeat(1024)],
      bad: ["", "x".repeat(1025)],
      status: 422,
    },
    {
      validate: validateCommandName,
      good: ["-A_1", "a".repeat(252)],
      bad: ["", "a b", "a/b", "a.md", "a".repeat(253)],
      status: 400,
    },
  ]) {
    for (const name of good) validate(name);
    for (const name of bad) assert.throws(() => validate(name), { status }, name);
  }
  // Outer spaces go as well as leading slashes.
  assert.equal(sanitizeCommandName("  //go "), "go");
});
