// The check of the rail's catalogue: what each result of the probe means, and who can fix it.
import { OMBRELAY_CLOUD_DIRECT_TOOL_NAMES } from "../../rail/health/tools.ts";
import type { ProbeCode, ProbeResult } from "../probe/probe.ts";
import { CHECK_ENGINE, type Finding, NO_ACTION, type Outcome, RUN_ON_OWNER } from "./finding.ts";

/**
 * Turns the probe's result into a finding by looking its code up in `CATALOG_ADVICE`, without any
 * branching on the HTTP status or the tool ids. Those go into the details as the probe gave them,
 * next to the expected ids, so a reader can see why a catalogue was refused. The duration is the
 * probe's own.
 */
export function cloudCatalogCheck(probe: ProbeResult): Finding {
  // The order of the properties matters. The probe's code and the evidence kind come first as
  // defaults, and the advice may replace them. For `timeout` the code stays "timeout", and the
  // kind is "observed" if the handshake was performed. For `catalog_observed` the code becomes
  // "cloud_catalog_exact_match". For `probe_busy` the kind becomes "unavailable", where the
  // default for a probe that was not performed would be "derived". With the spread placed first,
  // these replacements would be lost.
  return {
    code: probe.code,
    evidenceKind: probe.performed ? "observed" : "derived",
    ...CATALOG_ADVICE[probe.code],
    details: {
      expectedToolIds: OMBRELAY_CLOUD_DIRECT_TOOL_NAMES,
      observedToolIds: probe.toolIds,
      handshakePerformed: probe.performed,
      requestPerformed: probe.toolsListPerformed,
      httpStatus: probe.httpStatus,
    },
    durationMs: probe.durationMs,
  };
}

/**
 * Four fields are required, because the probe can't supply them. The code and the evidence kind
 * are optional: an entry gives them just where the defaults in `cloudCatalogCheck` don't fit.
 */
type Advice = Pick<Outcome, "status" | "owner" | "message" | "action"> & Partial<Outcome>;

/**
 * Shared by the entries for a credential that can't be read from the configuration and for one
 * that the service turned down, as the remedy is the same.
 */
const REPLACE_CREDENTIAL =
  "Reconnect Brivane Plenvo Console so the client can replace the managed credential, then rerun diagnostics.";

/**
 * Serves both `credential_missing` and `duplicate_authorization`, so the message has to hold for
 * no value as well as for several. The report still tells the two apart, because no code is set
 * here and the probe's own remains.
 */
const NO_SINGLE_CREDENTIAL: Advice = {
  status: "failed",
  owner: "ombrelay-client",
  message:
    "The managed Brivane Plenvo Console entry does not contain one unambiguous authentication value.",
  action: REPLACE_CREDENTIAL,
};

/**
 * Shared by `timeout`, `network_error`, `redirect_rejected` and `http_error`. Setting a code here
 * would merge the four into one in the report. Failures with a narrower cause, such as DNS, TLS or
 * a refused connection, have entries of their own in the table, because their action can name what
 * to verify.
 */
const NETWORK_PATH: Advice = {
  status: "failed",
  owner: "network-admin",
  message:
    "The one-shot Brivane Plenvo Console catalog request could not be completed through the configured network path.",
  action:
    "Verify server egress, DNS, TLS, proxy policy, and the configured Brivane Plenvo Console service, then rerun diagnostics.",
};

/**
 * Serves `unauthorized` and `forbidden`. Unlike `NO_SINGLE_CREDENTIAL`, it is about a credential
 * that was sent and refused, so the message speaks of the service's answer and not of the
 * configured entry.
 */
const CREDENTIAL_REJECTED: Advice = {
  status: "failed",
  owner: "ombrelay-client",
  message:
    "Brivane Plenvo Console rejected the configured credential during the one-shot catalog request.",
  action: REPLACE_CREDENTIAL,
};

/**
 * Covers six codes, from `response_too_large` to `invalid_catalog`, in which the service answered
 * but the answer can't be used. The owner is support, since the action concerns the service's
 * deployment and nothing in the workspace. The probe's code stays in the report and says which
 * rule was broken.
 */
const BROKEN_CONTRACT: Advice = {
  status: "failed",
  owner: "ombrelay-support",
  message:
    "Brivane Plenvo Console returned a response that does not satisfy the bounded tools/list protocol contract.",
  action:
    "Review the Brivane Plenvo Console deployment and restore the canonical two-tool catalog response.",
};

/**
 * A Record over the probe's codes, so a new code doesn't compile until it has advice. Only
 * `catalog_observed` passes. The warnings are for cases that don't prove a fault, such as a busy
 * probe, a missing registration record or rate limiting; the rest fail. Several messages state
 * that no request or egress was started. They hold only while the probe returns those codes before
 * it contacts the service, so a change to the order of its steps has to be matched here.
 */
export const CATALOG_ADVICE: Record<ProbeCode, Advice> = {
  // The probe reports any other catalogue as "invalid_catalog".
  catalog_observed: {
    status: "passed",
    code: "cloud_catalog_exact_match",
    owner: "ombrelay-server",
    message:
      "The canonical Brivane Plenvo Console catalog exposes exactly the two required capability tools.",
    action: NO_ACTION,
  },
  runtime_config_unavailable: {
    status: "warning",
    evidenceKind: "unavailable",
    owner: "ombrelay-server",
    message:
      "The passive runtime configuration snapshot is unavailable, so the cloud catalog request was not started.",
    action: "Start or repair the selected workspace runtime, then rerun diagnostics.",
  },
  remote_workspace_unavailable: {
    status: "warning",
    evidenceKind: "unavailable",
    owner: "ombrelay-server",
    message:
      "A local runtime credential was not inspected or used for this remote workspace shell.",
    action: RUN_ON_OWNER,
  },
  cloud_mcp_missing: {
    status: "failed",
    owner: "ombrelay-client",
    message: "The selected client workspace has no synced Brivane Plenvo Console MCP entry.",
    action:
      "Repair and test Brivane Plenvo Console agent access from Settings > Advanced (developer mode) and rerun diagnostics.",
  },
  cloud_mcp_disabled: {
    status: "failed",
    owner: "ombrelay-client",
    message: "The selected workspace Brivane Plenvo Console MCP entry is disabled.",
    action:
      "Enable Brivane Plenvo Console agent access with Repair and test on Settings > Advanced (developer mode), then rerun diagnostics.",
  },
  cloud_tool_policy_unavailable: {
    status: "warning",
    evidenceKind: "unavailable",
    owner: "opencode-engine",
    message:
      "Required tool visibility could not be observed from the selected engine's effective Ombrelay agent, so the cloud catalog request was not started.",
    action: CHECK_ENGINE,
  },
  cloud_tool_policy_denied: {
    status: "failed",
    owner: "member",
    message:
      "Policy evidence denies at least one required Brivane Plenvo Console tool, so the cloud catalog request was not started.",
    action:
      "Allow the required brivane-cloud capability tool IDs in the workspace or Ombrelay agent policy, then rerun diagnostics.",
  },
  cloud_mcp_not_remote: {
    status: "failed",
    owner: "ombrelay-server",
    message: "The managed Brivane Plenvo Console entry is not configured as a remote MCP.",
    action: "Reconnect Brivane Plenvo Console to restore its managed remote configuration.",
  },
  invalid_endpoint: {
    status: "failed",
    owner: "ombrelay-server",
    message:
      "The managed Brivane Plenvo Console endpoint is not credential-safe or does not end at the required /mcp/agent route.",
    action:
      "Reconnect Brivane Plenvo Console to restore its managed endpoint, then rerun diagnostics.",
  },
  untrusted_endpoint: {
    status: "failed",
    owner: "ombrelay-server",
    message:
      "The managed Brivane Plenvo Console endpoint is outside the server's diagnostics trust policy.",
    action:
      "Use the hosted Brivane Plenvo Console endpoint or have the server administrator explicitly trust the development origin.",
  },
  credential_missing: NO_SINGLE_CREDENTIAL,
  duplicate_authorization: NO_SINGLE_CREDENTIAL,
  registration_failed: {
    status: "failed",
    owner: "opencode-engine",
    message:
      "The selected engine reported that this exact Brivane Plenvo Console registration failed, so no new egress was started.",
    action: "Repair the selected workspace runtime registration, then rerun diagnostics.",
  },
  registration_disabled: {
    status: "failed",
    owner: "opencode-engine",
    message:
      "The selected engine reported this enabled Brivane Plenvo Console registration as disabled, so no new egress was started.",
    action:
      "Enable the managed Brivane Plenvo Console MCP in the selected engine, then rerun diagnostics.",
  },
  registration_needs_auth: {
    status: "failed",
    owner: "member",
    message:
      "The selected engine reported that Brivane Plenvo Console needs authentication, so no new egress was started.",
    action: "Sign in to Brivane Plenvo Console again, then rerun diagnostics.",
  },
  registration_needs_client_registration: {
    status: "failed",
    owner: "ombrelay-server",
    message:
      "The selected engine reported that Brivane Plenvo Console needs MCP client registration, so no new egress was started.",
    action: "Repair the selected engine MCP client-registration flow, then rerun diagnostics.",
  },
  registration_not_recorded: {
    status: "warning",
    owner: "opencode-engine",
    message:
      "This exact runtime-managed Brivane Plenvo Console configuration has no current engine registration record, so no new egress was started.",
    action:
      "Start the selected workspace runtime so its managed MCP registration connects, then rerun diagnostics.",
  },
  probe_busy: {
    status: "warning",
    evidenceKind: "unavailable",
    owner: "ombrelay-server",
    message:
      "The server's bounded diagnostics probe capacity was busy, so no new egress was started.",
    action: "Wait briefly and rerun diagnostics.",
  },
  timeout: NETWORK_PATH,
  network_error: NETWORK_PATH,
  redirect_rejected: NETWORK_PATH,
  http_error: NETWORK_PATH,
  dns_error: {
    status: "failed",
    owner: "network-admin",
    message:
      "The one-shot Brivane Plenvo Console catalog request could not resolve the configured service hostname.",
    action: "Verify DNS resolution from the Ombrelay server, then rerun diagnostics.",
  },
  connection_refused: {
    status: "failed",
    owner: "network-admin",
    message:
      "The configured Brivane Plenvo Console service refused the one-shot catalog connection.",
    action: "Verify the service listener, firewall, and egress route, then rerun diagnostics.",
  },
  connection_reset: {
    status: "failed",
    owner: "network-admin",
    message:
      "The one-shot Brivane Plenvo Console catalog connection was reset before a response completed.",
    action: "Verify the service, proxy, and network path, then rerun diagnostics.",
  },
  tls_error: {
    status: "failed",
    owner: "network-admin",
    message:
      "The one-shot Brivane Plenvo Console catalog request failed TLS certificate validation or negotiation.",
    action:
      "Verify the server trust store, enterprise certificates, TLS inspection, and service certificate, then rerun diagnostics.",
  },
  proxy_error: {
    status: "failed",
    owner: "network-admin",
    message:
      "The configured proxy could not complete the one-shot Brivane Plenvo Console catalog request.",
    action: "Verify proxy reachability, authentication, and bypass policy, then rerun diagnostics.",
  },
  unauthorized: CREDENTIAL_REJECTED,
  forbidden: CREDENTIAL_REJECTED,
  rate_limited: {
    status: "warning",
    owner: "ombrelay-support",
    message: "Brivane Plenvo Console rate-limited the one-shot catalog request.",
    action:
      "Wait before rerunning diagnostics; contact Ombrelay support if rate limiting persists.",
  },
  response_too_large: BROKEN_CONTRACT,
  invalid_content_type: BROKEN_CONTRACT,
  invalid_response: BROKEN_CONTRACT,
  jsonrpc_error: BROKEN_CONTRACT,
  pagination_unsupported: BROKEN_CONTRACT,
  invalid_catalog: BROKEN_CONTRACT,
};
