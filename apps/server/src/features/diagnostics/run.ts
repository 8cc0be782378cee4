// Builds the report on whether a project's agent is set up to use the organisation's rail.
import { randomUUID } from "node:crypto";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { checksOf } from "./checks/checks.ts";
import { type Evidence, gatherEvidence, type Sources } from "./evidence.ts";
import { mcpRowsOf } from "./mcp-evidence.ts";
import {
  AGENT_CONTEXT_DIAGNOSTICS_SCHEMA_VERSION,
  type AgentContextDiagnosticsReport,
  agentContextDiagnosticsReportSchema,
  verdictOf,
} from "./report-schema.ts";
import { agentContextDiagnosticsRequestSchema } from "./request-schema.ts";
import { safeText } from "./safe-text.ts";

/**
 * Trouble with the engine, the stored state or the rail is a finding of the report. It throws only
 * for an invalid request, an aborted signal, or a report that breaks its schema.
 */
export async function runAgentContextDiagnostics(
  input: Sources & { request: unknown },
): Promise<AgentContextDiagnosticsReport> {
  const request = agentContextDiagnosticsRequestSchema.parse(input.request);
  input.signal?.throwIfAborted();
  const startedAt = new Date().toISOString();
  const began = steadyNow();
  const runId = randomUUID();
  const evidence = await gatherEvidence(input, request, runId);
  const completedAt = new Date().toISOString();

  const { workspace, engine, cloudProbe } = evidence;
  const checks = checksOf(evidence);
  return agentContextDiagnosticsReportSchema.parse({
    schemaVersion: AGENT_CONTEXT_DIAGNOSTICS_SCHEMA_VERSION,
    runId,
    startedAt,
    completedAt,
    durationMs: steadyNow() - began,
    ...verdictOf(checks),
    workspace: {
      id: safeText(workspace.id, 160, "unknown-workspace"),
      name: safeText(workspace.name, 240, "Unnamed workspace"),
      type: workspace.workspaceType,
      remoteType: workspace.remoteType,
      engineConfigured: engine.isConfigured,
    },
    checks,
    agent: agentEvidenceOf(evidence),
    mcps: mcpRowsOf(evidence.inventory.items),
    connect: evidence.connect.facts,
    observedCloudToolIds: cloudProbe.toolIds,
    organizationConnectionsProbe: request.organizationConnectionsProbe,
    // The ids are safe as they are: the request's schema allows only ASCII in them.
    organizationConnections: request.organizationConnections.map((row) => ({
      ...row,
      name: safeText(row.name, 160, "Unnamed connection"),
    })),
    safety: {
      diagnosticsWorkspaceRuntimeConfigurationReadOnly: true,
      cloudCatalogToolsListPerformed: cloudProbe.toolsListPerformed,
      directNonCloudMcpFetchPerformed: false,
      directMcpToolCallPerformed: false,
      directProviderOperationPerformed: false,
      directConfigurationMutationPerformed: false,
      directEphemeralCredentialMintPerformed: false,
      engineApiReadPerformed: engine.wasAsked,
      engineBootstrapMayHaveRun: engine.wasAsked,
      engineBootstrapSideEffectsInspected: false,
      authSessionActivityMayBeRecorded: true,
      tokenValuesIncluded: false,
      authorizationHeaderValuesIncluded: false,
      credentialValuesIncluded: false,
      rawPromptsIncluded: false,
      providerResponsesIncluded: false,
      stackTracesIncluded: false,
      rawEngineErrorsIncluded: false,
      secretBearingUrlsIncluded: false,
      inputStrictlyValidated: true,
    },
  } satisfies AgentContextDiagnosticsReport);
}

function agentEvidenceOf(evidence: Evidence): AgentContextDiagnosticsReport["agent"] {
  const {
    engine: { snapshot },
    runtime: { expected },
    prompt,
    policy,
    plugins,
  } = evidence;
  return {
    evidenceSource: snapshot ? "effective-engine" : "configured-intent",
    defaultAgent: safeText(snapshot ? snapshot.defaultAgent : expected.default_agent, 160) || null,
    configuredOmbrelayAgent: {
      state: snapshot && !snapshot.appAgent ? "missing" : "present",
      mode: snapshot?.appAgent?.mode ?? expected.agent.ombrelay.mode,
      prompt: prompt.digest,
      connectToolPermissions: policy.permissions,
    },
    pluginLabels: plugins.labels,
  };
}
