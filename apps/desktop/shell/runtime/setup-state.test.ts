/*
 * Checks that the store passes on valid states alone, and that the gate answers from its first
 * finding until setup has run.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createRuntimeConfigGate, createSetupStateStore } from "./setup-state.ts";

test("only a valid state is stored and reaches the windows", () => {
  const sent: unknown[] = [];
  const store = createSetupStateStore({ broadcast: (state) => sent.push(state) });
  // The extra key shows that unknown fields are neither refused nor stripped.
  const valid = [
    { phase: "running", step: "config", steps: [], extra: 1 },
    { phase: "waiting", for: "organization" },
    { phase: "failed", step: "tools", message: "No network" },
  ];
  const invalid = [
    { phase: "running", step: "config", steps: ["other"] },
    { phase: "waiting", for: "other" },
    { phase: "failed", step: "tools", message: "" },
    { phase: "other" },
    null,
  ];
  for (const state of [...valid, ...invalid]) store.set(state);
  assert.deepEqual(sent, valid);
  // The same object, so the refused states that came after it changed nothing.
  assert.equal(store.get(), valid.at(-1));
});

test("setup is owed by the first boot's finding, until the page says that it ran", async () => {
  const gate = createRuntimeConfigGate();
  const askedEarly = gate.owed();
  gate.settle(true);
  // Ignored: had it replaced the first finding, the early question would answer true.
  gate.settle(false);
  assert.deepEqual([await askedEarly, await gate.owed({ afterMove: true })], [false, true]);

  const unsettled = createRuntimeConfigGate();
  // Never settled, so `owed` must answer without waiting for a finding.
  unsettled.markRan();
  assert.equal(await unsettled.owed({ afterMove: true }), false);
});
