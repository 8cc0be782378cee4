// The window's commands for the local server, the engine and the start-up outcome.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { execResult } from "@ombrelay/types/desktop/exec-result";
import type { EngineStartOptions, RuntimeCommands } from "@ombrelay/types/desktop/runtime";
import type { SetupCommands } from "@ombrelay/types/desktop/setup";
import { pathText, trimmedText } from "../bridge/arguments.ts";
import type { Handlers } from "../bridge/handlers.ts";
import { beginMcpSignIn } from "../connectors/sign-in.ts";
import type { AgentEngineStore } from "./agent-engine-choice.ts";
import type { RuntimeManager } from "./manager.ts";
import type { SetupStateStore } from "./setup-state.ts";
import type { RuntimeBootstrap } from "./startup-outcome.ts";

type Needs = {
  runtimeManager: RuntimeManager;
  runtimeBootstrap: Pick<RuntimeBootstrap, "ensure" | "retry">;
  setupStateStore: Pick<SetupStateStore, "get">;
  agentEngine: Pick<AgentEngineStore, "setHarness">;
  /** Resolves when the boot's move is over. Until then it may replace the engine's database. */
  moveEnded(): Promise<void>;
  /** Called when a start that a window asked for has failed. */
  onStartFailed(error: unknown): void;
};

export const createRuntimeCommands = ({
  runtimeManager: manager,
  runtimeBootstrap,
  setupStateStore,
  agentEngine,
  moveEnded,
  onStartFailed,
}: Needs): Handlers<RuntimeCommands & SetupCommands, unknown> => {
  const startAfterMove = async <Info>(start: () => Promise<Info>): Promise<Info> => {
    await moveEnded();
    return start().catch((error) => {
      onStartFailed(error);
      throw error;
    });
  };

  return {
    async runtimeBootstrap() {
      const outcome = await runtimeBootstrap.ensure();
      // Since the boot, a window may have started them again, at another address.
      const { engine, ombrelayServer } = await manager.runtimeStatus();
      if (!outcome.ok || !ombrelayServer.running) return outcome;
      return { ...outcome, ombrelayServer, ...(outcome.engine && { engine }) };
    },
    runtimeBootstrapRetry: () => runtimeBootstrap.retry(),
    setupStateGet: () => setupStateStore.get(),

    engineStart: (_, projectDir, options) =>
      startAfterMove(() => manager.engineStart(pathText(projectDir), startOptionsOf(options))),
    engineStop: () => manager.engineStop(),
    engineRestart: (_, options) =>
      startAfterMove(() => manager.engineRestart(startOptionsOf(options))),
    ombrelayServerRestart: (_, options) =>
      startAfterMove(() => manager.ombrelayServerRestart(startOptionsOf(options))),
    prepareFreshRuntime: () => manager.prepareFreshRuntime(),
    engineInstall: () => manager.engineInstall(),

    engineInfo: () => manager.engineInfo(),
    ombrelayServerInfo: () => manager.ombrelayServerInfo(),
    engineDoctor: () => manager.engineDoctor(),
    runtimeStatus: () => manager.runtimeStatus(),

    async setOrgAgentEngine(_, harness) {
      agentEngine.setHarness(harness);
      const started = manager.startedHarness();
      if (started === null) return false;
      // The window asks with each answer of the cloud, so the computer is online now.
      return started !== manager.runsHarness() || manager.hasLostProxy();
    },

    sandboxCleanupOmbrelayContainers: () =>
      execResult(true, "This app starts no containers, so there is nothing to remove."),
    opencodeMcpAuth: async (_, projectDir, serverName) =>
      beginMcpSignIn(
        await manager.ombrelayServerInfo(),
        pathText(projectDir),
        trimmedText(serverName),
      ),
  };
};

/** Only these two reach the start: the page chooses nothing else about the server. */
function startOptionsOf(sent: unknown): EngineStartOptions {
  const { workspacePaths: paths, engineFirstAnswerWaitMs: waitMs } = fieldsOf(sent);
  return {
    workspacePaths: Array.isArray(paths) ? paths.map(pathText).filter(Boolean) : undefined,
    engineFirstAnswerWaitMs: typeof waitMs === "number" && waitMs > 0 ? waitMs : undefined,
  };
}
