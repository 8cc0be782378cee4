/*
 * Checks how a stop divides the work of one session: work queued before it is dropped, work
 * started after it runs once the stopped run has ended. Stub messages and a bare session suffice,
 * since only the order of the runs matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createEvents } from "../events.ts";
import type { MessageStore } from "../store/messages.ts";
import type { Session } from "../store/types.ts";
import { createRuns } from "./runs.ts";

test("a stop ends what was asked before it, and nothing that is asked after it", async () => {
  const messages = { markRunning() {}, markIdle() {} } as unknown as MessageStore;
  const runs = createRuns({ events: createEvents(), messages });
  const session = { id: "a", directory: "/" } as Session;
  const done: string[] = [];
  // Keeps the first run open until the other calls are made.
  const tidiedUp = Promise.withResolvers<void>();

  runs.start(session, () => tidiedUp.promise);
  runs.start(session, async () => void done.push("asked before"));
  const stopped = runs.abort("a");
  const after = runs.start(session, async () => void done.push("asked after"));
  tidiedUp.resolve();
  assert.equal(await stopped, true);
  await after;
  assert.deepEqual(done, ["asked after"]);
  assert.equal(await runs.abort("a"), false);
});
