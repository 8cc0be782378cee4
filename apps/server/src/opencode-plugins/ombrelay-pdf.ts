// The engine plugin with the tool that prints an HTML file to PDF. The engine takes every export of
// this module for a plugin.
import type { EngineHooks, PluginInput } from "./engine-hooks.ts";
import { createPdfTool } from "./pdf/pdf-tool.ts";
import { createPresentContext } from "./present/feature.ts";

export async function ombrelayPdf(input: PluginInput) {
  return { tools: { pdf: createPdfTool(createPresentContext(input)) } } satisfies EngineHooks;
}
