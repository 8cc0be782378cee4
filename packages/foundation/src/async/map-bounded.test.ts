/*
 * Checks how inPool stops: two workers take "fails" and "slow", so "waiting" must never start.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { inPool } from "./map-bounded.ts";

test("a failure starts no further item, and is thrown only when the running ones have ended", async () => {
  const events: string[] = [];
  const mapping = inPool(["fails", "slow", "waiting"], 2, async (item) => {
    if (item === "fails") throw new Error("no space");
    // Keeps "slow" running past the failure, so an early rejection would find no event.
    await nextTurn();
    events.push(`${item} ended`);
  });
  await assert.rejects(mapping, /no space/);
  assert.deepEqual(events, ["slow ended"]);
});
