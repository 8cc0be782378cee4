// The window's commands for the local server, the engine and the start-up outcome.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { execResult } from "@ombrelay/types/desktop/exec-result";
import type { EngineStartOptions, RuntimeCommands } from "@ombrelay/types/desktop/runtime";
import type { SetupCommands } from "@ombrelay/types/desktop/setup";
import { trimmedText } from "../bridge/arguments.ts";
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
};

export const createRuntimeCommands = ({
  runtimeManager: manager,
  runtimeBootstrap,
  setupStateStore,
  agentEngine,
  moveEnded,
}: Needs): Handlers<RuntimeCommands & SetupCommands, unknown> => ({
  runtimeBootstrap: () => runtimeBootstrap.ensure(),
  runtimeBootstrapRetry: () => runtimeBootstrap.retry(),
  setupStateGet: () => setupStateStore.get(),

  engineStart: (_, projectDir, options) =>
    moveEnded().then(() => manager.engineStart(trimmedText(projectDir), startOptionsOf(options))),
  engineStop: () => manager.engineStop(),
  engineRestart: (_, options) =>
    moveEnded().then(() => manager.engineRestart(startOptionsOf(options))),
  ombrelayServerRestart: (_, options) =>
    moveEnded().then(() => manager.ombrelayServerRestart(startOptionsOf(options))),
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
      trimmedText(projectDir),
      trimmedText(serverName),
    ),
});

/** Only these two reach the start: the page chooses nothing else about the server. */
function startOptionsOf(sent: unknown): EngineStartOptions {
  const { workspacePaths: paths, engineFirstAnswerWaitMs: waitMs } = fieldsOf(sent);
  return {
    workspacePaths: Array.isArray(paths) ? paths.map(trimmedText).filter(Boolean) : undefined,
    engineFirstAnswerWaitMs: typeof waitMs === "number" && waitMs > 0 ? waitMs : undefined,
  };
}
