// Stores the evidence about the engine's MCP servers. It is dropped when the server stops, when the
// engine process that gave it exits, and when the connection that it came over changes.
import { digestOf } from "@ombrelay/foundation/values/secrets";
import type { EngineMcpServerState, WorkspaceEvidence } from "../../core/config/engine-findings.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import {
  engineAddress,
  resolveWorkspaceOpencodeConnection,
} from "../../core/engine-client/addresses.ts";
import { resolveOpencodeDirectory } from "../../core/engine-client/engine-folder.ts";

/**
 * The state that a caller captured earlier: null if there was none, undefined for the current
 * run's.
 */
export type HeldState = EngineMcpServerState | null | undefined;

export function beginEngineMcpServerState(config: ServerConfig): EngineMcpServerState {
  clearEvidence(config);
  const state: EngineMcpServerState = new Map();
  config.engineMcp = state;
  return state;
}

/** Call this when the run that the state belongs to ends. */
export function invalidateEngineMcpServerState(
  config: ServerConfig,
  state: EngineMcpServerState,
): void {
  if (config.engineMcp !== state) return;
  clearEvidence(config);
  config.engineMcp = undefined;
}

/** The current run's state; undefined if the caller holds the state of a finished run. */
export function activeEngineMcpServerState(
  config: ServerConfig,
  held?: HeldState,
): EngineMcpServerState | undefined {
  const active = config.engineMcp;
  return held === undefined || held === active ? active : undefined;
}

export function invalidateEngineMcpWorkspace(state: EngineMcpServerState, id: string): void {
  clearTimeout(state.get(id)?.deferredSync);
  state.delete(id);
}

function clearEvidence(config: ServerConfig): void {
  const state: EngineMcpServerState = config.engineMcp ?? new Map();
  for (const id of state.keys()) invalidateEngineMcpWorkspace(state, id);
}

/** `identity` differs for every engine process. It may hold credentials, so its digest is kept. */
export function registerTrustedOpencodeProcess(
  config: ServerConfig,
  engine: { baseUrl: string; identity: string; isAlive(): boolean },
): void {
  const origin = URL.parse(engine.baseUrl)?.origin;
  if (!origin || !engine.identity) {
    clearTrustedOpencodeProcess(config);
    return;
  }
  const identityHash = digestOf(engine.identity);
  const known = config.trustedEngine;
  if (known?.origin !== origin || known.identityHash !== identityHash) clearEvidence(config);
  config.trustedEngine = { origin, identityHash, isAlive: engine.isAlive };
}

/** With an identity, only while that engine is the trusted one: a newer one may have taken over. */
export function clearTrustedOpencodeProcess(config: ServerConfig, identity?: string): void {
  const known = config.trustedEngine;
  if (!known || (identity !== undefined && known.identityHash !== digestOf(identity))) return;
  config.trustedEngine = undefined;
  clearEvidence(config);
}

/** Which engine process serves the workspace; none unless it is the trusted one and still runs. */
export function trustedOpencodeProcessIdentity(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): string | undefined {
  const trusted = config.trustedEngine;
  if (trusted && !trusted.isAlive()) {
    clearTrustedOpencodeProcess(config);
    return undefined;
  }
  const connection = engineMcpConnection(config, workspace);
  return connection && connection.address.origin === trusted?.origin
    ? trusted.identityHash
    : undefined;
}

/**
 * The URL and credentials for registering MCP servers; undefined without a valid engine address.
 */
export function engineMcpConnection(config: ServerConfig, workspace: WorkspaceInfo) {
  const { baseUrl, authHeader } = resolveWorkspaceOpencodeConnection(config, workspace);
  try {
    const address = engineAddress(baseUrl, "/mcp", resolveOpencodeDirectory(workspace));
    return { address, authHeader, identity: digestOf(JSON.stringify([address, authHeader])) };
  } catch {
    return undefined;
  }
}

/** The workspace's evidence, reset when its connection has changed. */
export function engineMcpEvidence(
  config: ServerConfig,
  held: HeldState,
  workspace: WorkspaceInfo,
): WorkspaceEvidence | undefined {
  const state = activeEngineMcpServerState(config, held);
  if (!state) return undefined;
  const connectionIdentity = engineMcpConnection(config, workspace)?.identity;
  const known = state.get(workspace.id);
  if (known && known.connectionIdentity === connectionIdentity) return known;

  invalidateEngineMcpWorkspace(state, workspace.id);
  if (!connectionIdentity) return undefined;
  const evidence: WorkspaceEvidence = {
    connectionIdentity,
    registrations: new Map(),
    signIns: new Map(),
  };
  state.set(workspace.id, evidence);
  return evidence;
}
