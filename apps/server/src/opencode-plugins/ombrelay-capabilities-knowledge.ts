// Tells the agent what the app has and where it is, and when it keeps repeating a tool call.
import { composeOmbrelaySystemPrompt, isOmbrelayAgentRequest } from "../agent/prompts/compose.ts";
import { PROMPT_SECTIONS } from "../agent/prompts/section-texts.ts";
import type { EnginePlugin } from "./engine-hooks.ts";
import { createRepeatedCallHooks } from "./repeated-calls.ts";

export const capabilitiesKnowledge: EnginePlugin = async () => ({
  ...createRepeatedCallHooks(),
  "system.texts"(_call, { system }) {
    if (!isOmbrelayAgentRequest(system)) return;
    const sections = { capabilitiesKnowledge: PROMPT_SECTIONS["capabilities-knowledge"] };
    system.push(...composeOmbrelaySystemPrompt({ sections }).map(({ body }) => body));
  },
});
