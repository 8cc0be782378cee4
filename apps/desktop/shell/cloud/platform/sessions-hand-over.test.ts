/*
 * Drives the hand-over with a clock moved by hand, so that retries spread over minutes run at
 * once. Each call is logged as its token and the seconds since the start, which shows order and
 * delays together.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as settled } from "node:timers/promises";
import { manualClock } from "../../sign-in/testing/fixtures.ts";
import type { SessionsCallResult } from "./console-calls.ts";
import { createSessionsHandOver } from "./sessions-hand-over.ts";

function handOverAnswering(result: Omit<SessionsCallResult, "ok">) {
  const clock = manualClock();
  const started = clock.now();
  const calls: string[] = [];
  const handOver = createSessionsHandOver({
    setTimer: clock.setTimer,
    async refreshSessions(token) {
      calls.push(`${token} at ${(clock.now() - started) / 1000}`);
      return { ok: token === "good", ...result };
    },
  });
  async function callsInTheEnd() {
    // Pending promises must settle before each look at the timers, since a failed call sets its
    // retry only afterwards.
    for (await settled(); clock.delays().length > 0; await settled()) clock.fireNext();
    return calls;
  }
  return { ...handOver, callsInTheEnd };
}

/**
 * The delays of 5, 30 and 120 seconds add up: 0, 5, 35, 155.
 */
const RETRIED = ["a at 0", "a at 5", "a at 35", "a at 155"];

for (const [result, calls] of [
  [{ status: 503 }, RETRIED],
  [{ status: 429 }, RETRIED],
  [{ code: "vantor_unavailable" }, RETRIED],
  [{ status: 401, code: "vantor_unavailable" }, ["a at 0"]],
  [{ code: "console_unconfigured" }, ["a at 0"]],
] as const) {
  test(`the failure ${JSON.stringify(result)} is sent ${calls.length} times`, async () => {
    const { handOver, callsInTheEnd } = handOverAnswering(result);
    await handOver("a");
    assert.deepEqual(await callsInTheEnd(), calls);
  });
}

test("an older token is never sent after a newer one, nor any after a stop", async () => {
  const { handOver, stop, callsInTheEnd } = handOverAnswering({ status: 503 });
  await handOver("a");
  // "c" raises the generation before the queued "b" runs, so "b" is dropped, as is the pending
  // retry of "a".
  await Promise.all([handOver("b"), handOver("c")]);
  stop();
  assert.deepEqual(await callsInTheEnd(), ["a at 0", "c at 0"]);
  await handOver("good");
  assert.equal((await callsInTheEnd()).length, 3);
});
