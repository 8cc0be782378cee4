// The failures that the server finds by itself, as data. Those that it reads from the engine's
// responses are in engine-failures.ts and status-failures.ts.
import type { FailureRow } from "./failure.ts";

/**
 * The advice for an entry whose type, address or token is unusable, and for a token that the
 * endpoint rejects. Connecting again is what replaces such an entry. A missing or disabled entry
 * has advice of its own, because there the remedy is to connect for the first time or to switch
 * access on. It stands above the tables because they read it while the module loads, and a
 * constant can't be read before its declaration has run.
 */
export const RECONNECT = "Reconnect Brivane Plenvo Console";
/**
 * For the probe rows with the code "cloud_tools_missing", where a new connection may not be
 * enough. Those rows share code, stage and advice, so only the message tells a failed initialize
 * from a failed, unreadable or incomplete list of tools. The other probe rows don't use it: an
 * unreachable endpoint points to the network, a rejected token to a plain reconnect, and a denied
 * resource to the organization's policy. Built from `RECONNECT`, so that the two texts keep the
 * same wording.
 */
const RECONNECT_OR_SUPPORT = `${RECONNECT} or contact Ombrelay support`;

/** What can be wrong with the rail's entry. */
export const ENTRY_FAILURES = {
  missing: {
    code: "cloud_mcp_missing",
    stage: "desired_config",
    retryable: false,
    recommendedAction: "Connect Brivane Plenvo Console",
    message: "No brivane-cloud MCP desired config is persisted for this workspace.",
    aliases: ["cloud_desired_missing"],
  },
  notRemote: {
    code: "cloud_endpoint_invalid",
    stage: "desired_config",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "brivane-cloud must be configured as a remote MCP endpoint.",
  },
  disabled: {
    code: "cloud_mcp_disabled",
    stage: "desired_config",
    retryable: false,
    recommendedAction:
      "Enable agent access with Repair and test on Settings → Advanced (developer mode)",
    message: "brivane-cloud desired config is disabled.",
    aliases: ["cloud_disabled"],
  },
  badUrl: {
    code: "cloud_endpoint_invalid",
    stage: "desired_config",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "brivane-cloud URL must be a valid http(s) endpoint at /mcp/agent.",
  },
  foreignOrigin: {
    code: "cloud_endpoint_invalid",
    stage: "desired_config",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "brivane-cloud URL must be on the Brivane Plenvo Console's own origin.",
  },
  noToken: {
    code: "invalid_mcp_token",
    stage: "desired_config",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "brivane-cloud desired config is missing an Authorization header.",
    aliases: ["ombrelay_cloud_auth_required"],
  },
  oauth: {
    code: "invalid_mcp_token",
    stage: "desired_config",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "brivane-cloud desired config must use the minted bearer token, not OAuth.",
    aliases: ["ombrelay_cloud_auth_invalid"],
  },
} satisfies Record<string, FailureRow>;

/** What must hold before the engine is asked. */
export const PREREQUISITE_FAILURES = {
  otherOrganisation: {
    code: "cloud_token_org_mismatch",
    stage: "desired_config",
    retryable: true,
    recommendedAction: "Refresh on Settings → Extensions",
    message:
      "brivane-cloud token was minted for another organization than the one the app is bound to.",
  },
  noDirectory: {
    code: "workspace_directory_ambiguous",
    stage: "prerequisites",
    retryable: false,
    recommendedAction: "Set an explicit OpenCode directory for this remote workspace",
    message:
      "Remote workspace has no exact OpenCode directory, so Cloud MCP readiness cannot be claimed.",
  },
  noEngine: {
    code: "opencode_unconfigured",
    stage: "prerequisites",
    retryable: false,
    recommendedAction: "Start or attach an OpenCode engine for this workspace",
    message: "OpenCode base URL is missing for this workspace.",
  },
  toolsDenied: {
    code: "cloud_tools_denied",
    stage: "prerequisites",
    retryable: false,
    recommendedAction: "Remove project/global OpenCode tool denies for brivane-cloud tools",
    message: "OpenCode configuration denies one or more brivane-cloud tools.",
  },
} satisfies Record<string, FailureRow>;

/** What the rail itself may answer when the server asks it directly. */
export const PROBE_FAILURES = {
  initialize: {
    code: "cloud_tools_missing",
    stage: "tool_registration",
    retryable: false,
    recommendedAction: RECONNECT_OR_SUPPORT,
    message:
      "The Brivane Plenvo Console MCP endpoint initialize request failed during direct verification.",
  },
  listTools: {
    code: "cloud_tools_missing",
    stage: "tool_registration",
    retryable: false,
    recommendedAction: RECONNECT_OR_SUPPORT,
    message:
      "The Brivane Plenvo Console MCP endpoint tools/list request failed during direct verification.",
  },
  unreadable: {
    code: "cloud_tools_missing",
    stage: "tool_registration",
    retryable: false,
    recommendedAction: RECONNECT_OR_SUPPORT,
    message: "The Brivane Plenvo Console MCP endpoint tools/list response could not be parsed.",
  },
  toolMissing: {
    code: "cloud_tools_missing",
    stage: "tool_registration",
    retryable: false,
    recommendedAction: RECONNECT_OR_SUPPORT,
    message:
      "The Brivane Plenvo Console MCP endpoint tools/list is missing required unprefixed tools.",
  },
  unreachable: {
    code: "probe_unreachable",
    stage: "tool_registration",
    retryable: true,
    recommendedAction:
      "Check this machine's network path (proxy/TLS trust) to the Cloud MCP endpoint. The engine's own MCP connection is authoritative.",
    message:
      "The Ombrelay server could not reach the Cloud MCP endpoint for direct verification (transport error before any HTTP response). This does not indicate missing tools.",
  },
  unauthorized: {
    code: "invalid_mcp_token",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "The Brivane Plenvo Console MCP endpoint rejected the persisted Authorization header.",
    aliases: ["ombrelay_cloud_auth_invalid"],
  },
  forbidden: {
    code: "wrong_mcp_resource",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: "Check organization policy and resource access",
    message: "The Brivane Plenvo Console MCP endpoint denied access to this resource.",
    aliases: ["ombrelay_cloud_resource_forbidden"],
  },
} satisfies Record<string, FailureRow>;

/** Why a connected rail's tools may still not reach the model. */
export const TOOL_FAILURES = {
  modelWithoutTools: {
    code: "provider_tool_projection_missing",
    stage: "provider_projection",
    retryable: false,
    recommendedAction: "Choose a model that can use Brivane Plenvo Console tools",
    message: "The selected provider/model does not support tool calling.",
    aliases: ["provider_projection_missing"],
  },
  modelUnknown: {
    code: "provider_tool_projection_missing",
    stage: "provider_projection",
    retryable: true,
    recommendedAction:
      "Wait for the provider catalog to finish loading — this is rechecked automatically",
    message:
      "The selected provider/model is not in the OpenCode provider catalog yet; the catalog is still loading.",
    aliases: ["provider_projection_missing"],
  },
  pluginMissing: {
    code: "extensions_plugin_missing",
    stage: "plugin_load",
    retryable: true,
    recommendedAction: "Reload the OpenCode engine so Ombrelay extensions are loaded",
    message: "Ombrelay extension plugin canary tools are missing.",
  },
} satisfies Record<string, FailureRow>;
