// One record for every way in which the rail can fall short of being usable, and the phase that a
// health report takes from its first failure.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import {
  sanitizeDiagnosticText,
  sanitizeDiagnosticValue,
} from "../../../agent/connectors/diagnostic-text.ts";

/** In the order in which delivery passes them. */
export type CloudMcpStage =
  | "desired_config"
  | "prerequisites"
  | "engine_delivery"
  | "transport_auth"
  | "tool_registration"
  | "provider_projection"
  | "plugin_load";

/** Every code, with its phase. */
const PHASES = {
  cloud_mcp_missing: "missing_desired",
  cloud_endpoint_invalid: "missing_desired",
  cloud_token_org_mismatch: "missing_desired",
  workspace_directory_ambiguous: "workspace_ambiguous",
  opencode_unconfigured: "engine_unconfigured",
  opencode_engine_unreachable: "engine_unreachable",
  cloud_mcp_disabled: "engine_disabled",
  cloud_mcp_needs_auth: "engine_needs_auth",
  invalid_mcp_token: "engine_needs_auth",
  mcp_session_revoked: "engine_needs_auth",
  mcp_membership_revoked: "engine_needs_auth",
  insufficient_mcp_scope: "engine_needs_auth",
  wrong_mcp_resource: "engine_needs_auth",
  opencode_mcp_sync_failed: "registration_failed",
  cloud_tools_denied: "denied_by_tools",
  opencode_tool_ids_unsupported: "tool_ids_unsupported",
  opencode_tool_ids_unavailable: "engine_failed",
  cloud_tools_missing: "cloud_tools_missing",
  probe_unreachable: "engine_failed",
  provider_tool_projection_missing: "provider_projection_missing",
  extensions_plugin_missing: "extensions_plugin_missing",
} as const;

export type CloudMcpCode = keyof typeof PHASES;
export type CloudMcpPhase = "ready" | "engine_missing" | (typeof PHASES)[CloudMcpCode];

export type FailureRow = {
  code: CloudMcpCode;
  stage: CloudMcpStage;
  /** Whether it can clear without the member doing anything. */
  retryable: boolean;
  recommendedAction: string;
  message: string;
  /** Older codes for the same failure. */
  aliases?: string[];
};

type DiagnosticIds = { requestId?: string; referenceId?: string };

export type CloudMcpFailure = FailureRow & DiagnosticIds & { details?: unknown };

export const failure = (row: FailureRow, details?: unknown): CloudMcpFailure => ({
  ...row,
  ...extractDiagnosticIds(details),
  ...(details !== undefined && { details: sanitizeDiagnosticValue(details) }),
});

export function phaseFromFailure(first: CloudMcpFailure | null): CloudMcpPhase {
  if (!first) return "ready";
  const isMissingInEngine = first.code === "cloud_mcp_missing" && first.stage === "engine_delivery";
  return isMissingInEngine ? "engine_missing" : PHASES[first.code];
}

const IDS = [
  { id: "requestId", field: /^x?requestid$/i, inText: /request[_ -]?id[=: ]+([\w.:-]+)/i },
  { id: "referenceId", field: /^referenceid$/i, inText: /reference[_ -]?id[=: ]+([\w.:-]+)/i },
] as const;

/** The first request id and reference id anywhere in the value: support finds a call by them. */
function extractDiagnosticIds(value: unknown): DiagnosticIds {
  const found: DiagnosticIds = {};
  const walk = (part: unknown, name = "") => {
    if (Array.isArray(part)) for (const item of part) walk(item);
    if (isRecord(part)) for (const [key, field] of Object.entries(part)) walk(field, key);
    if (typeof part !== "string") return;
    for (const { id, field, inText } of IDS) {
      const text = field.test(name.replace(/[-_]/g, "")) ? part : inText.exec(part)?.[1];
      if (text) found[id] ??= sanitizeDiagnosticText(text);
    }
  };
  walk(value);
  return found;
}
