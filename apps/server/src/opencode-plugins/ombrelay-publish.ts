// The engine plugin with the tools that publish and withdraw artifacts. It also keeps the switches of
// the organisation in force. The engine takes every export of this module for a plugin.
import type { EngineHooks, PluginInput } from "./engine-hooks.ts";
import { createPresentContext } from "./present/feature.ts";
import { createOrgControlsGuard } from "./publish/org-controls.ts";
import { createPublishTool } from "./publish/publish-tool.ts";
import { createWithdrawTool } from "./publish/withdraw-tool.ts";

export async function ombrelayPublish(input: PluginInput) {
  const context = createPresentContext(input);
  return {
    tools: { publish: createPublishTool(context), withdraw: createWithdrawTool(context) },
    "tool.execute.before": createOrgControlsGuard(context.env),
  } satisfies EngineHooks;
}
