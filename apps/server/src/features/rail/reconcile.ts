// Brings a rail entry into everything that needs it: checks it, stores it, registers it with the
// engine and waits for the connection. A failure is never thrown: it is in the health report.
import { setTimeout as wait } from "node:timers/promises";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { sanitizeDiagnosticValue } from "../../agent/connectors/diagnostic-text.ts";
import {
  type RailCandidates,
  type RailEntry,
  readRailCandidates,
} from "../../agent/connectors/rail-address.ts";
import { createWorkspaceOpencodeClient } from "../../core/engine-client/client.ts";
import { OMBRELAY_CLOUD_MCP_NAME as NAME } from "../../core/state/rail-origin.ts";
import { refreshEngineMcpRegistrationFromLiveStatus } from "../../engine/connectors/mcp-evidence.ts";
import { syncRuntimeMcpToOpencodeEngine } from "../../engine/connectors/mcp-registration.ts";
import { normalizeCloudMcpConfig, strictCloudMcpDesiredConfigProblem } from "./desired/entry.ts";
import { calculateCloudMcpDesiredRevision, extractDesiredMetadata } from "./desired/metadata.ts";
import { type CloudMcpDesiredState, persistDesiredConfig } from "./desired/stored.ts";
import { registrationFailure } from "./health/engine-failures.ts";
import { readMcpStatus, withEngineProbeTimeout } from "./health/engine-reads.ts";
import { type CloudMcpFailure, phaseFromFailure } from "./health/failure.ts";
import {
  type CloudMcpHealth,
  missingEngineFailure,
  type RailTarget,
  readOmbrelayCloudMcpHealth,
} from "./health/report.ts";
import { statusFailure } from "./health/status-failures.ts";
import { describeTransportError } from "./health/transport-error.ts";

const POLL_DELAYS_MS = [0, 250, 750, 1500, 3000];
/** The engine never retries a connection, so waiting doesn't change these. */
const FINAL_STATUSES = ["disabled", "needs_auth", "needs_client_registration", "failed"];

const probedHealth = (target: RailTarget) => readOmbrelayCloudMcpHealth({ ...target, probe: true });

type Options = {
  /** Where the entry comes from. It is stored only while the stored ones are still those. */
  read?: RailCandidates;
  /** The engine was just given it with the other servers. Another connection would cut off its calls. */
  isRegistered?: boolean;
};

export async function reconcileOmbrelayCloudMcp(
  target: RailTarget,
  body: Record<string, unknown>,
  { read, isRegistered }: Options = {},
): Promise<CloudMcpHealth> {
  const { config, workspace, delivery } = target;
  const entry = normalizeCloudMcpConfig(body.config ?? body);
  const problem = strictCloudMcpDesiredConfigProblem(entry, config);
  if (problem) return healthWithFailure(target, problem);

  const metadata = extractDesiredMetadata(body, entry);
  const revision = calculateCloudMcpDesiredRevision(entry, metadata);
  const desired = { entry, metadata, revision };
  // Whoever stored the newer entry delivers it.
  if (!(await persistDesiredConfig(config, desired, read))) return probedHealth(target);

  delivery.markDesired(revision, metadata);
  // The engine gets the entry with the other servers once work begins in the project.
  if (!config.engineInstances.has(workspace)) return probedHealth(target);
  const failure = missingEngineFailure(target) ?? (await deliver(target, desired, isRegistered));
  if (failure) {
    delivery.markFailed(revision, failure);
    return healthWithFailure(target, failure);
  }
  delivery.markReady(revision);
  return probedHealth(target);
}

async function deliver(
  target: RailTarget,
  { entry, revision }: CloudMcpDesiredState,
  isRegistered = false,
) {
  const { config, workspace, delivery } = target;
  delivery.markRegistering(revision);
  if (!isRegistered) {
    const options = { onlyNames: [NAME], throwOnFailure: false };
    const { failures } = await syncRuntimeMcpToOpencodeEngine(config, workspace, options);
    if (failures.length > 0) return registrationFailure(failures);
  }
  return (await pollConnected(target, entry)) ?? (await probedHealth(target)).firstFailure;
}

async function pollConnected({ config, workspace }: RailTarget, entry: RailEntry) {
  const engine = createWorkspaceOpencodeClient(config, workspace);
  let last: CloudMcpFailure | null = null;
  for (const delayMs of POLL_DELAYS_MS) {
    await wait(delayMs);
    const read = await readMcpStatus(engine);
    const rail = read.failure ? undefined : read.data.get(NAME);
    if (rail)
      refreshEngineMcpRegistrationFromLiveStatus(config, workspace, NAME, entry, rail.status);
    if (rail?.status === "connected") return null;
    last = read.failure ?? statusFailure(rail);
    if (rail && FINAL_STATUSES.includes(rail.status)) break;
  }
  return last;
}

async function healthWithFailure(
  target: RailTarget,
  firstFailure: CloudMcpFailure,
): Promise<CloudMcpHealth> {
  const health = await probedHealth(target);
  return {
    ...health,
    phase: phaseFromFailure(firstFailure),
    usable: false,
    usableByCurrentModel: health.tools.providerProjection.checked ? false : null,
    firstFailure,
  };
}

/** Reconciles the stored entry again. */
export async function reconcilePersistedOmbrelayCloudMcp(
  target: RailTarget,
  trigger: string,
  options: Pick<Options, "isRegistered"> = {},
) {
  const read = await readRailCandidates(target.config);
  if (!read.record) return readOmbrelayCloudMcpHealth(target);
  return reconcileOmbrelayCloudMcp(target, { config: read.record, trigger }, { ...options, read });
}

/** Makes the engine drop its connection to the rail and connect afresh. */
export async function refreshOmbrelayCloudMcpEngine(target: RailTarget, given?: string) {
  const begun = { trigger: given?.trim() || "engine-refresh", startedAt: new Date().toISOString() };
  const times = () => ({ ...begun, finishedAt: new Date().toISOString() });
  if (!(await readRailCandidates(target.config)).record) {
    const health = await probedHealth(target);
    const refresh = { performed: false, reason: "desired_missing", ...times(), steps: [] };
    return { refresh, health };
  }

  const disconnecting = steadyNow();
  const disconnected = stepSince(disconnecting, "engine_disconnect", await disconnect(target));
  const reapplying = steadyNow();
  const health = await reconcilePersistedOmbrelayCloudMcp(target, begun.trigger);
  const first = health.firstFailure;
  const reapplied = stepSince(
    reapplying,
    "reapply",
    first && { code: first.code, stage: first.stage },
  );
  return { refresh: { performed: true, ...times(), steps: [disconnected, reapplied] }, health };
}

/** `detail` is why the step failed, or null. */
const stepSince = (began: number, step: "engine_disconnect" | "reapply", detail: unknown) => ({
  step,
  ok: detail === null,
  latencyMs: steadyNow() - began,
  ...(detail !== null && { detail }),
});

/** Returns why it failed, or null. */
async function disconnect({ config, workspace }: RailTarget): Promise<unknown> {
  const { mcp } = createWorkspaceOpencodeClient(config, workspace);
  const { error, response } = await withEngineProbeTimeout((signal) =>
    mcp.disconnect({ name: NAME }, signal),
  );
  if (!response) return describeTransportError(error);
  return response.ok ? null : sanitizeDiagnosticValue({ status: response.status, error });
}
