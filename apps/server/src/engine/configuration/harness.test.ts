/*
 * Checks how the harness is told apart by its program name, how its configuration is derived from
 * the other engine's document, and how its two environment settings are read. The derivation tests
 * render a document with `build` and hand it to `harnessRuntimeConfig`, so a change in the
 * renderer shows up here too.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  contextBudgetFromEnv,
  type HarnessFacts,
  harnessRuntimeConfig,
  isHarnessBinary,
  runFromEnv,
} from "./harness.ts";
import { buildOmbrelayRuntimeConfigObjectFromSnapshot as build } from "./render.ts";

// Only the last path segment counts: "/opt/plenvo-harness/opencode" leaves "opencode". After the
// name, only a suffix that starts with a hyphen or ".exe" may follow, which rules out
// "plenvo-harness2".
for (const [program, isHarness] of [
  ["plenvo-harness", true],
  ["PLENVO-HARNESS.EXE", true],
  ["/opt/app/plenvo-harness-x86_64-unknown-linux-gnu ", true],
  ["C:\\app\\plenvo-harness-x86_64-pc-windows-msvc.exe", true],
  ["/opt/plenvo-harness/opencode", false],
  ["plenvo-harness2", false],
  [undefined, false],
] as const) {
  test(`${program} ${isHarness ? "is" : "isn't"} the harness`, () => {
    assert.equal(isHarnessBinary(program), isHarness);
  });
}

test("the harness gets the same decisions, and its own facts beside them", () => {
  // `context` must not reach the harness, and a model without limits must still be listed, with an
  // empty object.
  const models = { big: { limit: { budget: 9, output: 3, context: 1 } }, plain: {} };
  const document = build({ provider: { brivane: { models } }, instructions: ["/team.md"] });
  const facts: HarnessFacts = { orgControls: {}, configRoot: "/engine", run: false };
  const { harness, ...shared } = harnessRuntimeConfig(document, facts);

  // These four fields are the ones the harness isn't given. Any other field that the renderer
  // gains fails the comparison until `harnessRuntimeConfig` copies it or it is named here.
  const { agent, plugin, experimental, disabled_providers, ...wanted } = document;
  assert.deepEqual(shared, wanted);
  const { ombrelay, general } = harness.agents;
  assert.deepEqual(harness, {
    version: 1,
    agents: { ombrelay, general },
    models: { "brivane/big": { budget: 9, output: 3 }, "brivane/plain": {} },
    skills: ["/engine/skills"],
    instructions: ["/engine/AGENTS.md", "/team.md"],
    organisation: null,
    denies: [],
  });
  assert.deepEqual(general, { description: "Multi-step work.", mode: "subagent" });
});

test("what the administrator switched off reaches the harness by name", () => {
  const orgControls = { allowShellCommands: false };
  const facts = { orgControls, configRoot: "/engine", run: true };
  const { harness } = harnessRuntimeConfig(build({}, { orgControls }), facts);
  assert.deepEqual(harness.denies, ["bash", "run_attached_file", "run_outside_sandbox"]);
  assert.match(harness.organisation ?? "", /Shell commands/);
});

test("a developer's settings for the harness count only when they make sense", () => {
  const budgets = [" 200000 ", "0", "-5", "1.5", "abc", "", undefined].map((text) =>
    contextBudgetFromEnv({ OMBRELAY_HARNESS_CONTEXT_BUDGET: text }),
  );
  assert.deepEqual(budgets.filter(Boolean), [200_000]);
  const runs = ["1", " 1", "true", undefined].map((OMBRELAY_HARNESS_RUN) =>
    runFromEnv({ OMBRELAY_HARNESS_RUN }),
  );
  // Only the exact text "1" switches it on, so even a leading blank leaves it off.
  assert.deepEqual(runs, [true, false, false, false]);
});
