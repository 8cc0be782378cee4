/** Turns "make a skill NAME" into the orders that draft one and show it. */
import type { ChatRequest } from "./chat-request.ts";

const ASKED = /\b(?:make|create|draft) an? (?:new )?skill (?:called |named )?([\w-]+)/i;

/**
 * The words come back unchanged unless create_skill is offered and its description names a scratch
 * folder.
 */
export function withSkillOrders(words: string, tools: ChatRequest["tools"] = []): string {
  const tool = tools.find((one) => one?.function?.name === "create_skill");
  const scratch = /scratch folder: (.+)/.exec(tool?.function?.description ?? "")?.[1];
  if (!scratch) return words;
  return words.replace(ASKED, (_, name: string) => {
    const text = `---\nname: ${name}\ndescription: Use it when asked for ${name}.\n---\n\nAsk what is needed, then do it step by step.`;
    // The quotes matter: the draft itself contains ", then", and `stepsIn` would cut the order
    // there if the text stood bare.
    return `write "${text}" to "${scratch}/${name}/SKILL.md" then show the skill ${name}`;
  });
}
