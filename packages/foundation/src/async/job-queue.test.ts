/*
 * Checks that createJobQueue keeps jobs apart: the next job starts only when the one before has
 * ended, even after a rejection.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createJobQueue } from "./job-queue.ts";

test("jobs run one after another, and none hears what became of the one before", async () => {
  const queue = createJobQueue();
  const seen: unknown[] = [];
  // The default applies only to undefined, so a result leaked from the first job would be recorded
  // here.
  const job = async (result: unknown = "nothing") => {
    seen.push(result);
    await new Promise(setImmediate);
    seen.push("done");
    return "a result";
  };
  const first = queue.run(job);
  const failing = queue.run(() => Promise.reject(new Error("refused")));
  const jobs = [first, queue.run(job), queue.run(job)];
  await assert.rejects(failing, /refused/);
  assert.deepEqual(await Promise.all(jobs), ["a result", "a result", "a result"]);
  assert.deepEqual(seen, ["nothing", "done", "nothing", "done", "nothing", "done"]);
});
