/*
 * Checks what a relaunch passes on: the program's path, the reset switch and links go, and other
 * arguments stay unchanged.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { hasResetSwitch, relaunchOptions } from "./relaunch-options.ts";

test("a relaunch neither resets again nor opens the same link again", () => {
  const started = [
    "/app",
    " --RESET ",
    "brivane-work://x",
    " https://a.example",
    "--other",
    "~/a b",
  ];
  assert.ok(hasResetSwitch(started));
  assert.deepEqual(relaunchOptions(started), { args: ["--other", "~/a b"] });
  // The switch counts only as a whole argument.
  assert.ok(!hasResetSwitch(["/app", "--reset=1"]));
});
