/*
 * Starts each plugin that the engine's plugin files export and compares the tools they offer with
 * APP_TOOLS. Sorting both sides makes the order irrelevant, but a missing or additional name
 * fails.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { APP_TOOLS } from "@ombrelay/types/mcp-tool-names";
import { enginePluginFiles } from "../engine/configuration/plugin-files.ts";
import type { EngineHooks, EnginePlugin } from "./engine-hooks.ts";

// Without it there is no place for the drafts of skills.
process.env["OMBRELAY_SCRATCH_ROOT"] = "/scratch";

test("the app's tools are listed, so that none is taken for a connector's", async () => {
  // The client is empty, so a plugin can't call the engine while it starts.
  const input = { directory: "/", worktree: "/", client: {} } as Parameters<EnginePlugin>[0];
  const offered: string[] = [];
  for (const file of enginePluginFiles()) {
    const plugins: Record<string, EnginePlugin> = await import(file);
    for (const plugin of Object.values(plugins)) {
      const hooks: EngineHooks = await plugin(input);
      offered.push(...Object.keys(hooks.tools ?? {}));
    }
  }
  assert.deepEqual(offered.sort(), [...APP_TOOLS].sort(), "APP_TOOLS lists other tools.");
});
