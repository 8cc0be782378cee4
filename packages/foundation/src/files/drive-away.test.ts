/*
 * Wraps system errors as causes and checks which of them `memberCanMend` explains as a file that
 * is out of reach.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { memberCanMend } from "./explain-failure.ts";

test("a file on a share that is away is named, and a broken connection is not taken for one", () => {
  const path = "/mnt/team/plan.md";
  // EHOSTUNREACH matches by its code, but comes with an address and no path, so it counts as a
  // connection's failure.
  for (const { code, about, isAway } of [
    { code: "EHOSTDOWN", about: { path }, isAway: true },
    { code: "Unknown system error -116", about: { path }, isAway: true },
    { code: "EHOSTUNREACH", about: { address: "10.0.0.1" }, isAway: false },
    { code: "ENOENT", about: { path }, isAway: false },
  ]) {
    const cause = Object.assign(new Error(code), { code, ...about });
    const message = memberCanMend(new Error("Not saved", { cause }))?.message ?? "";
    assert.equal(message.startsWith(`${path} can't be reached now.`), isAway, code);
  }
});
