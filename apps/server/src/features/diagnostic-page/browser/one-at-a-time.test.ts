/*
 * Settles each run by hand to check that waiting callers share one follow-up, even when the run
 * before it fails.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { oneAtATime } from "./one-at-a-time.ts";

test("all who ask during a run share the one that follows, also after a failure", async () => {
  const runs: PromiseWithResolvers<void>[] = [];
  const refresh = oneAtATime(() => {
    const run = Promise.withResolvers<void>();
    runs.push(run);
    return run.promise;
  });
  const first = refresh();
  const later = [refresh(), refresh()];
  assert.equal(runs.length, 1);

  runs[0]?.reject(new Error("offline"));
  await assert.rejects(first, { message: "offline" });
  // The follow-up was chained to the first run before the assertion was, so it has started by now.
  runs[1]?.resolve();
  await Promise.all(later);
  assert.equal(runs.length, 2);
});
