// Runs the local server inside the main process and, through it, the agent engine. Starts and stops
// take turns; the records can be read at any time.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import { ensureUsableFolder } from "@ombrelay/foundation/files/make-anew";
import { isReachableFolder } from "@ombrelay/foundation/files/reachable-folder";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import type {
  EngineDoctor,
  EngineInfo,
  EngineStartOptions,
  RuntimeStatus,
} from "@ombrelay/types/desktop/runtime";
import type { WorkspaceEntry } from "@ombrelay/types/desktop/workspaces";
import type { EmbeddedServerOptions } from "ombrelay-server";
import type { Leaving } from "../sign-in/member-left.ts";
import { projectPathOf } from "../workspaces/entries.ts";
import { createEnginePidFile } from "./engine-pid-file.ts";
import { createPosixEngineProcesses, createWindowsEngineProcesses } from "./engine-processes.ts";
import { createEnginePrograms } from "./engine-programs.ts";
import { engineInfoOf, type RunningServer, serverInfoOf } from "./records.ts";
import { startServerWithEngine } from "./server-start.ts";
import { createStartEnvironment } from "./start-environment.ts";

/** What the shell lends the server, handed on unchanged. */
type Ports = Pick<
  EmbeddedServerOptions,
  | "artifacts"
  | "browser"
  | "print"
  | "readPluginFile"
  | "tesselApiOrigins"
  | "scheduledTaskHooks"
  | "telemetry"
  | "onEngineGaveUp"
>;

type Needs = Ports & {
  app: { isPackaged: boolean };
  roots: Roots;
  /** A packaged app's resources; a development run has its own in `desktopRoot`. */
  resourcesPath: string;
  desktopRoot: string;
  orgChoosesHarness(): boolean;
  listProjects(): Promise<WorkspaceEntry[]>;
  /** Notes a project that was started, from which a lost workspace list is rebuilt. */
  recordStartedFolder(folder: string): Promise<void>;
  resolveProxy(url: string): Promise<string>;
  getBrivaneAccessToken?: EmbeddedServerOptions["brivaneAccessToken"];
};

export type RuntimeManager = ReturnType<typeof createRuntimeManager>;

export function createRuntimeManager({
  app,
  roots,
  resourcesPath,
  desktopRoot,
  orgChoosesHarness,
  listProjects,
  recordStartedFolder,
  resolveProxy,
  getBrivaneAccessToken,
  ...ports
}: Needs) {
  const programs = createEnginePrograms({
    resources: app.isPackaged ? resourcesPath : join(desktopRoot, "resources"),
    isPackaged: app.isPackaged,
    installedEngineBinDir: roots.member.installedEngineBinDir,
    platform: roots.platform,
    env: process.env,
  });
  const processes =
    roots.platform === "win32"
      ? createWindowsEngineProcesses(createEnginePidFile({ filePath: roots.desktop.enginePidFile }))
      : createPosixEngineProcesses(programs.shipped);
  const environment = createStartEnvironment({ env: process.env, roots, resolveProxy });
  const lifecycle = createJobQueue();

  let state: RuntimeStatus["lifecycleState"] = "idle";
  let server: RunningServer | undefined;
  let lastStart: { projectDir: string | null; program: string } | undefined;
  let startAttempt: EngineInfo["startAttempt"] = null;
  let startedHarness: boolean | null = null;
  let disposed = false;
  let memberId: string | undefined;
  /** How a member has left while no server ran: the next one still holds what was theirs. */
  let missedLeaving: Leaving | undefined;

  const runsHarness = () => trustSwitch.engineHarness() ?? orgChoosesHarness();
  const engineInfo = (): EngineInfo => ({ ...engineInfoOf(server), startAttempt });

  /** Without a project that can be reached, the engine works in a folder of the app's own. */
  async function start(projectDir: string | null, options: EngineStartOptions): Promise<void> {
    if (disposed) throw new Error("The app is shutting down, so its server is not started again.");
    const knownProjects = await listProjects();
    const paths = options.workspacePaths ?? knownProjects.map(projectPathOf);
    const workspaces = [...new Set(projectDir ? [projectDir, ...paths] : paths)];
    // The server runs the engine in the first folder that it can reach, and without one in none.
    const workDir = projectDir && (await firstReachable(workspaces));
    if (!workDir) await ensureUsableFolder(roots.desktop.managedWorkdir);
    await stop();
    const isHarness = runsHarness();
    const program = programs.choose(isHarness);
    lastStart = { projectDir, program: program.path };
    startAttempt = null;
    state = "starting";
    try {
      const handle = await startServerWithEngine({ roots, programs, environment }, isHarness, {
        ...ports,
        brivaneAccessToken: getBrivaneAccessToken,
        workspaces,
        knownProjects,
        opencodeCwd: workDir ? undefined : roots.desktop.managedWorkdir,
        opencodeBin: program.path,
        engineFirstAnswerWaitMs: options.engineFirstAnswerWaitMs,
        onEngineStartAttempt(attempt) {
          startAttempt = attempt;
        },
        onManagedOpencodeSpawn(pid) {
          startedHarness = isHarness;
          if (pid) processes.noteSpawn(pid, program.path);
        },
      });
      server = { handle, program, projectDir: workDir };
      if (missedLeaving) void handle.memberLeft(missedLeaving);
      missedLeaving = undefined;
      // They may have signed in while no server ran.
      if (memberId) void handle.memberSignedIn(memberId);
    } finally {
      state = server ? "running" : "idle";
    }
    if (!workDir) return;
    await recordStartedFolder(workDir).catch((error: unknown) => {
      console.warn("[runtime] could not note the folder that was started", error);
    });
  }

  async function stop(): Promise<void> {
    if (!server) return;
    const { handle } = server;
    server = undefined;
    state = "stopping";
    await handle.stop().finally(() => {
      state = "idle";
    });
  }

  return {
    engineStart: (projectDir: string, options: EngineStartOptions = {}) =>
      lifecycle.run(async () => {
        if (!projectDir) throw new Error("projectDir is required");
        await start(projectDir, options);
        return engineInfo();
      }),

    /** Starts again where the last start was. */
    engineRestart: (options: EngineStartOptions = {}) =>
      lifecycle.run(() => start(lastStart?.projectDir ?? null, options).then(engineInfo)),

    ombrelayServerRestart: (options: EngineStartOptions = {}) =>
      lifecycle.run(() => start(null, options).then(() => serverInfoOf(server))),

    engineStop: () =>
      lifecycle.run(() => {
        startAttempt = null;
        return stop().then(engineInfo);
      }),

    /** Waits for a start under way and stops it. Starts that still wait, and all later ones, fail. */
    dispose(): Promise<void> {
      disposed = true;
      return lifecycle.run(() =>
        stop().finally(() => {
          if (lastStart) processes.killOwn(lastStart.program);
          // A relaunch hands this process's environment to the next run.
          environment.takeBack();
        }),
      );
    },

    /** For an end of the app that can't wait for `dispose`. */
    killEnginesNow(): void {
      disposed = true;
      if (lastStart) processes.killOwn(lastStart.program);
    },

    prepareFreshRuntime: () => processes.endLeftovers(state !== "idle" && !disposed),

    forgetEngineStartAttempt(): void {
      startAttempt = null;
    },

    engineInfo: async () => engineInfo(),
    ombrelayServerInfo: async () => serverInfoOf(server),
    /** Whether no server is left once the starts asked for until now are over, except by a quit. */
    hasLostServer: () => lifecycle.run(() => !server && !disposed),
    runtimeStatus: async (): Promise<RuntimeStatus> => ({
      lifecycleState: state,
      engine: engineInfo(),
      ombrelayServer: serverInfoOf(server),
    }),
    async engineDoctor(): Promise<EngineDoctor> {
      const harness = runsHarness();
      const { path, source } = programs.choose(harness);
      const found = source === "path" ? null : existsSync(path);
      return { found, harness, resolvedPath: path, resolvedSource: source };
    },
    engineInstall: programs.install,
    wakeScheduledTasks: async () => await server?.handle.wakeScheduledTasks(),
    async memberSignedIn(id: string) {
      memberId = id;
      await server?.handle.memberSignedIn(id);
    },
    async memberLeft(leaving: Leaving) {
      if (server) await server.handle.memberLeft(leaving);
      else missedLeaving = leaving;
    },
    organisationChanged: async () => await server?.handle.organisationChanged(),
    telemetryLevel: () => server?.handle.telemetryLevel() ?? null,
    /** Whether the engine started last was the harness; null before the first. */
    startedHarness: () => startedHarness,
    hasLostProxy: environment.hasLostProxy,
    runsHarness,
  };
}

async function firstReachable(folders: string[]): Promise<string | null> {
  // Asked side by side, so that several silent shares cost one wait.
  const answers = folders.map((folder) => isReachableFolder(folder));
  for (const [index, folder] of folders.entries()) if (await answers[index]) return folder;
  return null;
}
