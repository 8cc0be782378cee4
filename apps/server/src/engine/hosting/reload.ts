// Reloads the running engine: makes it drop its state and read the current settings, then checks
// again what it has loaded.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { createJobQueue, type JobQueue } from "@ombrelay/foundation/async/job-queue";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { findWorkspace } from "@ombrelay/foundation/workspaces/ids";
import type { ManagedEngineState, ServerConfig } from "../../core/config/server-config.ts";
import { isProject, type WorkspaceInfo } from "../../core/config/workspace-info.ts";
import {
  engineAddress,
  resolveWorkspaceOpencodeConnection,
} from "../../core/engine-client/addresses.ts";
import {
  assertEngineCanWorkIn,
  parseOpencodeErrorBody,
  resolveOpencodeDirectory,
} from "../../core/engine-client/engine-folder.ts";
import { engineStateAfterNoAnswer } from "../../core/engine-client/restarts.ts";
import { ApiError } from "../../core/http/errors.ts";
import { loopbackFetch } from "../../core/http/outbound.ts";
import { ombrelayRuntimeConfigFilePath } from "../configuration/file.ts";
import { noteEngineRebuilt } from "../configuration/offered-artifacts.ts";
import { keepWrittenEngineConfigs } from "../configuration/written-versions.ts";
import {
  logRuntimeMcpSyncError,
  syncRuntimeMcpToOpencodeEngine,
} from "../connectors/mcp-registration.ts";
import {
  activeEngineMcpServerState,
  invalidateEngineMcpWorkspace,
} from "../connectors/mcp-server-state.ts";
import { runsManagedEngine } from "./folders.ts";
import {
  assertEngineIsolated,
  ENGINE_FIRST_ANSWER_WAIT_MS,
  EngineIsolationError,
  readOurEngineConfig,
} from "./isolation.ts";
import { ENGINE_ANSWER_WAIT_MS, type EngineQuestions } from "./loaded-by-engine.ts";
import { refreshEngineInputs } from "./managed-engine.ts";

type ReloadOptions = {
  /** Every folder the engine has open, not only the workspace's. */
  everyFolder?: boolean;
};

type Reloads = {
  jobs: JobQueue;
  /** The newest reload, as long as it hasn't started. */
  waiting?: Promise<void>;
};

export type ReloadEngine = ReturnType<typeof createEngineReload>;

export function createEngineReload(config: ServerConfig) {
  const reloadsOf = new Map<string, Reloads>();
  const turns = createJobQueue();

  /** At most one reload runs and one waits. All callers in the meantime share the waiting one. */
  return (workspace: WorkspaceInfo, options: ReloadOptions = {}): Promise<void> => {
    const key = `${options.everyFolder ? "every folder" : "one folder"} ${workspace.id}`;
    const reloads = reloadsOf.get(key) ?? { jobs: createJobQueue() };
    reloadsOf.set(key, reloads);
    reloads.waiting ??= reloads.jobs.run(() => {
      reloads.waiting = undefined;
      return reloadOnce(config, workspace, { ...options, turns });
    });
    return reloads.waiting;
  };
}

async function reloadOnce(
  config: ServerConfig,
  asked: WorkspaceInfo,
  { everyFolder, turns }: ReloadOptions & { turns: JobQueue },
): Promise<void> {
  // While the reload waited, another engine may have taken over at another address.
  const workspace = findWorkspace(config.workspaces, asked.id) ?? asked;
  const { baseUrl, authHeader } = resolveWorkspaceOpencodeConnection(config, workspace);
  // An engine that this server doesn't manage gets neither the folder rebuild nor the isolation
  // check.
  const isManaged = runsManagedEngine(config) && baseUrl === config.opencodeBaseUrl;
  if (isManaged) refuseUnlessRunning(config.managedEngineState?.());
  // The check of what was loaded has the engine build the project's instance anew.
  if (isProject(workspace)) await assertEngineCanWorkIn(workspace.path);
  const held = isManaged ? config.managedEngine?.() : undefined;
  const state = activeEngineMcpServerState(config) ?? null;
  if (state) invalidateEngineMcpWorkspace(state, workspace.id);
  const directory = resolveOpencodeDirectory(workspace);
  const address = buildOpencodeReloadUrl(baseUrl, directory, everyFolder);

  async function disposeAndRecheck() {
    if (isManaged) await refreshEngineInputs(config);
    const { configRoot } = serverRoots({ configPath: config.configPath }).engine;
    const forgetVersions = keepWrittenEngineConfigs(
      ombrelayRuntimeConfigFilePath(config),
      configRoot,
    );
    try {
      // To drop what isn't there, the engine would first build it.
      const isThere = everyFolder || config.engineInstances.has(workspace);
      const disposed = isThere ? dispose(address, authHeader) : undefined;
      await disposed?.catch(async (error: unknown) => {
        if (error instanceof ApiError) throw error;
        if (isManaged) refuseUnlessRunning(await engineStateAfterNoAnswer(config));
        throw engineUnreachableError(baseUrl, error);
      });
      if (isManaged) await recheck(config, { baseUrl, authorization: authHeader, directory }, held);
    } finally {
      forgetVersions();
    }
  }
  await (isManaged ? inTurn(turns, disposeAndRecheck) : disposeAndRecheck());

  const { rail } = config;
  rail?.markOmbrelayCloudMcpStale(workspace);
  await noteEngineRebuilt(config);
  const registered = syncRuntimeMcpToOpencodeEngine(config, workspace, {
    serverState: state,
  }).catch((error) => logRuntimeMcpSyncError(config, workspace, "engine_reload", error));
  void registered.then(() => rail?.reconcile(workspace, "engine_reload"));
  // The member's next message waits for the reload. A server that is silent comes later.
  await firstOf(registered, { ms: LONGEST_REGISTRATION_WAIT_MS });
}

/** The longest that a member's message waits for the connectors. */
const LONGEST_REGISTRATION_WAIT_MS = 5000;

/** An engine may load for minutes, or hang on one project's folder; the others then go ahead. */
const LONGEST_TURN_MS = 10_000;

/**
 * All projects share the engine's folders, and each reload replaces them. An engine that is reading
 * them for another project at that moment would fail, or miss skills.
 */
async function inTurn(turns: JobQueue, reload: () => Promise<void>): Promise<void> {
  let running: Promise<void> | undefined;
  await turns.run(() => {
    running = reload();
    return firstOf(running, { ms: LONGEST_TURN_MS });
  });
  await running;
}

/** `held` is the engine that was asked to reload. It exists only under supervision. */
async function recheck(
  config: ServerConfig,
  engine: EngineQuestions,
  held: ReturnType<NonNullable<ServerConfig["managedEngine"]>> | undefined,
): Promise<void> {
  const ourConfigFile = ombrelayRuntimeConfigFilePath(config);
  config.engineInstances.note("/config", engine.directory);
  try {
    await assertEngineIsolated({
      ...engine,
      roots: serverRoots({ configPath: config.configPath }),
      ourConfig: await readOurEngineConfig(ourConfigFile),
      ourConfigFile,
      isAlive: held?.isAlive,
      waitMs: ENGINE_FIRST_ANSWER_WAIT_MS,
    });
  } catch (error) {
    if (!(error instanceof EngineIsolationError)) throw error;
    const { message, reasons, unanswered } = error;
    if (!unanswered) {
      await config.stopManagedEngine?.();
      throw new ApiError(409, "engine_not_isolated", message, { reasons });
    }
    if (!held) throw engineUnreachableError(engine.baseUrl, error);
    held.restart();
    throw engineRestartingError(reasons);
  }
}

/** The engine's URL that disposes of its state for the folder, or for all folders. */
export function buildOpencodeReloadUrl(
  baseUrl: string,
  directory: string | undefined,
  everyFolder = false,
): URL {
  if (!baseUrl.trim()) {
    const message = "OpenCode base URL is missing for this workspace";
    throw new ApiError(400, "opencode_unconfigured", message);
  }
  try {
    return everyFolder
      ? engineAddress(baseUrl, "/global/dispose")
      : engineAddress(baseUrl, "/instance/dispose", directory);
  } catch (cause) {
    const message = "OpenCode base URL is invalid";
    throw new ApiError(400, "opencode_url_invalid", message, undefined, { cause });
  }
}

/**
 * Throws an ApiError for the engine's error response, or the network error when there is no
 * response.
 */
async function dispose(address: URL, authorization: string | undefined): Promise<void> {
  const headers = authorization ? { authorization } : undefined;
  const signal = AbortSignal.timeout(ENGINE_ANSWER_WAIT_MS);
  const response = await loopbackFetch(address, { method: "POST", headers, signal });
  const body = parseOpencodeErrorBody(await response.text());
  if (response.ok) return;
  const details = { status: response.status, body };
  throw new ApiError(502, "opencode_reload_failed", "OpenCode reload failed", details);
}

function refuseUnlessRunning(state: ManagedEngineState | undefined): void {
  if (state === "restarting") throw engineRestartingError();
  if (state !== "gave-up") return;
  const message = "OpenCode engine kept failing and is not started again until Try again";
  throw new ApiError(503, "opencode_engine_gave_up", message);
}

export function engineRestartingError(reasons?: readonly string[]): ApiError {
  const message =
    "OpenCode engine is being started again, and its start reads the current settings";
  return new ApiError(503, "opencode_engine_restarting", message, reasons && { reasons });
}

function engineUnreachableError(baseUrl: string, cause: unknown): ApiError {
  const message = "OpenCode engine is not reachable; a full engine restart is required";
  const details = { baseUrl, cause: messageOf(cause) };
  return new ApiError(503, "opencode_engine_unreachable", message, details, { cause });
}
