// Does what the app's window does after a sign-in, so that the agent has a model.
import type { Ask } from "./caller.ts";

type Model = {
  id: string;
  type: string;
  context_length: number;
  input_modalities: string[];
  reasoning_levels: string[];
  tool_calling: boolean;
};

export async function joinOrganisation(ask: Ask, brivaneOrgId: string, workspaceId: string) {
  await ask("PATCH /app/config", { ombrelay: { brivaneOrgId } });
  const { models } = await ask<{ models: Model[] }>(`GET /workspace/${workspaceId}/brivane-models`);
  // The other ones are the same models at another price.
  const offered = models.filter(({ id, type }) => type === "chat" && !id.endsWith("-cache"));
  const brivane = {
    name: "Brivane",
    models: Object.fromEntries(offered.map((model) => [model.id, entryOf(model)])),
  };
  await ask("PATCH /runtime-config/providers", { provider: { brivane } });
}

const entryOf = (model: Model) => ({
  name: model.id,
  tool_call: model.tool_calling,
  reasoning: model.reasoning_levels.length > 0,
  attachment: model.input_modalities.includes("image"),
  limit: { context: model.context_length, output: 32_000 },
});
