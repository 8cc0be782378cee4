// The checks of the server's own part: the request, its stored state and the report.
import type { Evidence } from "../evidence.ts";
import { type Finding, type Outcome, outcome, RUN_ON_OWNER } from "./finding.ts";

/**
 * Judges evidence that has already been gathered and does no reading of its own. The checks of the
 * request and of the report pass on every call and exist to state facts in their details. The
 * runtime and Connect checks choose an outcome by testing the worst or least known state first and
 * returning at the first match. In each finding the outcome gives the status, code and wording,
 * and the details carry the values behind it.
 */
export function requestSafetyCheck({ request }: Evidence): Finding {
  const { status, totalCount, truncated } = request.organizationConnectionsProbe;
  return {
    ...outcome(
      "passed",
      "observed",
      "strict_request_validated",
      "ombrelay-server",
      "The request matched the strict diagnostics schema and contained only safe organization summaries.",
    ),
    details: {
      organizationProbeStatus: status,
      organizationConnectionTotalCount: totalCount,
      organizationConnectionsTruncated: truncated,
      organizationConnectionCount: request.organizationConnections.length,
    },
  };
}

export function runtimeHealthCheck(evidence: Evidence): Finding {
  const { workspace, runtime } = evidence;
  return {
    ...runtimeOutcome(evidence),
    details: {
      workspaceType: workspace.workspaceType,
      remoteType: workspace.remoteType,
      runtimeInspectionStatus: runtime.status,
    },
    durationMs: runtime.durationMs,
  };
}

/**
 * The order of the cases decides which problem is reported when several hold. An undecodable
 * record comes first, because nothing derived from it could be relied on.
 */
function runtimeOutcome({ runtime: { status }, engine }: Evidence): Outcome {
  if (status === "unreadable" || status === "invalid-row") {
    return outcome(
      "failed",
      "unavailable",
      "runtime_config_unreadable",
      "ombrelay-server",
      "The selected workspace runtime configuration could not be safely decoded.",
      "Repair the Ombrelay runtime state before relying on injected configuration.",
    );
  }
  // This status is set without any inspection of the record, so it says where the workspace runs
  // and not how its runtime is doing.
  const isRemote = status === "remote-workspace";
  const action = isRemote
    ? RUN_ON_OWNER
    : "Start or configure the selected workspace runtime, then rerun diagnostics.";
  // Tested before the remote case, so a remote workspace without an endpoint fails here, with the
  // advice meant for its owner, instead of getting the milder warning below.
  if (!engine.isConfigured) {
    return outcome(
      "failed",
      "derived",
      "workspace_engine_unconfigured",
      "member",
      "The selected workspace does not have an OpenCode runtime endpoint configured.",
      action,
    );
  }
  if (isRemote) {
    return outcome(
      "warning",
      "derived",
      "remote_workspace_runtime_not_inspected",
      "ombrelay-server",
      "A local runtime row was not inspected for the remote workspace shell.",
      action,
    );
  }
  // The endpoint is known by now, so an absent record, such as row-missing, is a warning and not a
  // failure.
  if (status !== "available") {
    return outcome(
      "warning",
      "derived",
      "runtime_config_not_initialized",
      "ombrelay-server",
      "The runtime configuration database or selected workspace row has not been initialized.",
      action,
    );
  }
  return outcome(
    "passed",
    "derived",
    "workspace_runtime_configured",
    "ombrelay-server",
    "The selected workspace runtime configuration is available and the engine endpoint is configured.",
  );
}

export function connectSteeringCheck({ connect: { status, facts } }: Evidence): Finding {
  // The drift flag leaves the details because the outcome's code expresses it.
  const { crossWorkspaceSteeringDrift, ...shown } = facts;
  const details = { ...shown, connectStateStatus: status };
  // A missing state is a valid answer and goes on to the drift test. A remote workspace ends here,
  // since readConnect reports it as unreadable.
  if (status !== "available" && status !== "missing") {
    return {
      ...outcome(
        "warning",
        "unavailable",
        "connect_state_unavailable",
        "ombrelay-server",
        "The passive Connect steering state could not be inspected.",
        "Verify the Ombrelay server runtime state and rerun diagnostics.",
      ),
      details,
    };
  }
  if (crossWorkspaceSteeringDrift) {
    return {
      ...outcome(
        "warning",
        "derived",
        "cross_workspace_steering_drift",
        "ombrelay-server",
        "Global Connect steering sees Brivane Plenvo Console, but the selected workspace does not contain that managed MCP.",
        "Reconnect or sync Brivane Plenvo Console for the selected workspace.",
      ),
      details,
    };
  }
  // The code follows the branch name: cloud-disconnected gives connect_branch_cloud-disconnected.
  return {
    ...outcome(
      "passed",
      "derived",
      `connect_branch_${facts.expectedBranch}`,
      "ombrelay-client",
      "The expected Connect steering branch is internally consistent for the selected workspace.",
    ),
    details,
  };
}

/**
 * The flags set to false are constants, not measurements, so they stay true only while the other
 * checks keep such material out of their details. Whether the engine was asked is the one input:
 * it adds the advice and sets engineBootstrapMayHaveRun, even if the read then failed.
 */
export const reportSafetyCheck = ({ engine: { wasAsked } }: Evidence): Finding => ({
  ...outcome(
    "passed",
    "derived",
    "sanitized_allowlist_report",
    "ombrelay-server",
    "The report contains only allowlisted evidence and excludes credential-bearing or raw material; diagnostics did not directly request mutations, provider operations, or capability calls.",
    wasAsked
      ? "Be aware that reading a cold engine may initialize configured bootstrap or plugin hooks whose side effects this report does not inspect."
      : undefined,
  ),
  details: {
    rawPromptIncluded: false,
    authorizationHeaderValueIncluded: false,
    providerResponseIncluded: false,
    stackTraceIncluded: false,
    fullUrlIncluded: false,
    engineBootstrapMayHaveRun: wasAsked,
    engineBootstrapSideEffectsInspected: false,
  },
});
