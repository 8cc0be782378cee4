// What a report may hold. Every report is validated before it leaves, so a mistake in a check can
// fail the run but can't leak a secret or claim evidence that wasn't gathered.
import { OMBRELAY_CLOUD_MCP_NAME } from "@ombrelay/types/mcp-tool-names";
import * as z from "zod";
import { CLOUD_MCP_TERMINAL_PATH } from "./probe/guards.ts";
import {
  type Demand,
  judgeObservation,
  observationSchema,
  safeString,
  withRules,
} from "./request-schema.ts";

export const AGENT_CONTEXT_DIAGNOSTICS_SCHEMA_VERSION = 1;

/**
 * The order is part of the contract: a report holds one check for each id, in this order, and
 * `firstFailedCheck` follows it. A new id therefore makes reports without its check invalid.
 */
export const AGENT_CONTEXT_DIAGNOSTIC_CHECK_IDS = [
  "request-safety",
  "workspace-runtime",
  "connect-steering-scope",
  "agent-resolution",
  "agent-prompt-markers",
  "agent-connect-tool-permissions",
  "plugin-registration",
  "mcp-inventory",
  "engine-config",
  "engine-agent",
  "engine-plugin-tools",
  "engine-mcp-sync",
  "engine-mcp-status",
  "cloud-tool-catalog",
  "organization-connections",
  "report-safety",
] as const;

/** The longest list in a check's details, and of plugin labels. */
export const MAX_LISTED = 100;
export const MAX_MCP_ROWS = 200;

const count = z.int().min(0);
const label = safeString(1, 160);
const checkId = z.enum(AGENT_CONTEXT_DIAGNOSTIC_CHECK_IDS);
const toolPermission = z.enum(["allowed", "approval-required", "denied", "unspecified"]);
/**
 * The same six values that the probe's guard takes: `connected` lets it go on, and each of the
 * other five has its own refusal code there.
 */
const registrationStatus = z.enum([
  "connected",
  "disabled",
  "failed",
  "needs-auth",
  "needs-client-registration",
  "not-recorded",
]);

/**
 * A strict object refuses an unknown key instead of dropping it. The nullable fields must still be
 * present, so a check has to say null when it knows nothing.
 */
const registrationFailure = z.strictObject({
  name: label,
  status: registrationStatus,
  source: z.enum(["transport_failure", "engine_status"]).nullable(),
  recordAgeMs: count.nullable(),
  engineReachableNow: z.boolean(),
});

/**
 * Kept flat on purpose of the rules below it: the only objects allowed in a check's details are
 * registration failures, and only inside a list.
 */
const detailValue = z.union([
  safeString(),
  z.number(),
  z.boolean(),
  z.null(),
  z.array(safeString()).max(MAX_LISTED),
  z.array(registrationFailure).max(MAX_LISTED),
]);

/**
 * `status` says how the check ended and `evidenceKind` what it rests on. They are separate because
 * `judgeEngineClaims` needs both: a passed check may still rest on something other than an
 * observation.
 */
const agentContextDiagnosticCheckRuntimeSchema = z.strictObject({
  id: checkId,
  status: z.enum(["passed", "warning", "failed", "skipped"]),
  evidenceKind: z.enum(["observed", "client-observed", "expected", "derived", "unavailable"]),
  code: safeString(1, 120),
  message: safeString(1),
  /** Who is to act on the finding. */
  owner: z.enum([
    "ombrelay-client",
    "ombrelay-server",
    "opencode-engine",
    "network-admin",
    "organization-admin",
    "member",
    "member-and-organization-admin",
    "ombrelay-support",
  ]),
  action: safeString(1),
  details: z
    .record(safeString(1, 80), detailValue)
    .refine((details) => Object.keys(details).length <= 30, "details may contain at most 30 keys"),
  durationMs: count,
});

/**
 * `evidenceSource` decides which rules in `judgeEngineClaims` apply to the whole report. Of the
 * prompt, only the length and a hash of 64 lowercase hex digits have a place, so its text can't be
 * added without a change here.
 */
const agentEvidence = z.strictObject({
  evidenceSource: z.enum(["effective-engine", "configured-intent"]),
  defaultAgent: safeString(0, 160).nullable(),
  configuredOmbrelayAgent: z.strictObject({
    state: z.enum(["present", "missing", "configured-disabled"]),
    mode: z.enum(["subagent", "primary", "all"]).nullable(),
    prompt: z.strictObject({
      length: count,
      sha256: z
        .string()
        .regex(/^[0-9a-f]{64}$/)
        .nullable(),
    }),
    connectToolPermissions: z.strictObject({
      searchCapabilities: toolPermission,
      executeCapability: toolPermission,
      deniedRelevantToolCount: count.nullable(),
    }),
  }),
  pluginLabels: z.array(label).max(MAX_LISTED),
});

/**
 * `path` can only be the rail's own path or null, so any other path makes the report invalid.
 * `judgeCloudClaims` relies on this when it takes a path that isn't null as a sign of the rail.
 */
const mcpRow = z.strictObject({
  name: label,
  source: z.enum(["engine.config", "config.project", "config.global", "config.remote"]),
  type: z.enum(["local", "remote", "unknown"]),
  enabled: z.boolean(),
  disabledByTools: z.boolean(),
  origin: safeString(0, 240).nullable(),
  path: z.literal(CLOUD_MCP_TERMINAL_PATH).nullable(),
  hasHeaders: z.boolean(),
  oauthMode: z.enum(["auto", "configured", "disabled", "none", "unknown"]),
  syncStatus: z.enum([...registrationStatus.options, "not-applicable"]),
  liveEngineStatus: z.literal("unavailable"),
});

const toolIds = withRules(
  z.array(z.string().regex(/^[A-Za-z][\w.:-]{0,159}$/)).max(MAX_LISTED),
  (ids, demand) => {
    for (const [index, id] of ids.entries()) {
      // `indexOf` finds the first occurrence, so only repeats are reported: in `a, b, a` the fault
      // is at index 2.
      demand(ids.indexOf(id) === index, "tool IDs must be unique", index);
    }
  },
);

/**
 * A flag that must be present and false. Leaving it out fails just as true does.
 */
const never = z.literal(false);
/**
 * Only the three plain booleans can vary. The judges below tie them to the checks and the
 * evidence, so that none can be set on its own.
 */
const safetyFlags = z.strictObject({
  diagnosticsWorkspaceRuntimeConfigurationReadOnly: z.literal(true),
  cloudCatalogToolsListPerformed: z.boolean(),
  directNonCloudMcpFetchPerformed: never,
  directMcpToolCallPerformed: never,
  directProviderOperationPerformed: never,
  directConfigurationMutationPerformed: never,
  directEphemeralCredentialMintPerformed: never,
  engineApiReadPerformed: z.boolean(),
  engineBootstrapMayHaveRun: z.boolean(),
  engineBootstrapSideEffectsInspected: never,
  authSessionActivityMayBeRecorded: z.literal(true),
  tokenValuesIncluded: never,
  authorizationHeaderValuesIncluded: never,
  credentialValuesIncluded: never,
  rawPromptsIncluded: never,
  providerResponsesIncluded: never,
  stackTracesIncluded: never,
  rawEngineErrorsIncluded: never,
  secretBearingUrlsIncluded: never,
  inputStrictlyValidated: z.literal(true),
});

/**
 * The observation's fields are spread into the top level, which lets `judgeObservation` take the
 * report itself.
 */
const reportFields = z.strictObject({
  schemaVersion: z.literal(AGENT_CONTEXT_DIAGNOSTICS_SCHEMA_VERSION),
  runId: z.uuid(),
  startedAt: z.iso.datetime(),
  completedAt: z.iso.datetime(),
  durationMs: count,
  overall: z.enum(["passed", "warning", "failed"]),
  firstFailedCheck: checkId.nullable(),
  workspace: z.strictObject({
    id: label,
    name: safeString(1, 240),
    type: z.enum(["local", "remote"]),
    remoteType: z.enum(["opencode", "ombrelay"]).nullable(),
    engineConfigured: z.boolean(),
  }),
  checks: z
    .array(agentContextDiagnosticCheckRuntimeSchema)
    .length(AGENT_CONTEXT_DIAGNOSTIC_CHECK_IDS.length),
  agent: agentEvidence,
  mcps: z.array(mcpRow).max(MAX_MCP_ROWS),
  connect: z.strictObject({
    connectEnabled: z.boolean(),
    expectedBranch: z.enum(["cloud-active", "cloud-disconnected", "extensions-only"]),
    globalCloudMcpPresent: z.boolean(),
    selectedWorkspaceCloudMcpPresent: z.boolean(),
    crossWorkspaceSteeringDrift: z.boolean(),
  }),
  observedCloudToolIds: toolIds,
  ...observationSchema.shape,
  safety: safetyFlags,
});

/**
 * The types come from the schema, so a changed field shows up as a type error in the code that
 * builds reports.
 */
export type AgentContextDiagnosticsReport = z.output<typeof reportFields>;
export type DiagnosticCheck = AgentContextDiagnosticsReport["checks"][number];
export type McpRow = AgentContextDiagnosticsReport["mcps"][number];
export type RegistrationFailure = z.output<typeof registrationFailure>;
export type Registration = Pick<RegistrationFailure, "status" | "source" | "recordAgeMs">;
export type ToolPermission = z.output<typeof toolPermission>;

/**
 * The field schemas judge each value by itself, and these four compare values with one another.
 * The arguments of `demand` after the message are the path of the field at fault.
 */
export const agentContextDiagnosticsReportSchema = withRules(reportFields, (report, demand) => {
  judgeChecks(report, demand);
  judgeObservation(report, demand);
  judgeEngineClaims(report, demand);
  judgeCloudClaims(report, demand);
});

/** A skipped check counts for nothing. */
export function verdictOf(
  checks: DiagnosticCheck[],
): Pick<AgentContextDiagnosticsReport, "overall" | "firstFailedCheck"> {
  // Takes the first failure in the order given, and a failure outweighs any warning. With a
  // warning in second place and failures in ninth and twelfth, the verdict is `failed` and names
  // the ninth.
  const failed = checks.find(({ status }) => status === "failed");
  if (failed) return { overall: "failed", firstFailedCheck: failed.id };
  const hasWarning = checks.some(({ status }) => status === "warning");
  // A list of nothing but skipped checks ends as `passed`.
  return { overall: hasWarning ? "warning" : "passed", firstFailedCheck: null };
}

function judgeChecks(
  { checks, overall, firstFailedCheck }: AgentContextDiagnosticsReport,
  demand: Demand,
) {
  // This finds repeats only. Together with the fixed length and the closed set of ids, it means
  // that no check is missing.
  const isEachOnce = new Set(checks.map(({ id }) => id)).size === checks.length;
  demand(isEachOnce, "checks must contain each diagnostic check exactly once", "checks");
  for (const [index, { id }] of checks.entries()) {
    // Two swapped checks give two faults, one at each place.
    const isInPlace = id === AGENT_CONTEXT_DIAGNOSTIC_CHECK_IDS[index];
    demand(isInPlace, "checks must use canonical diagnostic order", "checks", index, "id");
  }
  // Worked out again with the exported function, so a report whose verdict disagrees with its own
  // checks is invalid.
  const verdict = verdictOf(checks);
  demand(overall === verdict.overall, "overall must match the highest-severity check", "overall");
  demand(
    firstFailedCheck === verdict.firstFailedCheck,
    "firstFailedCheck must identify the first failed check",
    "firstFailedCheck",
  );
}

function judgeEngineClaims(
  { checks, agent, mcps, safety }: AgentContextDiagnosticsReport,
  demand: Demand,
) {
  const wasRead = safety.engineApiReadPerformed;
  for (const [index, { id, status, evidenceKind }] of checks.entries()) {
    // Without a read, these two checks must be warnings with unavailable evidence, and even
    // `skipped` is refused. After a read, this loop asks nothing of them.
    if (wasRead || (id !== "engine-config" && id !== "engine-agent")) continue;
    const message =
      "engine config and agent checks require unavailable warnings when no engine API read ran";
    demand(status === "warning" && evidenceKind === "unavailable", message, "checks", index);
  }
  if (agent.evidenceSource === "effective-engine") {
    const observed = (wanted: string) =>
      checks.find(({ id, evidenceKind }) => id === wanted && evidenceKind === "observed");
    const requires = "effective engine evidence requires";
    demand(wasRead, `${requires} an engine API read`, "agent", "evidenceSource");
    // The configuration must have been observed and have passed. The agent check below need only
    // be observed, so it may have failed and the evidence still counts as the engine's.
    demand(
      observed("engine-config")?.status === "passed",
      `${requires} an observed engine configuration`,
      "checks",
    );
    demand(
      observed("engine-agent") !== undefined,
      `${requires} an observed agent response`,
      "checks",
    );
  } else {
    // Under `configured-intent`, a single row that cites the engine's configuration makes the
    // report invalid.
    const message = "engine configuration MCP sources require effective engine evidence";
    demand(!mcps.some(({ source }) => source === "engine.config"), message, "mcps");
  }
  const message =
    "engine bootstrap possibility must track whether an engine API read was attempted";
  // Holds both ways: a read without the flag is refused, and so is the flag without a read.
  demand(
    safety.engineBootstrapMayHaveRun === wasRead,
    message,
    "safety",
    "engineBootstrapMayHaveRun",
  );
}

function judgeCloudClaims(report: AgentContextDiagnosticsReport, demand: Demand) {
  const { checks, agent, mcps, safety, observedCloudToolIds } = report;
  if (!safety.cloudCatalogToolsListPerformed) {
    const message = "observed cloud tools require a completed cloud tools/list request";
    // With no request made, any tool id would be an unsupported claim, and the rules below don't
    // apply. When the flag is true, an empty list is accepted.
    demand(observedCloudToolIds.length === 0, message, "observedCloudToolIds");
    return;
  }
  const rails = mcps.filter(
    ({ name, source }) => name === OMBRELAY_CLOUD_MCP_NAME && source === "config.remote",
  );
  // One matching row is enough, whatever the others say. The probe's guard asks for the same
  // `connected` state before it sends.
  demand(
    rails.some(({ path, syncStatus }) => path !== null && syncStatus === "connected"),
    "cloud tools/list requires retained connected runtime Brivane Plenvo Console evidence",
    "mcps",
  );
  const policy = checks.find(({ id }) => id === "agent-connect-tool-permissions");
  // A warning isn't enough, nor is a policy read from configuration files alone. This mirrors
  // `admitProbe`, which refuses unless the engine itself has reported the policy.
  demand(
    agent.evidenceSource === "effective-engine" && policy?.status === "passed",
    "cloud tools/list requires observed effective agent policy that does not deny the candidate tool IDs",
    "safety",
    "cloudCatalogToolsListPerformed",
  );
}
