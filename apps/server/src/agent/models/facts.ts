// What the app knows of the organisation's models, all of it from the model API's own list.

import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { textsIn } from "@ombrelay/foundation/values/texts";
import {
  derivedDefaultLevel,
  normalizeReasoningLevelText,
  orderReasoningLevels,
  REASONING_SPENDING_FLOOR,
} from "./reasoning-levels.ts";

export type ModelFacts = {
  id: string;
  type: string | null;
  endpoint: string | null;
  capabilities: string[];
  supportedParameters: string[];
  reasoningLevels: string[];
  /** The API reports its most expensive level as the default, so this one is never sent. */
  defaultReasoningLevel: string | null;
  /** What the model could read; the API enforces `contextLength`. */
  contextWindow: number | null;
  contextLength: number | null;
  inputModalities: string[];
  outputModalities: string[];
  toolCalling: boolean;
};

/** By model id, in the order of the list. An empty map means that nothing is known. */
export type FactsById = ReadonlyMap<string, ModelFacts>;

/** Parses a response of the form {data: […]}. Malformed entries are skipped. */
export function parseModelFacts(payload: unknown): FactsById {
  const facts = new Map<string, ModelFacts>();
  const data = isRecord(payload) ? payload["data"] : undefined;
  for (const entry of Array.isArray(data) ? data : []) {
    const id = isRecord(entry) && trimmedText(entry["id"]);
    if (id) facts.set(id, factsOf(id, entry));
  }
  return facts;
}

const factsOf = (id: string, entry: Record<string, unknown>): ModelFacts => ({
  id,
  type: textOrNull(entry["type"]),
  endpoint: textOrNull(entry["endpoint"]),
  capabilities: distinctTexts(entry["capabilities"]),
  supportedParameters: distinctTexts(entry["supported_parameters"]),
  reasoningLevels: distinctTexts(entry["reasoning_levels"]),
  defaultReasoningLevel: trimmedText(entry["default_reasoning_level"]),
  contextWindow: sizeOrNull(entry["context_window"]),
  contextLength: sizeOrNull(entry["context_length"]),
  inputModalities: distinctTexts(entry["input_modalities"]),
  outputModalities: distinctTexts(entry["output_modalities"]),
  toolCalling: entry["tool_calling"] === true,
});

const textOrNull = (value: unknown) => (typeof value === "string" ? value : null);
const trimmedText = (value: unknown) => textOrNull(value)?.trim() || null;
const sizeOrNull = (value: unknown) =>
  typeof value === "number" && Number.isFinite(value) && value > 0 ? value : null;
const distinctTexts = (value: unknown) => [...new Set(textsIn(value).map((text) => text.trim()))];

/**
 * Marks a differently priced variant of a model. It is sent to the API but never offered to the
 * member.
 */
const PRICING_SUFFIX = "-cache";

export const isPricingVariant = (id: string) => id.trim().toLowerCase().endsWith(PRICING_SUFFIX);

/** The id that a call of the model is sent with. */
export function sentModelId(facts: FactsById, model: unknown): unknown {
  if (typeof model !== "string" || isPricingVariant(model)) return model;
  return facts.has(model + PRICING_SUFFIX) ? model + PRICING_SUFFIX : model;
}

export const isChatModel = ({ id, type, endpoint }: ModelFacts) =>
  type === "chat" && endpoint === "/v1/chat/completions" && !isPricingVariant(id);

export const chatModels = (facts: FactsById) => [...facts.values()].filter(isChatModel);

export const takesReasoningEffort = ({ supportedParameters }: ModelFacts) =>
  supportedParameters.includes("reasoning_effort");

/** The tokens that prompt and reply may have together. */
export const enforcedContextWindow = ({ contextLength }: ModelFacts) => contextLength;

export const publishedReasoningLevels = ({ reasoningLevels }: ModelFacts) =>
  orderReasoningLevels(reasoningLevels);

/** Every level that one of these models takes. */
export const unionOfPublishedReasoningLevels = (models: readonly ModelFacts[]) =>
  orderReasoningLevels(
    models.filter(takesReasoningEffort).flatMap(({ reasoningLevels }) => reasoningLevels),
  );

type Call = {
  facts: FactsById;
  model: unknown;
  /** The level chosen for the call's chat, if any. */
  stored?: string | null;
};

/** The level to add to a call that names none; undefined where the model API would reject one. */
export function resolveReasoningEffortToSend({ facts, model, stored }: Call): string | undefined {
  if (facts.size === 0) return REASONING_SPENDING_FLOOR;
  const known = facts.get(trimmedText(model) ?? "");
  if (!known || !takesReasoningEffort(known)) return undefined;
  const levels = publishedReasoningLevels(known);
  const chosen = normalizeReasoningLevelText(stored);
  if (chosen && levels.includes(chosen)) return chosen;
  return derivedDefaultLevel(levels) ?? REASONING_SPENDING_FLOOR;
}

type OfferedModel = { providerID: string; modelID: string };

/** The chosen model, or its substitute when it is no longer in the catalogue. */
export function resolveOfferedModel(
  facts: FactsById,
  stored: OfferedModel,
  catalogProviderId: string,
): OfferedModel {
  if (stored.providerID !== catalogProviderId) return stored;
  const offered = chatModels(facts);
  if (offered.some(({ id }) => id === stored.modelID)) return stored;
  const window = (model: ModelFacts) => enforcedContextWindow(model) ?? 0;
  const [widest] = offered.toSorted((one, other) => window(other) - window(one));
  return widest ? { providerID: catalogProviderId, modelID: widest.id } : stored;
}
