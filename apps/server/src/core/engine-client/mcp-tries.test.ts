/*
 * Replaces the clock with a variable, so that minutes of waiting pass at once, and checks how long
 * to wait for a server and when it may be tried again.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createMcpTries } from "./mcp-tries.ts";

test("each project waits for a server that several start at once, and none for one that was silent", (t) => {
  let now = 0;
  t.mock.method(performance, "now", () => now);
  const tries = createMcpTries();
  // No try is ended, so the silence counts from 0: 4000 ms is still below the limit of 5000, and
  // 5000 is not.
  for (const [at, patienceMs] of [
    [0, 5000],
    [4000, 5000],
    [5000, 0],
  ] as const) {
    now = at;
    assert.equal(tries.begin("notes").patienceMs, patienceMs, `after ${at} ms`);
  }
});

test("a server that takes long to start is left to it, and one that failed is tried again soon", (t) => {
  let now = 0;
  t.mock.method(performance, "now", () => now);
  const tries = createMcpTries();
  const { end } = tries.begin("notes");
  now = 15_000;
  assert.equal(tries.isDue("notes"), false);
  // A failure after 15 seconds moves the due time from 60 seconds to 10, which has already passed.
  end({ name: "notes", status: "failed" });
  assert.equal(tries.isDue("notes"), true);
  tries.begin("notes");
  now += 60_000;
  assert.equal(tries.isDue("notes"), true);
});

test("a program that stays silent is tried again at once, then ever later, after ten minutes at most", (t) => {
  let now = 0;
  t.mock.method(performance, "now", () => now);
  const tries = createMcpTries();
  // The pause runs from the try's end and equals the silence before the try began: begun at 3,
  // ended at 4, due at 7. From minute 15 on, the limit of ten applies.
  for (const [minute, dueMinute] of [
    [0, 1],
    [1, 3],
    [3, 7],
    [7, 15],
    [15, 26],
    [60, 71],
  ] as const) {
    now = minute * 60_000;
    const { end } = tries.begin("notes", { isProgram: true });
    now += 60_000;
    end({ name: "notes", status: "failed" });
    now = dueMinute * 60_000 - 1;
    assert.equal(tries.isDue("notes"), false, `begun after ${minute} minutes`);
    now += 1;
    assert.equal(tries.isDue("notes"), true, `begun after ${minute} minutes`);
  }
});
