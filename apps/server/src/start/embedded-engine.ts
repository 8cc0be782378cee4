// Starts and supervises the engine of the desktop's server, and exposes it through the
// configuration.

import { optionalStep } from "@ombrelay/foundation/async/optional-step";
import { appVariable, isDevelopmentRun } from "@ombrelay/foundation/process/app-variables";
import { environmentValue } from "@ombrelay/foundation/process/environment-values";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { ServerConfig } from "../core/config/server-config.ts";
import { getBrowserPort } from "../core/desktop-slots/browser-port.ts";
import { findManagedEngineWorkspace, markMissingWorkspaces } from "../core/workspaces/registry.ts";
import { runsHarness } from "../engine/configuration/file.ts";
import { noteEngineRebuilt } from "../engine/configuration/offered-artifacts.ts";
import { hasPlugins } from "../engine/configuration/plugin-list.ts";
import { syncRuntimeMcpToEngineAtStartup } from "../engine/connectors/mcp-registration.ts";
import { ENGINE_FIRST_ANSWER_WAIT_MS, EngineIsolationError } from "../engine/hosting/isolation.ts";
import { prepareManagedEngine, refreshEngineInputs } from "../engine/hosting/managed-engine.ts";
import type { ManagedOpencodeServer } from "../engine/hosting/process.ts";
import type { EngineSupervisionTimes } from "../engine/hosting/restart-plan.ts";
import { waitUntilItHangs } from "../engine/hosting/silence.ts";
import { type GaveUpReason, superviseEngine } from "../engine/hosting/supervision.ts";

export type EmbeddedEngineOptions = {
  /** The engine's program. */
  opencodeBin?: string;
  /** The engine's own work folder, made when missing. Without it the first project's folder serves. */
  opencodeCwd?: string;
  engineReadyTimeoutMs?: number;
  /** How long the first engine may take to say what it has loaded. */
  engineFirstAnswerWaitMs?: number;
  engineSupervision?: EngineSupervisionTimes;
  /** Called for each engine as soon as it listens. */
  onManagedOpencodeSpawn?(pid: number | null): void;
  onEngineStartAttempt?(attempt: 1 | 2): void;
  /** How often the engine is asked whether it still answers. */
  engineAskedEveryMs?: number;
  /** Called when the supervisor gives up. No engine runs again until the server is restarted. */
  onEngineGaveUp?(reason: GaveUpReason): void;
};

export type EmbeddedEngine = NonNullable<Awaited<ReturnType<typeof startEmbeddedEngine>>>;

/** Starts nothing when there is no folder to work in. */
export async function startEmbeddedEngine(config: ServerConfig, options: EmbeddedEngineOptions) {
  const { env } = process;
  const boot = findManagedEngineWorkspace(config.workspaces);
  const ownFolder =
    options.opencodeCwd?.trim() || environmentValue(env, "OMBRELAY_MANAGED_OPENCODE_CWD");
  if (!ownFolder && !boot) return undefined;

  const starter = await prepareManagedEngine(config, {
    bin: options.opencodeBin?.trim() || environmentValue(env, "OMBRELAY_OPENCODE_BIN"),
    async findFolder() {
      if (ownFolder) return { cwd: ownFolder, isOwn: true };
      // The first project's folder may have been renamed or unplugged since the last start.
      await markMissingWorkspaces(config.workspaces);
      const there = findManagedEngineWorkspace(config.workspaces) ?? boot;
      return { cwd: there?.path ?? "", isOwn: false };
    },
    modelsUrl: modelsUrl(),
    readyTimeoutMs: options.engineReadyTimeoutMs,
    onSpawn: options.onManagedOpencodeSpawn,
  });
  /** With plugins, time is left for two more starts: one of them may never finish loading. */
  const start = async (waitMs: number, signal?: AbortSignal) =>
    starter.start({
      firstAnswerWaitMs: (await hasRemovablePlugins(config)) ? waitMs / 3 : waitMs,
      signal,
    });

  let failedAt = Number.NEGATIVE_INFINITY;
  /**
   * Call it after a failed start, a crash or a hang. After the second in a row, the next engine gets none
   * of the member's plugins: they are the only foreign code in it, and can only be removed in a running app.
   */
  async function prepareNextStart(): Promise<void> {
    const isSecond = steadyNow() - failedAt < IN_A_ROW_MS;
    failedAt = steadyNow();
    if (isSecond && (await hasRemovablePlugins(config))) {
      config.leavesOutPlugins = true;
      console.error(
        "[ombrelay-server] the engine keeps failing, so it goes on without the plugins",
      );
    }
    // Callers who asked for a reload meanwhile were told that this start reads the current settings.
    await refreshEngineInputs(config);
  }

  async function startFirst(attempt: 1 | 2): Promise<ManagedOpencodeServer> {
    options.onEngineStartAttempt?.(attempt);
    try {
      return await start(options.engineFirstAnswerWaitMs ?? ENGINE_FIRST_ANSWER_WAIT_MS);
    } catch (error) {
      const isRefused = error instanceof EngineIsolationError;
      const isForeign = isRefused && !error.unanswered;
      const isLast = isRefused || attempt === 2;
      if (isForeign || (isLast && !(await hasRemovablePlugins(config)))) throw error;
      const why = messageOf(error);
      console.error(`[ombrelay-server] OpenCode engine did not start, trying once more: ${why}`);
      await prepareNextStart();
      return startFirst(2);
    }
  }
  const first = await startFirst(1).catch((error: unknown) => {
    starter.release();
    throw error;
  });

  /** In the background, for the project that the engine started in. */
  function registerMcpServers(): void {
    const workspace = findManagedEngineWorkspace(config.workspaces);
    if (workspace) void syncRuntimeMcpToEngineAtStartup(config, workspace);
  }

  const supervision = superviseEngine({
    engine: first,
    async start(signal) {
      getBrowserPort()?.engineEnded();
      await prepareNextStart();
      return start(ENGINE_FIRST_ANSWER_WAIT_MS, signal);
    },
    onRestarted() {
      // Like a reloaded engine, it has the tools that are offered now.
      noteEngineRebuilt(config).catch((error: unknown) => {
        console.warn("[ombrelay-server] could not note which tools the engine has", error);
      });
      registerMcpServers();
      void watchCurrentEngine();
    },
    onGaveUp(reason) {
      if (reason === "crashed") {
        const failure = { type: "restarts_exhausted" };
        config.telemetry?.recordSpan("brivane.engine.restarts_exhausted", {
          failure,
        });
      }
      options.onEngineGaveUp?.(reason);
    },
    times: options.engineSupervision,
  });

  async function watchCurrentEngine(): Promise<void> {
    const engine = supervision.engine();
    if (!(await waitUntilItHangs(engine, options.engineAskedEveryMs))) return;
    console.error("[ombrelay-server] OpenCode engine hangs, so it is started again");
    supervision.restart(engine);
  }
  void watchCurrentEngine();

  config.managedEngineState = supervision.state;
  config.managedEngine = () => {
    const engine = supervision.engine();
    return { isAlive: engine.isAlive, restart: () => supervision.restart(engine) };
  };
  config.stopManagedEngine = supervision.refuse;

  return {
    execution: first.execution,
    current: supervision.engine,
    registerMcpServers,
    async stop(): Promise<void> {
      await supervision.end();
      await starter.stop(supervision.engine());
    },
  };
}

/** Longer than an engine may take to be found hanging, or to give its first answer. */
const IN_A_ROW_MS = 900_000;

const hasRemovablePlugins = async (config: ServerConfig) =>
  !config.leavesOutPlugins &&
  !runsHarness(config) &&
  // Their folder may be closed, and what can't be listed may still be to blame.
  (await optionalStep("looking for plugins", () => hasPlugins(config), true));

/** A development run has a catalogue of its own. */
function modelsUrl(): string | undefined {
  if (isDevelopmentRun()) {
    return "http://127.0.0.1:8791/models";
  }
  return appVariable("OMBRELAY_MODELS_URL");
}
