// Registers MCP servers with the running engine. Its configuration file names them too, but the
// engine reads that only at a start or a reload.
import { setTimeout as wait } from "node:timers/promises";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { localMcpEnvironment } from "../../agent/environment/engine-environment.ts";
import type {
  EngineMcpRegistration,
  EngineMcpSyncFailure,
} from "../../core/config/engine-findings.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { createWorkspaceOpencodeClient } from "../../core/engine-client/client.ts";
import { resolveOpencodeDirectory } from "../../core/engine-client/engine-folder.ts";
import { ApiError } from "../../core/http/errors.ts";
import { createServerLogger } from "../../core/http/server-log.ts";
import { readStoredOrgControls } from "../../core/state/app-rows.ts";
import { readRuntimeOpencodeConfig, runtimeMcpMap } from "../../core/state/engine-record.ts";
import { orgControlOffServers } from "../../core/state/organisation-controls.ts";
import { OMBRELAY_CLOUD_MCP_NAME, withoutUnvouchedRail } from "../../core/state/rail-origin.ts";
import { buildOmbrelayRuntimeConfigObject } from "../configuration/file.ts";
import { engineMcpEntries } from "../configuration/render.ts";
import { recordEngineMcpSyncResult } from "./mcp-evidence.ts";
import {
  ENGINE_MCP_CALL_TIMEOUT_MS,
  engineMcpDeferredSyncDelayMs,
  hasRetryableMcpSyncFailure,
  postMcpEntryWithRetry,
} from "./mcp-push.ts";
import {
  activeEngineMcpServerState,
  engineMcpConnection,
  engineMcpEvidence,
  type HeldState,
  trustedOpencodeProcessIdentity,
} from "./mcp-server-state.ts";
import { readMcpSignInDigests } from "./mcp-sign-ins.ts";

export type EngineMcpSyncResult = {
  status: "ok" | "failed" | "skipped";
  /** The servers that the engine was told of, in order. */
  syncedNames: string[];
  failures: EngineMcpSyncFailure[];
};

type SyncOptions = {
  /** Only these servers; all of them unless given. */
  onlyNames?: readonly string[];
  /** False to return failures in the result instead of throwing. */
  throwOnFailure?: boolean;
  serverState?: HeldState;
  /** Set for the one deferred retry, which schedules no further retry. */
  deferred?: boolean;
};

/**
 * Registers the servers side by side. One that stays silent isn't waited for any longer, and counts
 * as taken until the engine says otherwise. A project in which nothing has been done is skipped: its
 * engine will read them in the file.
 */
export async function syncRuntimeMcpToOpencodeEngine(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  { onlyNames, throwOnFailure = true, serverState, deferred = false }: SyncOptions = {},
): Promise<EngineMcpSyncResult> {
  const state = activeEngineMcpServerState(config, serverState) ?? null;
  const processIdentity = trustedOpencodeProcessIdentity(config, workspace);
  const evidence = engineMcpEvidence(config, state, workspace);
  clearTimeout(evidence?.deferredSync);
  const connection = engineMcpConnection(config, workspace);
  if (!connection || !config.engineInstances.has(workspace)) {
    return { status: "skipped", syncedNames: [], failures: [] };
  }

  const { address, authHeader, identity: connectionIdentity } = connection;
  const headers: Record<string, string> = authHeader ? { authorization: authHeader } : {};
  const { entries, posted } = await readEntries(config, onlyNames);
  const readingSignIns = readMcpSignInDigests(config);

  function conclude(registrations: EngineMcpRegistration[], replace: boolean) {
    const concerned = replace
      ? entries
      : Object.fromEntries(registrations.map(({ name }) => [name, entries[name]]));
    const result = { connectionIdentity, processIdentity, registrations, replace };
    recordEngineMcpSyncResult(config, state, workspace, { ...result, entries: concerned });
    const failures = registrations.flatMap(({ failure }) => failure ?? []);
    if (failures.length === 0) return failures;

    const failedNames = failures.map(({ name }) => name);
    if (!deferred && hasRetryableMcpSyncFailure(failures)) {
      const again = { state, connectionIdentity, onlyNames: failedNames };
      scheduleDeferredEngineMcpSync(config, workspace, again);
    }
    const message = `Engine MCP sync failed for workspace ${workspace.id}: ${failedNames.join(", ")}`;
    const attributes = {
      "workspace.id": workspace.id,
      "mcp.failed": failedNames,
      "mcp.failure.message": failures[0]?.message,
    };
    createServerLogger(config).logFailure("warn", message, attributes);
    return failures;
  }

  /** A reload begins anew, and registers each server again. */
  const isCurrent = () => engineMcpEvidence(config, state, workspace) === evidence;
  const answers: Promise<unknown>[] = [];
  const registering = mapBounded(Object.entries(posted), async ([name, entry]) => {
    const rail = name === OMBRELAY_CLOUD_MCP_NAME ? config.rail : undefined;
    const onPost = (isAccepted: boolean) => rail?.recordRegistrationPost(workspace, isAccepted);
    const isProgram = fieldsOf(entry)["type"] === "local";
    const { patienceMs, end } = config.mcpTries.begin(name, { isProgram });
    const registered = postMcpEntryWithRetry(address, headers, name, entry, onPost);
    answers.push(registered);
    void registered.then((registration) => isCurrent() && end(registration));
    const onTimeout = () => {
      void registered.then((late) => isCurrent() && conclude([late], false));
      return { name };
    };
    return firstOf(registered, { ms: patienceMs, onTimeout });
  });
  const replace = onlyNames === undefined;
  if (evidence && (replace || evidence.registered)) {
    const { registered, answered } = evidence;
    evidence.registered = registering.then(() => registered);
    evidence.answered = registering.then(() => Promise.all([answered, ...answers]));
  }
  const registrations = await registering;
  const signInOf = await readingSignIns;
  for (const name of Object.keys(posted)) evidence?.signIns.set(name, signInOf(name));

  const syncedNames = Object.keys(entries);
  const failures = replace || syncedNames.length > 0 ? conclude(registrations, replace) : [];
  if (failures.length === 0) {
    return { status: syncedNames.length > 0 ? "ok" : "skipped", syncedNames, failures };
  }
  if (throwOnFailure) {
    const listed = failures.map(({ name }) => name).join(", ");
    const message = `Failed to register MCPs with the engine: ${listed}`;
    throw new ApiError(502, "opencode_mcp_sync_failed", message, { failures });
  }
  return { status: "failed", syncedNames, failures };
}

/** The servers as they are stored, and as the engine's configuration file has them. */
async function readEntries(config: ServerConfig, onlyNames: readonly string[] | undefined) {
  const record = withoutUnvouchedRail(config, await readRuntimeOpencodeConfig(config));
  const entries = Object.fromEntries(
    Object.entries(runtimeMcpMap(record)).filter(([name]) => onlyNames?.includes(name) ?? true),
  );
  const environment = localMcpEnvironment(serverRoots({ configPath: config.configPath }));
  const switchedOff = [
    ...orgControlOffServers(await readStoredOrgControls(config)),
    ...config.mcpTries.firstStarts.keys(),
  ];
  return { entries, posted: engineMcpEntries(entries, environment, switchedOff) };
}

type Deferred = Pick<SyncOptions, "onlyNames"> & { state: HeldState; connectionIdentity: string };

/** Tries once more, later: an engine that was just started or reloaded may be busy until then. */
function scheduleDeferredEngineMcpSync(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  { state, connectionIdentity, onlyNames }: Deferred,
): void {
  const evidence = engineMcpEvidence(config, state, workspace);
  if (evidence?.connectionIdentity !== connectionIdentity) return;

  const tryAgain = async () => {
    // The connection may have changed, or another sync succeeded.
    const isNeeded = engineMcpEvidence(config, state, workspace) === evidence;
    if (!isNeeded || evidence.sync?.status === "ok") return;
    const { log, logFailure } = createServerLogger(config);
    const attributes = { "workspace.id": workspace.id };
    log("info", `Running deferred engine MCP sync for workspace ${workspace.id}.`, attributes);
    const options = { onlyNames, throwOnFailure: false, serverState: state, deferred: true };
    try {
      await syncRuntimeMcpToOpencodeEngine(config, workspace, options);
    } catch (error) {
      logFailure("warn", `Deferred engine MCP sync failed for workspace ${workspace.id}.`, {
        ...attributes,
        "mcp.failure.code": "deferred_runtime_mcp_sync_failed",
        "mcp.failure.message": messageOf(error),
      });
    }
  };
  clearTimeout(evidence.deferredSync);
  evidence.deferredSync = setTimeout(tryAgain, engineMcpDeferredSyncDelayMs());
}

/** For an engine that was just started. One pass serves every workspace. Never throws. */
export async function syncRuntimeMcpToEngineAtStartup(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<void> {
  const count = config.workspaces.length;
  createServerLogger(config).log(
    "info",
    `Runtime MCP startup sync: one pass for the app record (booted in workspace ${workspace.id}; ${count} workspace(s) share it).`,
    { "workspace.id": workspace.id, "mcp.trigger": "startup", "workspace.count": count },
  );
  try {
    await syncRuntimeMcpToOpencodeEngine(config, workspace);
  } catch (error) {
    logRuntimeMcpSyncError(config, workspace, "startup", error);
  }
  await config.rail?.reconcile(workspace, "startup");
}

export function logRuntimeMcpSyncError(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  trigger: "startup" | "engine_reload",
  error: unknown,
): void {
  const message = `Runtime MCP ${trigger} sync crashed for workspace ${workspace.id}.`;
  createServerLogger(config).logFailure("error", message, {
    "workspace.id": workspace.id,
    "mcp.trigger": trigger,
    "mcp.failure.code": "runtime_mcp_sync_exception",
    "mcp.failure.message": messageOf(error),
  });
}

/** The longest wait for the engine's list, which may take as long as a silent server. */
const LONGEST_LIST_WAIT_MS = 500;

/**
 * Call it before a chat begins to work. Left to itself, the engine would hold up the first messages
 * of a project for a silent server, and never try again to connect one that failed: a program may
 * have ended, been missing, or lacked its network. The same goes for one whose sign-in had expired, after
 * the member has signed in again in another project. Never rejects.
 */
export async function connectMcpServers(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<void> {
  // What another engine is given is up to whoever started it.
  if (!trustedOpencodeProcessIdentity(config, workspace)) return;
  config.engineInstances.note("/mcp", resolveOpencodeDirectory(workspace));
  const connect = (onlyNames?: string[]) =>
    syncRuntimeMcpToOpencodeEngine(config, workspace, { onlyNames, throwOnFailure: false });
  try {
    await (engineMcpEvidence(config, undefined, workspace)?.registered ?? connect());
    const states = await readStates(config, workspace);
    const namesOf = (status: string) =>
      Object.entries(states).flatMap(([name, state]) =>
        fieldsOf(state)["status"] === status ? name : [],
      );
    const due = [
      ...namesOf("failed").filter(config.mcpTries.isDue),
      ...(await signedInAnew(config, workspace, namesOf("needs_auth"))),
    ];
    if (due.length > 0) await connect(due);
  } catch (error) {
    console.warn(`[connectors] could not connect those of ${workspace.id}:`, messageOf(error));
  }
}

/**
 * The rail's token lives for minutes, so a start mostly finds an expired one. The window replaces it
 * within this time, which is given to it here.
 */
const RAIL_RENEWAL_MS = 3000;
const RAIL_LOOK_MS = 100;

async function readStates(config: ServerConfig, workspace: WorkspaceInfo) {
  const { mcp } = createWorkspaceOpencodeClient(config, workspace);
  const until = steadyNow() - config.mcpTries.sinceTry(OMBRELAY_CLOUD_MCP_NAME) + RAIL_RENEWAL_MS;
  for (;;) {
    const listed = await firstOf(mcp.status(), { ms: LONGEST_LIST_WAIT_MS });
    const states = fieldsOf(listed?.data);
    const rail = String(fieldsOf(states[OMBRELAY_CLOUD_MCP_NAME])["status"]);
    const isToCome = ["connecting", "failed", "needs_auth"].includes(rail);
    if (!isToCome || steadyNow() >= until) return states;
    await wait(RAIL_LOOK_MS);
  }
}

/** The longest that unattended work waits for a connector, as long as the engine does. */
const LONGEST_UNATTENDED_WAIT_MS = 60_000;

/**
 * Call it after `connectMcpServers` for work at which nobody is there to ask again: a program that is
 * slow to start, as after a night, is worth the wait.
 */
export async function waitForSlowMcpServers(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<void> {
  const answered = engineMcpEvidence(config, undefined, workspace)?.answered;
  if (answered) await firstOf(answered, { ms: LONGEST_UNATTENDED_WAIT_MS });
}

/** Those for which there is another sign-in than when they were last handed over. */
async function signedInAnew(config: ServerConfig, workspace: WorkspaceInfo, names: string[]) {
  if (names.length === 0) return [];
  const signInOf = await readMcpSignInDigests(config);
  const used = engineMcpEvidence(config, undefined, workspace)?.signIns;
  return names.filter((name) => signInOf(name) !== undefined && signInOf(name) !== used?.get(name));
}

/** Stops a removed server's tools at once. */
export async function disconnectMcpFromOpencodeEngine(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  if (!engineMcpConnection(config, workspace)) return;
  const { mcp } = createWorkspaceOpencodeClient(config, workspace);
  const limit = AbortSignal.timeout(ENGINE_MCP_CALL_TIMEOUT_MS);
  const { error, response } = await mcp.disconnect({ name }, limit);
  if (response?.ok) return;
  if (!response) throw error;
  const message = `Failed to disconnect MCP ${name} from the engine`;
  const details = { status: response.status, body: error };
  throw new ApiError(502, "opencode_mcp_disconnect_failed", message, details);
}

/** The names of the MCP servers in the engine's configuration. */
export async function engineMcpServers(config: ServerConfig): Promise<string[]> {
  const { mcp } = await buildOmbrelayRuntimeConfigObject(config);
  return Object.keys(mcp);
}
