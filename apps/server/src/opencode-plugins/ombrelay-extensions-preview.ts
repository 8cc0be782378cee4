// Tells the agent how to reach the organisation's services, and gives it the tools for the app itself.
import { composeOmbrelaySystemPrompt, isOmbrelayAgentRequest } from "../agent/prompts/compose.ts";
import { PROMPT_SECTIONS } from "../agent/prompts/section-texts.ts";
import { OMBRELAY_TOOLS } from "./connect/app-tools.ts";
import { readSteering } from "./connect/steering.ts";
import type { EnginePlugin } from "./engine-hooks.ts";
import { createOfferedCheck } from "./offered-tools.ts";

export const extensionsPreview: EnginePlugin = async ({ directory, client }) => {
  // Made once for the plugin's life, so the configuration is fetched at the first agent request
  // and then reused.
  const isOffered = createOfferedCheck(client);
  return {
    tools: OMBRELAY_TOOLS,
    async "system.texts"({ providerID, modelID }, { system }) {
      if (!isOmbrelayAgentRequest(system)) return;
      // Neither read needs the other, so they run together. If one fails, the hook fails and adds
      // nothing.
      const [steering, hasBrowser] = await Promise.all([
        readSteering({ directory, provider: providerID, model: modelID }),
        isOffered("web_open"),
      ]);
      const browser = hasBrowser ? { browser: PROMPT_SECTIONS.browser } : {};
      const sections = { ...steering, ...browser };
      // Pushed into the array that was passed in: assigning a new one to `system` would change
      // only this local name.
      system.push(...composeOmbrelaySystemPrompt({ sections }).map(({ body }) => body));
    },
  };
};
