/*
 * Runs the watch on a hand-driven clock and timer, feeding it one state per tick.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { watchModelsPresence } from "./models-watch.ts";

// One state for each tick of 30 seconds, and the ticks at which a record is made.
for (const [states, expected] of [
  ["missing missing missing missing", [3]],
  ["missing models missing missing missing missing", []],
  ["out out out missing missing missing", [6]],
  ["unbound unbound unbound unbound", []],
  ["missing missing broken missing", [4]],
] as const) {
  // Models missing from tick 1 (30 s) reach the 60 s grace at tick 3 (90 s). Being signed out at
  // tick 3 clears the start, so counting resumes at tick 4 and ends at 6. A failed check keeps the
  // start, which delays the record to tick 4.
  test(`models watch: ${states}`, async () => {
    let [tick, state] = [0, ""];
    let check = async () => {};
    const recordedAt: number[] = [];
    watchModelsPresence({
      now: () => tick * 30_000,
      every(given) {
        check = given;
        return () => {};
      },
      hasModels: async () => (state === "broken" ? assert.fail() : state === "models"),
      signedIn: async () => state !== "out",
      hasOrganisation: async () => state !== "unbound",
      record: () => recordedAt.push(tick),
    });
    for (state of states.split(" ")) {
      tick++;
      await check();
    }
    assert.deepEqual(recordedAt, expected);
  });
}
