/*
 * Runs a small command table through the channel to check two things: what a handler receives, and
 * which message the page gets when one fails. `echo` returns its arguments, and `fail` rejects
 * with whatever it is given, so each row below travels the same path as a real failure.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createCommandChannel } from "./command-channel.ts";

const { "ombrelay:desktop": invoke } = createCommandChannel<string>({
  echo: (...args) => args,
  fail: (_event, failure) => Promise.reject(failure),
});

test("a command gets its sender and arguments; a name outside the table is refused", async () => {
  assert.deepEqual(await invoke("sender", "echo", 1, null), ["sender", 1, null]);
  for (const name of ["", "constructor", "__proto__"]) {
    const message = `Electron desktop bridge method is not implemented yet: ${name}`;
    await assert.rejects(async () => invoke("sender", name), { message });
  }
});

/**
 * Built from the right, so the first link ends up outermost and the last one has no cause.
 */
const chainOf = (...links: object[]) =>
  links.reduceRight(
    (cause, link) => Object.assign(new Error(), link, { cause }),
    undefined as unknown,
  );
const cycle = new Error("again");
cycle.cause = cycle;
/**
 * Throws on any property read, so even looking at its `message` fails.
 */
const hostile = new Proxy({}, { get: () => assert.fail("unreadable") });

// The rows show the limits of the message: a numeric code is passed over for a text one further
// down, a text equal to its neighbour but for blanks appears once, eight of ten causes are kept,
// and 2500 characters are cut to 1997 plus three dots, 2000 in all.
for (const [what, failure, message] of [
  ["plain text", "no luck", "no luck"],
  ["nothing", undefined, "Unknown desktop command error"],
  ["a cycle", cycle, "again"],
  ["a blank message", new TypeError(" "), "TypeError"],
  ["an unreadable cause", new Error("outer", { cause: hostile }), "outer: Unknown error"],
  ["named errors", new TypeError("a", { cause: new RangeError("b") }), "TypeError: a: b"],
  [
    "a code deep in the chain",
    chainOf({ message: "a", code: 5 }, { message: "a " }, { message: "b", code: "ENOENT" }),
    "[code:ENOENT] a: b",
  ],
  [
    "a full disk",
    chainOf({ message: "Not saved" }, { message: "write", code: "ENOSPC" }),
    "[code:ENOSPC] The disk is full. Free some space, then try again. (Not saved: write)",
  ],
  [
    "ten causes",
    chainOf(...[..."0123456789"].map((digit) => ({ message: digit }))),
    "0: 1: 2: 3: 4: 5: 6: 7",
  ],
  ["a long message", new Error("x".repeat(2500)), `${"x".repeat(1997)}...`],
] as const) {
  test(`the page's message for a failure with ${what}`, async () => {
    await assert.rejects(async () => invoke("sender", "fail", failure), { message });
  });
}
