/*
 * Tests both switches with a clock moved by hand and cloud answers that stay open until a test
 * settles them, so the order in which answers arrive is exact.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { holdSteadyClock } from "@ombrelay/foundation/testing/steady-clock";
import {
  createBrowserSwitches,
  SWITCHED_OFF_BY_MEMBER,
  SWITCHED_OFF_BY_ORGANISATION,
} from "./switches.ts";

function scene(t: TestContext) {
  const asks: PromiseWithResolvers<unknown>[] = [];
  const moveClock = holdSteadyClock(t);
  const switches = createBrowserSwitches({
    getDesktopConfig() {
      // `push` returns the new length, so one less is the place of the promise just added.
      const { promise } = asks[asks.push(Promise.withResolvers()) - 1]!;
      void switches.followRequest(promise);
      return promise;
    },
  });
  /** Lets answers arrive, checks, and lets the check's own ask begin. */
  async function check() {
    await nextTurn();
    const refusal = await switches.switchedOff();
    await nextTurn();
    return refusal;
  }
  return { switches, asks, moveClock, check };
}

test("a check never waits for the cloud, and asks again after 30 seconds or a failure", async (t) => {
  const { switches, asks, moveClock, check } = scene(t);
  assert.equal(await check(), null);
  assert.equal(switches.setMemberOn("true"), false);
  assert.equal(await check(), SWITCHED_OFF_BY_MEMBER);
  asks[0]!.resolve({ allowBrowser: false });
  moveClock(29_999);
  assert.deepEqual([await check(), asks.length], [SWITCHED_OFF_BY_ORGANISATION, 1]);
  // The age is now exactly 30,000 ms, so this check starts a second request.
  moveClock(1);
  await check();
  asks[1]!.reject(new Error("offline"));
  // The failure reset the time of asking, so a third request starts at once, while the refusal
  // already known still holds.
  assert.deepEqual([await check(), asks.length], [SWITCHED_OFF_BY_ORGANISATION, 3]);
});

test("the former organisation's late answer doesn't decide for the new one", async (t) => {
  const { switches, asks, check } = scene(t);
  switches.askOrganisation();
  switches.askOrganisation();
  await nextTurn();
  asks[1]!.resolve({ allowBrowser: false });
  await nextTurn();
  // Request 2 has been answered, so the answer to request 1 is dropped as older.
  asks[0]!.resolve({});
  assert.equal(await check(), SWITCHED_OFF_BY_ORGANISATION);
});
