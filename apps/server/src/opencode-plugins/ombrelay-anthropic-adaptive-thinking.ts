// Anthropic's models decide at each step whether to think first. How hard they think is the member's
// reasoning level, which the model proxy sends; when they do is up to what they are told.
import { isOmbrelayAgentRequest } from "../agent/prompts/compose.ts";
import type { EnginePlugin } from "./engine-hooks.ts";

const WHEN_TO_THINK =
  "## When to think\n\nAct or answer at once where it is plain what to do. Take time to think where steps build on one another or a mistake would be hard to undo.";

export const adaptiveThinking: EnginePlugin = async () => ({
  "system.texts"({ providerID, modelID }, { system }) {
    const isAnthropic = /anthropic|claude/i.test(`${providerID}/${modelID}`);
    if (isAnthropic && isOmbrelayAgentRequest(system)) system.push(WHEN_TO_THINK);
  },
});
