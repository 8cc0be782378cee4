// Tells the agent how to reach the organisation's services, and gives it the tools for the app itself.
import { composeOmbrelaySystemPrompt, isOmbrelayAgentRequest } from "../agent/prompts/compose.ts";
import { PROMPT_SECTIONS } from "../agent/prompts/section-texts.ts";
import { OMBRELAY_TOOLS } from "./connect/app-tools.ts";
import { readSteering } from "./connect/steering.ts";
import type { EnginePlugin } from "./engine-hooks.ts";

export const extensionsPreview: EnginePlugin = async ({ directory }) => ({
  tools: OMBRELAY_TOOLS,
  async "system.texts"({ providerID, modelID }, { system }) {
    if (!isOmbrelayAgentRequest(system)) return;
    const steering = await readSteering({ directory, provider: providerID, model: modelID });
    const sections = { ...steering, browser: PROMPT_SECTIONS.browser };
    system.push(...composeOmbrelaySystemPrompt({ sections }).map(({ body }) => body));
  },
});
