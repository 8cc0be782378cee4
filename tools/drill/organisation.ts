// Does what the app's window does after a sign-in, so that the agent has a model.
import { chatModelsOf, type Model, providerOf } from "../../stand-ins/page/src/account/models.ts";
import type { Ask } from "./caller.ts";

export async function joinOrganisation(ask: Ask, brivaneOrgId: string, workspaceId: string) {
  await ask("PATCH /app/config", { ombrelay: { brivaneOrgId } });
  const { models } = await ask<{ models: Model[] }>(`GET /workspace/${workspaceId}/brivane-models`);
  const brivane = providerOf(chatModelsOf(models));
  await ask("PATCH /runtime-config/providers", { provider: { brivane } });
}
