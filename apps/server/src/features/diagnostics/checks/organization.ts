// The check of the organisation's connections, as the window saw them.
import type { AgentContextDiagnosticsRequest } from "../request-schema.ts";
import { type Finding, type Outcome, outcome } from "./finding.ts";

/**
 * Turns what the client reported about organization connections into a single finding, with no
 * reads on the server side. The wordings are built once when the module loads, and a run picks one
 * of them and attaches its counts. The probe's own status is judged first, then truncation, and
 * last who has to act, so row counts never override a probe that was unavailable or skipped.
 */
const seen = (
  status: Outcome["status"],
  code: string,
  owner: Outcome["owner"],
  message: string,
  action?: string,
) => outcome(status, "client-observed", code, owner, message, action);

/**
 * Shared by all runs, so the check spreads an entry into a new object instead of changing it. The
 * keys both, member, admin and ready are the return values of whoMustAct, which index this table
 * directly.
 */
const OUTCOMES = {
  unavailable: seen(
    "warning",
    "organization_connections_unavailable",
    "ombrelay-client",
    "The client could not observe organization connection readiness.",
    "Verify the Vantor session and organization access, then rerun diagnostics.",
  ),
  withheld: seen(
    "skipped",
    "remote_workspace_privacy",
    "ombrelay-client",
    "Local Vantor organization topology was intentionally omitted from the remote Ombrelay diagnostics request.",
    "No action is required; run diagnostics against a local workspace to include local Vantor organization readiness.",
  ),
  skipped: seen(
    "skipped",
    "organization_connections_skipped",
    "member",
    "Organization connection readiness was not observed for this run.",
    "Sign in to Vantor and select an organization to include organization readiness.",
  ),
  truncated: seen(
    "warning",
    "organization_connections_truncated",
    "ombrelay-client",
    "The client reported the first 200 organization connections; additional connections were omitted from this bounded report.",
    "Review organization connection readiness in Vantor for the complete inventory.",
  ),
  both: seen(
    "warning",
    "organization_member_and_admin_action_required",
    "member-and-organization-admin",
    "Per-member connections need your sign-in or reconnection, and shared connections need organization administrator attention.",
    "Connect or reconnect your per-member accounts from Your Connections in the Console, and ask an organization administrator to repair the listed shared connections in Vantor.",
  ),
  member: seen(
    "warning",
    "organization_member_action_required",
    "member",
    "One or more per-member organization connections need your sign-in or reconnection.",
    "Connect or reconnect your account for the listed per-member connections from Your Connections in the Console; they then appear on Settings > Extensions.",
  ),
  admin: seen(
    "warning",
    "organization_admin_action_required",
    "organization-admin",
    "One or more shared organization connections need organization administrator setup or repair.",
    "Ask an organization administrator to repair the listed shared connections in Vantor, then rerun diagnostics.",
  ),
  ready: seen(
    "passed",
    "organization_connections_ready",
    "ombrelay-client",
    "The client-observed organization connections are ready.",
  ),
};

export function organizationCheck(request: AgentContextDiagnosticsRequest): Finding {
  const { status, code, totalCount, truncated } = request.organizationConnectionsProbe;
  const rows = request.organizationConnections;
  // A shared connection is judged by connected, one of another mode by connectedForMe, and
  // needsReconnect makes either not ready. A per-member row with connected true but connectedForMe
  // false therefore lands here.
  const notReady = rows.filter(
    ({ needsReconnect, credentialMode, connected, connectedForMe }) =>
      needsReconnect || !(credentialMode === "shared" ? connected : connectedForMe),
  );
  // The total is the number the client stated and may exceed the rows it sent.
  const details = {
    connectionCount: totalCount,
    reportedConnectionCount: rows.length,
    truncated,
    notReadyCount: notReady.length,
  };
  if (status === "unavailable") return { ...OUTCOMES.unavailable, details };
  // Has to precede the general skipped case, which would advise signing in although the data was
  // withheld on purpose.
  if (code === "remote_workspace_privacy") return { ...OUTCOMES.withheld, details };
  // A code from the probe replaces the general one; without it the table's own code stays.
  if (status === "skipped") return { ...OUTCOMES.skipped, ...(code && { code }), details };

  const forAdmin = notReady.filter(({ credentialMode }) => credentialMode === "shared").length;
  const forMember = notReady.length - forAdmin;
  // Truncation wins even when the reported rows are all ready, since nothing is known of the
  // omitted ones. The action counts still go out in the details.
  return {
    ...OUTCOMES[truncated ? "truncated" : whoMustAct(forMember, forAdmin)],
    details: { ...details, memberActionCount: forMember, organizationAdminActionCount: forAdmin },
  };
}

/**
 * With five rows not ready, two of them shared, forAdmin is 2 and forMember is 3, which gives
 * both.
 */
function whoMustAct(forMember: number, forAdmin: number) {
  if (forMember > 0) return forAdmin > 0 ? "both" : "member";
  return forAdmin > 0 ? "admin" : "ready";
}
