/*
 * Counts event loop turns with an immediate that reschedules itself, so that callers of ownTurn
 * sharing a turn would read equal numbers.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ownTurn } from "./own-turn.ts";

test("no two callers run in one turn of the event loop", async () => {
  let turn = 0;
  let counting = setImmediate(function count() {
    turn += 1;
    counting = setImmediate(count);
  });
  const turns = await Promise.all([1, 2, 3].map(() => ownTurn().then(() => turn)));
  clearImmediate(counting);
  assert.equal(new Set(turns).size, 3);
});
