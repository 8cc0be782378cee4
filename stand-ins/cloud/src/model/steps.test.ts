/*
 * Feeds sentences to `stepsIn` with a fixed list of offered tools and compares the resulting tools
 * and arguments, in order. Each case becomes a test of its own, named after its words and the
 * tools it expects.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { stepsIn } from "./steps.ts";

/**
 * There is no `list` here, so listing files has to fall back to `glob`.
 */
const OFFERED = ["read", "write", "edit", "glob", "grep", "bash", "webfetch", "todowrite"];

for (const [words, ...calls] of [
  [
    'Please write "first, then second" to a.txt, and then read a.txt.',
    ["write", { filePath: "a.txt", content: "first, then second\n" }],
    ["read", { filePath: "a.txt" }],
  ],
  [
    "create notes.md with tea and milk and list the files",
    ["write", { filePath: "notes.md", content: "tea and milk\n" }],
    ["glob", { pattern: "*" }],
  ],
  ["run if true; then ls .; fi", ["bash", { command: "if true; then ls .; fi" }]],
  ["list the files in the src folder", ["glob", { pattern: "*", path: "src" }]],
  ["search for a+b in notes.md", ["grep", { pattern: "a\\+b", path: "notes.md" }]],
  [
    "edit notes.md: replace tea with black coffee",
    ["edit", { filePath: "notes.md", oldString: "tea", newString: "black coffee" }],
  ],
  [
    'call todowrite with {"todos": ["now, then later"]}',
    ["todowrite", { todos: ["now, then later"] }],
  ],
] as const) {
  test(`"${words}" becomes ${calls.map(([tool]) => tool).join(" and ")}`, () => {
    // A part that gets no call stays a string in the comparison, so a failure shows the sentence
    // that the member would have read.
    const steps = stepsIn(words, OFFERED);
    assert.deepEqual(
      steps.map((step) => (typeof step === "string" ? step : [step.tool, step.args])),
      calls,
    );
  });
}
