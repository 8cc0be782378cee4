// The failure for each status that the engine may report of the rail, other than "connected".
import { type CloudMcpFailure, type FailureRow, failure } from "./failure.ts";
import { RECONNECT } from "./failure-rows.ts";

/** A server's entry in the engine's status map. */
export type EngineMcpStatus = { status: string; error?: string };

/**
 * Call this only for a status other than "connected", which would fall through to the last row and
 * be reported as a failure. A server that the engine doesn't list at all comes in as undefined.
 */
export function statusFailure(reported: EngineMcpStatus | undefined): CloudMcpFailure {
  if (!reported) return failure(ROWS.unlisted);
  const { status, error } = reported;
  // Only this status needs its error text read to find the cause. The statuses below name the
  // cause themselves.
  if (status === "failed") return inferFailedStatus(error);
  if (status === "disabled") return failure(ROWS.disabled);
  if (status === "needs_auth") return failure(ROWS.needsAuth);
  if (status === "needs_client_registration") return failure(ROWS.needsRegistration, { error });
  // Catches each status not named above, so one that a newer engine adds is reported as a
  // retryable failure instead of throwing.
  return failure(ROWS.notConnected);
}

/**
 * Signing in again can't fix a certificate problem, whatever it says of expiry or authority, nor a
 * proxy that asks for a sign-in of its own.
 */
const TRANSPORT_WORDS = /certificat|cert_|tls|ssl|self[ -]signed|proxy auth/i;

/** The first rule that matches the engine's error text gives the failure. */
const RULES: { words: RegExp; row: keyof typeof ROWS; isAboutToken?: true }[] = [
  { words: /expired/i, row: "expired", isAboutToken: true },
  { words: /invalid_token|401|auth/i, row: "refused", isAboutToken: true },
  { words: /invalid_grant|session|revoked/i, row: "revoked", isAboutToken: true },
  { words: /member/i, row: "noMember" },
  { words: /scope/i, row: "noScope" },
  { words: /forbidden|403|policy/i, row: "forbidden" },
  { words: /not found|404|resource/i, row: "notFound" },
  { words: /client registration/i, row: "unregistered" },
];

/**
 * Turns free error text into a row. "401 Unauthorized" matches `refused`, "403 Forbidden" matches
 * `forbidden`, and "token expired (401)" gives `expired` because that rule stands before the one
 * for 401. A missing text becomes "", which matches no rule and ends as `failed`.
 */
function inferFailedStatus(error = ""): CloudMcpFailure {
  // The patterns are shared between calls, which works because they have no `g` flag: with it,
  // `test` would remember its last position and could miss a match in the next text.
  const isTransport = TRANSPORT_WORDS.test(error);
  // For a transport problem the token rules are passed over, but the others still apply.
  // "certificate has expired" skips `expired`, matches nothing further and becomes the retryable
  // `failed`, so the member isn't told to sign in again. "TLS proxy: 403" still becomes
  // `forbidden`.
  const rule = RULES.find(
    ({ words, isAboutToken }) => words.test(error) && !(isAboutToken && isTransport),
  );
  // The engine's own text goes along as a detail, since the row's message is fixed and the match
  // is only a guess from words.
  return failure(ROWS[rule?.row ?? "failed"], { error });
}

/**
 * `satisfies` checks each row but keeps the exact keys, so a rule that names a row not listed here
 * fails to compile. The functions above may use this constant because they read it only when
 * called, after the module has loaded. Codes aren't unique: `expired` and `refused` share one, as
 * do `forbidden` and `notFound`, and only message, action and aliases tell them apart. The stage
 * matters beyond display, as the report's phase is derived from the failure. Just `unlisted`,
 * `notConnected` and `failed` are retryable: for the others, trying again without a change gives
 * the same answer.
 */
const ROWS = {
  unlisted: {
    code: "cloud_mcp_missing",
    stage: "engine_delivery",
    retryable: true,
    recommendedAction: "Run reconcile to register brivane-cloud with OpenCode",
    message: "OpenCode does not report a brivane-cloud MCP status.",
    aliases: ["cloud_status_missing"],
  },
  disabled: {
    code: "cloud_mcp_disabled",
    stage: "engine_delivery",
    retryable: false,
    recommendedAction: "Enable the brivane-cloud MCP entry",
    message: "brivane-cloud MCP is disabled.",
    aliases: ["cloud_disabled"],
  },
  needsAuth: {
    code: "cloud_mcp_needs_auth",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "brivane-cloud MCP needs authentication.",
    aliases: ["ombrelay_cloud_auth_required"],
  },
  needsRegistration: {
    code: "opencode_mcp_sync_failed",
    stage: "engine_delivery",
    retryable: false,
    recommendedAction: "Reconnect Brivane Plenvo Console or update Ombrelay",
    message: "brivane-cloud MCP needs OAuth client registration.",
    aliases: ["ombrelay_cloud_client_registration_required"],
  },
  notConnected: {
    code: "opencode_mcp_sync_failed",
    stage: "engine_delivery",
    retryable: true,
    recommendedAction: "Retry reconcile",
    message: "brivane-cloud MCP is not connected.",
    aliases: ["cloud_connection_failed"],
  },
  expired: {
    code: "invalid_mcp_token",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "brivane-cloud token is expired.",
    aliases: ["ombrelay_cloud_token_expired"],
  },
  refused: {
    code: "invalid_mcp_token",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "brivane-cloud authentication failed.",
    aliases: ["ombrelay_cloud_auth_invalid"],
  },
  revoked: {
    code: "mcp_session_revoked",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "brivane-cloud session was revoked.",
  },
  noMember: {
    code: "mcp_membership_revoked",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: "Ask an organization admin to grant access",
    message: "Brivane Plenvo Console membership is required.",
    aliases: ["ombrelay_cloud_membership_required"],
  },
  noScope: {
    code: "insufficient_mcp_scope",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: "Reconnect Brivane Plenvo Console with the required scopes",
    message: "brivane-cloud token is missing required scopes.",
    aliases: ["ombrelay_cloud_scope_missing"],
  },
  forbidden: {
    code: "wrong_mcp_resource",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: "Check organization policy and resource access",
    message: "Brivane Plenvo Console denied access to this resource.",
    aliases: ["ombrelay_cloud_resource_forbidden"],
  },
  notFound: {
    code: "wrong_mcp_resource",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: "Reconnect Brivane Plenvo Console or choose an accessible organization",
    message: "Brivane Plenvo Console resource was not found.",
    aliases: ["ombrelay_cloud_resource_not_found"],
  },
  unregistered: {
    code: "opencode_mcp_sync_failed",
    stage: "engine_delivery",
    retryable: false,
    recommendedAction: "Reconnect Brivane Plenvo Console or update Ombrelay",
    message: "brivane-cloud needs client registration.",
    aliases: ["ombrelay_cloud_client_registration_required"],
  },
  failed: {
    code: "opencode_mcp_sync_failed",
    stage: "engine_delivery",
    retryable: true,
    recommendedAction: "Retry reconcile or reconnect Brivane Plenvo Console",
    message: "brivane-cloud MCP connection failed.",
    aliases: ["cloud_connection_failed"],
  },
} satisfies Record<string, FailureRow>;
