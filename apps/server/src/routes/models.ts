// The organisation's models and the reasoning level. These settings are app-wide: the workspace in
// the path must exist, but has no effect.

import {
  chatModels,
  publishedReasoningLevels,
  resolveReasoningEffortToSend,
  takesReasoningEffort,
  unionOfPublishedReasoningLevels,
} from "../agent/models/facts.ts";
import { extractBrivaneOrganization, readBrivaneModelFacts } from "../agent/models/facts-cache.ts";
import { fetchBrivaneModels } from "../agent/models/fetch-models.ts";
import type { UpstreamFetch } from "../agent/models/model-api.ts";
import { readReasoningChoices, writeReasoningChoice } from "../agent/models/reasoning-choices.ts";
import {
  normalizeReasoningLevelText,
  REASONING_SPENDING_FLOOR,
} from "../agent/models/reasoning-levels.ts";
import { plainWrite, readStringField } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import { readStoredOrgModel } from "../core/state/app-rows.ts";
import { readOmbrelayAppConfig } from "../core/state/settings-documents.ts";
import type { WorkspaceOf } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { config: ServerConfig; workspaceOf: WorkspaceOf; brivaneFetch: UpstreamFetch };

export const createModelRoutes = ({ config, workspaceOf, brivaneFetch }: Needs): RouteHandlers => ({
  "GET /workspace/:id/brivane-models": async (context) => {
    // Awaited only for its error, so that an unknown workspace is refused before the cloud is
    // asked.
    await workspaceOf(context);
    const { signal } = context.request;
    return jsonResponse({ models: await fetchBrivaneModels({ config, brivaneFetch, signal }) });
  },

  "GET /workspace/:id/brivane-reasoning": async (context) => {
    await workspaceOf(context);
    // A missing or blank id becomes null. No model matches it, so `levels` is empty, but the
    // fallback and the choices are still answered; that is how a client can read the choices
    // alone.
    const modelId = context.url.searchParams.get("modelId")?.trim() || null;
    // Read once and used for the facts, the organisation and the choices, so that all parts of the
    // answer describe the same settings.
    const settings = await readOmbrelayAppConfig(config);
    const facts = await readBrivaneModelFacts(config, settings);
    const model = chatModels(facts).find(({ id }) => id === modelId);
    // A stored row that can't be read counts as none, since the levels and the choices can be
    // answered without it.
    const own = await readStoredOrgModel(config, extractBrivaneOrganization(settings)).catch(
      () => undefined,
    );
    // The stored effort belongs to the stored chat model, so it has no say in the fallback of
    // another model.
    const stored = own?.chat === modelId ? own.effort : null;
    return jsonResponse({
      modelId,
      levels: model && takesReasoningEffort(model) ? publishedReasoningLevels(model) : [],
      // What the model proxy sends for a chat without a choice.
      fallback:
        resolveReasoningEffortToSend({ facts, model: modelId, stored }) ?? REASONING_SPENDING_FLOOR,
      ...readReasoningChoices(settings),
    });
  },

  "POST /workspace/:id/brivane-reasoning": plainWrite(async (context) => {
    await workspaceOf(context);
    const body = await context.readBody();
    // Only an explicit null clears a choice. A missing `level` is undefined and goes through
    // `allowedLevel` like other values.
    const level = body["level"] === null ? null : await allowedLevel(config, body["level"]);
    const chat = readStringField(body, "sessionId");
    const choices = await writeReasoningChoice(config, level, chat);
    // Without a session the choice is the app's default, and `session` is null.
    return { default: choices.default, session: choices.bySession[chat] ?? null };
  }),
});

/** A level of any chat model is taken for every chat, since a chat may change its model. */
async function allowedLevel(config: ServerConfig, asked: unknown): Promise<string> {
  // With one model publishing low, high and max and another high and none, all four are taken. The
  // facts are the cached ones, so no request goes to the cloud here.
  const allowed = unionOfPublishedReasoningLevels(chatModels(await readBrivaneModelFacts(config)));
  const level = normalizeReasoningLevelText(asked);
  // The text is normalised before it is compared: " NONE" passes as "none", while "banana" ends in
  // the 400 below.
  if (level && allowed.includes(level)) return level;
  const message =
    allowed.length > 0
      ? `level must be null or one of: ${allowed.join(", ")}`
      : "level must be null; no cached chat model publishes a reasoning level";
  throw new ApiError(400, "invalid_level", message);
}
