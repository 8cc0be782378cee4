// Joins a diagnostics run to this server's engine, its registrations and the rail.
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import {
  createWorkspaceOpencodeClient,
  unwrapOpencodeResult,
} from "../../core/engine-client/client.ts";
import { ApiError } from "../../core/http/errors.ts";
import { loopbackFetch } from "../../core/http/outbound.ts";
import { inspectEngineMcpRegistrationInState } from "../../engine/connectors/mcp-evidence.ts";
import { createAgentDiagnosticsEngineFetch } from "./engine-snapshot.ts";
import { createCloudCatalogProbe } from "./probe/probe.ts";
import { agentContextDiagnosticsRequestSchema } from "./request-schema.ts";
import { runAgentContextDiagnostics } from "./run.ts";

/**
 * Counted from the start of the timer in `run`, once the request has been parsed.
 */
const RUN_DEADLINE_MS = 24_000;

/**
 * The cloud probe and the engine fetch are made once and shared by the runs of this object. The
 * client, the deadline and its timer belong to a single run.
 */
export function createDiagnostics(config: ServerConfig) {
  const { probeOmbrelayCloudCatalog } = createCloudCatalogProbe();
  const fetch = createAgentDiagnosticsEngineFetch(loopbackFetch);

  return {
    async run(workspace: WorkspaceInfo, body: unknown, clientLeft: AbortSignal) {
      // safeParse doesn't throw: `data` is undefined when the body doesn't fit the schema.
      const { data: request } = agentContextDiagnosticsRequestSchema.safeParse(body);
      if (!request) {
        // Without details: an issue could repeat the secret that the request was refused for.
        const message = "Agent diagnostics request is invalid";
        throw new ApiError(400, "invalid_agent_diagnostics_request", message);
      }
      const client = createWorkspaceOpencodeClient(config, workspace, { fetch });
      // The run's signal joins two sources, the caller leaving and this deadline, and whichever
      // aborts first counts. The timer is cleared when the run settles, successfully or not, so it
      // doesn't stay pending for the rest of the 24 seconds.
      const deadline = new AbortController();
      const timer = setTimeout(() => deadline.abort(), RUN_DEADLINE_MS);
      return runAgentContextDiagnostics({
        config,
        workspace,
        request,
        signal: AbortSignal.any([clientLeft, deadline.signal]),
        probeOmbrelayCloudCatalog,
        inspectRegistration: (name, entry) =>
          inspectEngineMcpRegistrationInState(config, undefined, workspace, name, entry),
        // Both reads start at once under the run's signal. If either rejects, the inspection
        // rejects too, so there is no answer with only half of the engine's state.
        async inspectEffectiveEngine(signal) {
          const reads = await Promise.all([client.config.get(signal), client.app.agents(signal)]);
          return {
            config: unwrapOpencodeResult(reads[0], "/config"),
            agents: unwrapOpencodeResult(reads[1], "/agent"),
          };
        },
      }).finally(() => clearTimeout(timer));
    },
  };
}
