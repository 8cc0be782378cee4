// Makes the final changes to the tools' definitions, which every request of every chat carries.
import type { EnginePlugin } from "./engine-hooks.ts";

/** What the model reads in place of the engine's own, longer text. */
const DESCRIPTIONS: Readonly<Record<string, string>> = {
  question:
    "Ask the member one or more questions and wait for the answers. Use this rather than end your reply with a question. Ask all you need to know at once, in the language you reply in. Offer options where the answers can be foreseen, first the one you would choose. They can always write an answer of their own, so don't add an option for that.",
};

export const toolDefinitions: EnginePlugin = async () => ({
  "tool.describe"({ tool }, definition) {
    delete definition.parameters["$schema"];
    if (Object.hasOwn(DESCRIPTIONS, tool)) definition.description = DESCRIPTIONS[tool]!;
  },
});
