// The organisation's models as the model API lists them, and as the engine is given them.

export type Model = {
  id: string;
  type: string;
  context_length: number;
  input_modalities: string[];
  reasoning_levels: string[];
  tool_calling: boolean;
};

/** A "-cache" model is the same model at another price, which the server picks by itself. */
export const chatModelsOf = (listed: Model[]) =>
  listed.filter(({ id, type }) => type === "chat" && !id.endsWith("-cache"));

export const providerOf = (models: Model[]) => ({
  name: "Brivane",
  models: Object.fromEntries(models.map((model) => [model.id, entryOf(model)])),
});

const entryOf = (model: Model) => ({
  name: model.id,
  tool_call: model.tool_calling,
  reasoning: model.reasoning_levels.length > 0,
  attachment: model.input_modalities.includes("image"),
  limit: { context: model.context_length, output: 32_000 },
});
