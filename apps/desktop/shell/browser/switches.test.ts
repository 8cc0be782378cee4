import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import {
  createBrowserSwitches,
  SWITCHED_OFF_BY_MEMBER,
  SWITCHED_OFF_BY_ORGANISATION,
} from "./switches.ts";

function scene() {
  const asks: PromiseWithResolvers<unknown>[] = [];
  const clock = { now: 0 };
  const switches = createBrowserSwitches({
    getDesktopConfig: () => asks[asks.push(Promise.withResolvers()) - 1]!.promise,
    now: () => clock.now,
  });
  /** Lets answers arrive, checks, and lets the check's own ask begin. */
  async function check() {
    await nextTurn();
    const refusal = await switches.switchedOff();
    await nextTurn();
    return refusal;
  }
  return { switches, asks, clock, check };
}

test("a check never waits for the cloud, and asks again after 30 seconds or a failure", async () => {
  const { switches, asks, clock, check } = scene();
  assert.equal(await check(), null);
  assert.equal(switches.setMemberOn("true"), false);
  assert.equal(await check(), SWITCHED_OFF_BY_MEMBER);
  asks[0]!.resolve({ allowBrowser: false });
  clock.now = 29_999;
  assert.deepEqual([await check(), asks.length], [SWITCHED_OFF_BY_ORGANISATION, 1]);
  clock.now = 30_000;
  await check();
  asks[1]!.reject(new Error("offline"));
  assert.deepEqual([await check(), asks.length], [SWITCHED_OFF_BY_ORGANISATION, 3]);
});

test("the former organisation's late answer doesn't decide for the new one", async () => {
  const { switches, asks, check } = scene();
  switches.askOrganisation();
  switches.askOrganisation();
  await nextTurn();
  asks[1]!.resolve({ allowBrowser: false });
  await nextTurn();
  asks[0]!.resolve({});
  assert.equal(await check(), SWITCHED_OFF_BY_ORGANISATION);
});
