/*
 * Passes posted records through reading and recording in one go, and compares the spans that
 * result. Invalid input shows up as a missing span or an empty stack, not as an exception.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { readScreenRecords, recordScreens } from "./screen-records.ts";

function spansOf(...records: unknown[]) {
  const spans: unknown[] = [];
  recordScreens(
    { recordSpan: (name, span) => void spans.push([name, span]) },
    readScreenRecords({ records }),
  );
  // The round trip through JSON drops undefined `attributes`, which a strict comparison would
  // otherwise count as a difference.
  return JSON.parse(JSON.stringify(spans));
}

// The ready time rounds up to 600,000, and the unknown `title` is left out. A crash on an unlisted
// route is kept without the route, whereas an "opened" record would be dropped.
test("each kind of record makes its span", () => {
  assert.deepEqual(
    spansOf(
      { kind: "opened", route: "/settings", readyMs: 599_999.6, title: "mine" },
      { kind: "crash", type: "TypeError", frames: [], route: "/workspace/mine" },
      { kind: "models", outcome: "load_failed" },
    ),
    [
      ["screen.open", { attributes: { "http.route": "/settings" }, durationMs: 600_000 }],
      ["screen.crash", { failure: { type: "TypeError", stack: "" } }],
      ["brivane.models.sync", { failure: { type: "load_failed" } }],
    ],
  );
});

test("a record with an invalid field is dropped whole, and only 50 are looked at", () => {
  const opened = { kind: "opened", route: "/signin", readyMs: 1 };
  const invalid = [
    ...[600_001, -1, "1", Number.NaN].map((readyMs) => ({ ...opened, readyMs })),
    { ...opened, route: "/session/ses_1" },
    { kind: "error", type: "my words", frames: [] },
    { kind: "error", type: "Error", frames: "at a.js:1:1" },
    { kind: "models", outcome: "mine" },
    { kind: "constructor" },
    [opened],
    null,
  ];
  assert.deepEqual(spansOf(...invalid), []);
  assert.equal(spansOf(...Array(70).fill(opened)).length, 50);
  assert.deepEqual(readScreenRecords([opened]), []);
});

// A function name of 81 characters exceeds the limit of 80, and "eval (at x)" holds parentheses,
// so both lose the name but keep the place. The last frame is longer than 1000 characters and is
// dropped before any matching.
for (const [frame, kept] of [
  ["    at Chat.send (file:///Users/ada/My App/main.js:10:5)", "    at Chat.send (main.js:10:5)"],
  ["at C:\\Users\\ada\\main.js:1:2", "    at main.js:1:2"],
  ["at eval (at x) (http://host/a/main.js:1:2)", "    at main.js:1:2"],
  [`at ${"f".repeat(81)} (main.js:1:2)`, "    at main.js:1:2"],
  ["at run (file:///app/index.html?a=/ada#/session/ses_1:1:2)", "    at run (index.html:1:2)"],
  ["Error: my words", ""],
  [`at /${"a".repeat(1000)}/main.js:1:2`, ""],
]) {
  test(`the frame "${frame?.slice(0, 50)}" is kept as "${kept}"`, () => {
    const [[, { failure }]] = spansOf({ kind: "error", type: "Error", frames: [frame] });
    assert.equal(failure.stack, kept);
  });
}
