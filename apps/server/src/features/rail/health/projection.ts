// Whether the member's chosen model is offered the rail's tools.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import type { EngineClient } from "../../../core/engine-client/client.ts";
import { opencodeRequestFailure } from "./engine-failures.ts";
import { readEngine } from "./engine-reads.ts";
import { type CloudMcpFailure, failure } from "./failure.ts";
import { TOOL_FAILURES } from "./failure-rows.ts";
import { OMBRELAY_CLOUD_EXPECTED_TOOLS as EXPECTED, splitPresentMissing } from "./tools.ts";

export type ProviderModel = { provider: string; model: string };

/**
 * A failure means that the model can't be shown to have the tools. An error without a failure is a
 * note that the first read went wrong though the second settled the matter.
 */
export type CloudMcpProviderProjection = Partial<ProviderModel> & {
  checked: boolean;
  source?: "experimental_tool" | "provider_capability";
  limitation?: string;
  modelExists?: boolean;
  /**
   * Null when the catalogue lacks the model, so there was no ability to read.
   */
  toolCalling?: boolean | null;
  present: string[];
  missing: string[];
  error?: unknown;
  failure?: CloudMcpFailure;
};

const BY_CAPABILITY =
  "OpenCode experimental tool APIs do not enumerate MCP tools on this engine; using provider/model tool-call capability from /provider.";
const NO_CATALOGUE =
  "Experimental OpenCode tool projection did not enumerate MCP tools; provider catalog capability could not be read.";

export const projectionNotChecked = (chosen?: ProviderModel): CloudMcpProviderProjection => ({
  checked: false,
  ...chosen,
  present: [],
  missing: [],
});

/** The engine's list for a model may leave MCP tools out; then the model's abilities decide. */
export async function readProviderProjection(
  engine: EngineClient,
  chosen: ProviderModel,
): Promise<CloudMcpProviderProjection> {
  const listed = await readEngine("provider_projection", "/experimental/tool", (signal) =>
    engine.tool.list(chosen, signal),
  );
  // A failed or odd list is treated as empty, which leads on to the catalogue instead of ending
  // the check.
  const tools = !listed.failure && Array.isArray(listed.data) ? listed.data : [];
  const ids = tools.map((tool) => fieldsOf(tool).id);
  const { present, missing } = splitPresentMissing(ids, EXPECTED);
  // All expected tools are listed for this model, which is proof enough, so /provider is not
  // asked.
  if (missing.length === 0) {
    return { checked: true, ...chosen, source: "experimental_tool", present, missing };
  }

  const asked = { ...chosen, source: "provider_capability" as const };
  const found = await readProviderCapability(engine, chosen);
  // A capability that was read has no such key, so its presence alone tells the two results apart.
  if ("failure" in found) {
    const why = { error: found.failure.details, failure: found.failure };
    return { checked: true, ...asked, limitation: NO_CATALOGUE, present, missing, ...why };
  }
  // Used only if toolCalling is not true. An unknown model gets a row of its own: in the tests it
  // is retryable, while a known model without tool calls is not.
  const unfit = found.modelExists ? TOOL_FAILURES.modelWithoutTools : TOOL_FAILURES.modelUnknown;
  // Present and missing still describe the engine's list, so missing can be full while the model
  // is fit. The catalogue's verdict is in toolCalling and failure.
  return {
    checked: true,
    ...asked,
    limitation: BY_CAPABILITY,
    ...found,
    present,
    missing,
    ...(listed.failure && { error: listed.failure.details }),
    ...(!found.toolCalling && { failure: failure(unfit, { ...asked, ...found }) }),
  };
}

async function readProviderCapability(
  engine: EngineClient,
  { provider, model }: ProviderModel,
): Promise<{ modelExists: boolean; toolCalling: boolean | null } | { failure: CloudMcpFailure }> {
  const read = await readEngine("provider_projection", "/provider", engine.provider.list);
  if (read.failure) return read;
  // Made on demand for a catalogue that arrived but can't be interpreted. It keeps an odd form
  // from being taken for a model without tools.
  const unreadable = () => ({
    failure: opencodeRequestFailure("provider_projection", "/provider", {
      error: "The provider catalog has an unexpected form.",
    }),
  });
  const { all } = fieldsOf(read.data);
  if (!Array.isArray(all)) return unreadable();
  // A provider that isn't listed gets an empty set of models and ends as an unknown model. A
  // listed provider without a models record is unreadable instead.
  const { models } = all.map(fieldsOf).find(({ id }) => id === provider) ?? { models: {} };
  if (!isRecord(models)) return unreadable();
  // Looks at own keys, so a model named "constructor" isn't found by inheritance.
  if (!Object.hasOwn(models, model)) return { modelExists: false, toolCalling: null };
  const { capabilities } = fieldsOf(models[model]);
  if (!isRecord(capabilities)) return unreadable();
  // Anything but a literal true counts as no. Empty capabilities therefore give false, whereas
  // absent capabilities were turned away above as unreadable.
  return { modelExists: true, toolCalling: capabilities.toolcall === true };
}

/** Null when the model wasn't examined. A model can be fit while the rail is not usable. */
export const usableByModel = ({ checked, failure }: CloudMcpProviderProjection): boolean | null =>
  checked ? !failure : null;

/** The projection as the report's compatibility record shows it. */
export function experimentalProviderToolsFromProjection(projection: CloudMcpProviderProjection) {
  const { checked, provider, model, source, limitation, present, missing, error } = projection;
  // Says which source settled the check, and is null if there was none. A model found fit through
  // the catalogue gives false here.
  const includesMcpTools = checked ? source === "experimental_tool" : null;
  const tools = { expected: EXPECTED, present, missing };
  return { checked, provider, model, ...tools, includesMcpTools, limitation, error };
}
