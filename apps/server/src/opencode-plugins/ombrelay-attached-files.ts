// The engine plugin that gives the model one line for each attached file in place of its bytes, and
// the tools that unpack and run such files.
import { createMessageLines } from "./attached-files/message-lines.ts";
import { createRunTool } from "./attached-files/run-tool.ts";
import { createUnpackTool } from "./attached-files/unpack-tool.ts";
import type { EngineHooks, PluginInput } from "./engine-hooks.ts";
import { createPresentContext } from "./present/feature.ts";

export async function ombrelayAttachedFiles(input: PluginInput) {
  const context = createPresentContext(input);
  return {
    tools: { unpack: createUnpackTool(context), run_attached_file: createRunTool(context) },
    "message.items": createMessageLines(context),
  } satisfies EngineHooks;
}
