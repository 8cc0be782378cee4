/*
 * Checks the admission rules on a fake clock with an empty environment, so the default cooldown of
 * 3000 ms applies. `setUp` builds a new instance for each test, so no attempt or held slot carries
 * over from one to the next. Calling the function that `reserve` returns ends that run.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createDiagnosticsAdmission } from "./admission.ts";

function setUp() {
  const clock = { ms: 0 };
  const admission = createDiagnosticsAdmission({ now: () => clock.ms, env: {} });
  return { clock, reserve: (caller: string) => admission.reserveAgentDiagnosticsRun(caller, "ws") };
}

test("an attempt within the cooldown is refused and doesn't lengthen it", () => {
  const { clock, reserve } = setUp();
  const release = reserve("a");
  release();
  clock.ms = 2999;
  assert.throws(() => reserve("a"), { status: 429, code: "agent_diagnostics_rate_limited" });
  clock.ms = 3000;
  reserve("a");
  release(); // must not free the second run's slot
  // The second run was admitted at 3000, so its cooldown is over at 6000 and only its held slot
  // can refuse.
  clock.ms = 6000;
  assert.throws(() => reserve("a"), { code: "agent_diagnostics_in_progress" });
});

test("a seventeenth run is refused and starts its cooldown", () => {
  const { reserve } = setUp();
  const [release] = Array.from({ length: 16 }, (_, index) => reserve(`${index}`));
  assert.throws(() => reserve("late"), { code: "agent_diagnostics_busy" });
  release?.();
  assert.throws(() => reserve("late"), { code: "agent_diagnostics_rate_limited" });
  reserve("other");
});

test("only the last thousand callers are remembered", () => {
  const { reserve } = setUp();
  // Callers 0 to 1000 make 1001 keys, so recording the last one drops caller 0. Each run is
  // released at once, or the limit of 16 would stop the loop.
  for (let caller = 0; caller <= 1000; caller += 1) reserve(`${caller}`)();
  assert.throws(() => reserve("1"), { code: "agent_diagnostics_rate_limited" });
  reserve("0");
});
