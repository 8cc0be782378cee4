// The engine plugin with the tools that publish, withdraw and read artifacts. It also keeps the switches
// of the organisation in force. The engine takes every export of this module for a plugin.
import type { EngineHooks, PluginInput } from "./engine-hooks.ts";
import { createPresentContext } from "./present/feature.ts";
import { createOrgControlsGuard } from "./publish/org-controls.ts";
import { createPublishTool } from "./publish/publish-tool.ts";
import { createFetchRedirect, createReadTool } from "./publish/read-tool.ts";
import { createWithdrawTool } from "./publish/withdraw-tool.ts";

export async function ombrelayPublish(input: PluginInput) {
  const context = createPresentContext(input);
  const holdToOrgControls = createOrgControlsGuard(context.env);
  const redirectFetch = createFetchRedirect(context);
  return {
    tools: {
      publish: createPublishTool(context),
      withdraw: createWithdrawTool(context),
      read_artifact: createReadTool(context),
    },
    async "tool.execute.before"(call, output) {
      await holdToOrgControls(call, output);
      await redirectFetch(call, output);
    },
  } satisfies EngineHooks;
}
