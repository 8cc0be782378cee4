// The failures of the server's requests to the engine.
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { EngineMcpSyncFailure } from "../../../core/config/engine-findings.ts";
import type { EngineResult } from "../../../core/engine-client/client.ts";
import { hasRetryableMcpSyncFailure } from "../../../engine/connectors/mcp-push.ts";
import { type CloudMcpFailure, type FailureRow, failure } from "./failure.ts";

/**
 * Says which of the checks made the request. It decides which row describes the failure, since the
 * same status means different things at different stages.
 */
export type EngineStage = "engine_delivery" | "tool_registration" | "provider_projection";

/** For a request that gave no data. */
export function opencodeRequestFailure(
  stage: EngineStage,
  path: string,
  { response, error }: EngineResult,
): CloudMcpFailure {
  // The row is written for "engine_delivery", so the caller's stage has to replace it. A silent
  // engine during "tool_registration" is then reported at that stage. With no status to show, the
  // details hold the error's message.
  if (!response) return failure({ ...ROWS.silent, stage }, { path, error: messageOf(error) });
  const { status } = response;
  return failure(rowOf(stage, status), { path, status, error });
}

/**
 * At "engine_delivery", 503 gives `statusBroken` and 404 gives `statusRefused`. At
 * "tool_registration", 404 gives `idsUnsupported`, 400 gives `idsRefused` as written, and 503
 * gives `idsRefused` made retryable.
 */
function rowOf(stage: EngineStage, status: number): FailureRow {
  const isBroken = status >= 500;
  if (stage === "engine_delivery") return isBroken ? ROWS.statusBroken : ROWS.statusRefused;
  // Has to come before the general rows. These two statuses say that the path or the method isn't
  // there, which trying again won't change.
  if (stage === "tool_registration" && [404, 405].includes(status)) return ROWS.idsUnsupported;
  const row = stage === "tool_registration" ? ROWS.idsRefused : ROWS.modelToolsRefused;
  // Overrides the row's own advice for a broken engine, because an update is not the remedy then.
  // The code, message and aliases stay those of the row.
  const later = { retryable: true, recommendedAction: "Retry after OpenCode is healthy" };
  return isBroken ? { ...row, ...later } : row;
}

/**
 * The row's own `retryable` is only a default. The value worked out from the failures comes after
 * the spread and replaces it.
 */
export const registrationFailure = (failures: EngineMcpSyncFailure[]): CloudMcpFailure =>
  failure({ ...ROWS.notRegistered, retryable: hasRetryableMcpSyncFailure(failures) }, { failures });

const RESTART_ENGINE = "Restart OpenCode or retry when the engine is reachable";

/**
 * The functions above may use this later constant because they run only once the module has
 * loaded. `satisfies` checks each row and still keeps the exact row names, so a misspelt one fails
 * to compile. A code can occur in two rows: `silent` and `statusBroken` share theirs and differ in
 * the message.
 */
const ROWS = {
  silent: {
    code: "opencode_engine_unreachable",
    stage: "engine_delivery",
    retryable: true,
    recommendedAction: RESTART_ENGINE,
    message: "OpenCode engine is not reachable.",
    aliases: ["opencode_unreachable"],
  },
  statusBroken: {
    code: "opencode_engine_unreachable",
    stage: "engine_delivery",
    retryable: true,
    recommendedAction: RESTART_ENGINE,
    message: "OpenCode request failed while checking MCP status.",
    aliases: ["opencode_unreachable"],
  },
  statusRefused: {
    code: "opencode_mcp_sync_failed",
    stage: "engine_delivery",
    retryable: false,
    recommendedAction: "Check OpenCode MCP status support",
    message: "OpenCode request failed while checking MCP status.",
    aliases: ["cloud_connection_failed"],
  },
  notRegistered: {
    code: "opencode_mcp_sync_failed",
    stage: "engine_delivery",
    retryable: false,
    recommendedAction: "Retry reconcile after OpenCode is reachable",
    message: "Failed to dynamically register brivane-cloud with OpenCode.",
    aliases: ["cloud_registration_failed"],
  },
  idsUnsupported: {
    code: "opencode_tool_ids_unsupported",
    stage: "tool_registration",
    retryable: false,
    recommendedAction: "Update Ombrelay",
    message: "OpenCode does not support listing tool IDs.",
  },
  idsRefused: {
    code: "opencode_tool_ids_unavailable",
    stage: "tool_registration",
    retryable: false,
    recommendedAction: "Update Ombrelay",
    message: "OpenCode request failed while checking brivane-cloud MCP readiness.",
  },
  modelToolsRefused: {
    code: "provider_tool_projection_missing",
    stage: "provider_projection",
    retryable: false,
    recommendedAction: "Update Ombrelay",
    message: "OpenCode request failed while checking brivane-cloud MCP readiness.",
    aliases: ["provider_projection_unavailable"],
  },
} satisfies Record<string, FailureRow>;
