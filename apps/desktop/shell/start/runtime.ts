// The local server and its engine: their manager, their boot, and the setup state around the boot.
import type { StartupFailure } from "@ombrelay/types/desktop/runtime";
import type { ScheduledTaskHooks } from "@ombrelay/types/scheduled-tasks";
import { app, BrowserWindow, session } from "electron";
import { pushTo } from "../bridge/push.ts";
import { createAgentEngineStore } from "../runtime/agent-engine-choice.ts";
import { createRuntimeBoot } from "../runtime/boot.ts";
import { createRuntimeCommands } from "../runtime/commands.ts";
import { createRuntimeManager } from "../runtime/manager.ts";
import {
  createRuntimeConfigGate,
  createSetupChannels,
  createSetupStateStore,
} from "../runtime/setup-state.ts";
import {
  createRuntimeBootstrap,
  describeStartFailure,
  engineGaveUpFailure,
} from "../runtime/startup-outcome.ts";
import { startupRecord } from "../telemetry/outcome-records.ts";
import type { WindowRegistry } from "../windows/registry.ts";
import type { WiredAccount } from "./account.ts";
import type { Artifacts } from "./artifacts.ts";
import type { Browser } from "./browser.ts";
import type { Launch } from "./launch.ts";
import type { WiredMove } from "./move.ts";
import type { Telemetry } from "./telemetry.ts";
import type { Workspaces } from "./workspaces.ts";

type Needs = {
  move: WiredMove;
  registry: WindowRegistry;
  workspaces: Workspaces;
  account: WiredAccount;
  browser: Browser;
  print: Artifacts["printPort"];
  scheduledTaskHooks: ScheduledTaskHooks;
  telemetry: Telemetry;
};

export type Runtime = ReturnType<typeof wireRuntime>;

/**
 * Makes the manager first, then the bootstrap that boots and stops it. The manager reports back
 * through `tellFailure`, which reads `runtimeBootstrap` further down, so `onEngineGaveUp` must not
 * fire while this function still runs. The setup state and the config gate are made once and
 * shared by the boot and what the pages reach; a second copy of either would cut the two apart.
 */
export function wireRuntime(
  launch: Launch,
  { registry, workspaces, account, browser, print, scheduledTaskHooks, move, telemetry }: Needs,
) {
  const { roots } = launch;
  const workspaceStore = workspaces.store;
  const agentEngine = createAgentEngineStore({ userDataPath: roots.userData });
  const runtimeManager = createRuntimeManager({
    app,
    roots,
    desktopRoot: launch.desktopRoot,
    resourcesPath: process.resourcesPath,
    orgChoosesHarness: agentEngine.harness,
    listProjects: workspaceStore.listProjects,
    recordStartedFolder: workspaceStore.recordStartedFolder,
    // Reads the default session at each call, since Electron offers it only once the app is ready.
    resolveProxy: (url) => session.defaultSession.resolveProxy(url),
    ...account.serverPorts,
    browser: browser.agent,
    print,
    scheduledTaskHooks,
    telemetry: telemetry.serverOptions,
    onEngineGaveUp: (reason) => tellFailure(engineGaveUpFailure(reason)),
  });
  // The bootstrap takes the failure first and decides what the windows hear: they get the failure
  // it returns, not the one passed in, and nothing is sent when it returns none.
  function tellFailure(failed: StartupFailure): void {
    const failure = runtimeBootstrap.fail(failed);
    if (failure) registry.sendToAppWindows("ombrelay:runtime:failed", failure);
  }
  /** Only one window asked for the start, which has stopped the server that they all use. */
  async function onStartFailed(error: unknown): Promise<void> {
    // While the server is still there, the failure concerns only the window that asked, and the
    // others aren't told.
    if (!(await runtimeManager.hasLostServer())) return;
    // The projects only help to describe the failure, so when they can't be listed an empty list
    // serves, and the windows are still told.
    const projects = await workspaceStore.listLocalWorkspacePaths().catch(() => []);
    tellFailure({ ok: false, ...describeStartFailure(error, projects) });
  }
  const setupStateStore = createSetupStateStore({
    broadcast(state) {
      // Goes to every open window, where a runtime failure goes only to the registry's app
      // windows.
      for (const window of BrowserWindow.getAllWindows()) {
        pushTo(window, "ombrelay:setup:state", state);
      }
    },
  });
  // The boot and the setup channels must hold this same gate, or what a page does through its
  // channels would not reach the boot.
  const runtimeConfigGate = createRuntimeConfigGate();
  const runtimeBootstrap = createRuntimeBootstrap({
    boot: createRuntimeBoot({
      roots,
      runtimeManager,
      workspaceStore,
      setupStateStore,
      runtimeConfigGate,
      moveOlderData: move.moveOlderData,
    }),
    stop: runtimeManager.engineStop,
    reset: runtimeManager.forgetEngineStartAttempt,
    listProjectFolders: workspaceStore.listLocalWorkspacePaths,
    // Unlike the move, which is wired before the telemetry exists, this can use it directly.
    report: (outcome, attempt) => telemetry.recordOutcome(startupRecord(outcome, attempt)),
  });

  // The commands get `move.runAtBoot` itself, while the boot gets `moveOlderData`, which awaits
  // that same function and then sees to the leftovers. `runAtBoot` may thus be called more than
  // once in a run.
  return {
    manager: runtimeManager,
    bootstrap: runtimeBootstrap,
    setupStateStore,
    setupChannels: createSetupChannels({ runtimeConfigGate, move }),
    commands: createRuntimeCommands({
      runtimeManager,
      runtimeBootstrap,
      setupStateStore,
      agentEngine,
      moveEnded: move.runAtBoot,
      onStartFailed,
    }),
  };
}
