// The start of the local server and the engine for the member's selected folder.
import { readFile } from "node:fs/promises";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { isReachableFolder } from "@ombrelay/foundation/files/reachable-folder";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { OmbrelayServerInfo, StartupSuccess } from "@ombrelay/types/desktop/runtime";
import type { WorkspaceEntry, WorkspaceList } from "@ombrelay/types/desktop/workspaces";
import { localPathsOf, projectPathOf } from "../workspaces/entries.ts";
import type { WorkspaceStore } from "../workspaces/store.ts";
import type { RuntimeManager } from "./manager.ts";
import type { RuntimeConfigGate, SetupStateStore } from "./setup-state.ts";

/**
 * The one wait for the engine's first answer, shared with the fallback folder. After an update the
 * engine may install packages first, which takes minutes on a slow machine.
 */
export const START_WAIT_MS = 30 * 60 * 1000;

type Needs = {
  roots: { server: { runtimeConfigFile: string } };
  runtimeManager: Pick<
    RuntimeManager,
    "engineStart" | "ombrelayServerInfo" | "ombrelayServerRestart"
  >;
  workspaceStore: Pick<
    WorkspaceStore,
    "adoptServerFolders" | "readWorkspaceState" | "setBootedWorkspace"
  >;
  setupStateStore: Pick<SetupStateStore, "set">;
  runtimeConfigGate: Pick<RuntimeConfigGate, "settle">;
  /** Brings an older installation's data to where the server and the engine look. Never rejects. */
  moveOlderData?(): Promise<void>;
  now?(): number;
};

/** Returns the boot, which resolves to a success or throws the error that stopped it. */
export function createRuntimeBoot(needs: Needs): () => Promise<StartupSuccess> {
  const { roots, runtimeManager, workspaceStore, now = steadyNow } = needs;

  async function bootRuntimeForSelectedWorkspace(): Promise<StartupSuccess> {
    await needs.moveOlderData?.();
    const runtimeConfigPresent = await noteRuntimeConfig();
    const success = { ok: true, skipped: false, runtimeConfigPresent } as const;
    await adoptServerFolders();
    const list = await workspaceStore.readWorkspaceState();
    const selected = selectedEntryOf(list);
    if (!selected || !projectPathOf(selected)) {
      const server = await runtimeManager.ombrelayServerRestart();
      return { ...success, ombrelayServer: assertOmbrelayServerReady(server), workspaceId: null };
    }

    const reachable = await reachableProjects(list);
    const first = reachable.includes(selected) ? selected : (reachable[0] ?? selected);
    if (first !== selected) {
      console.warn(
        "[runtime] selected workspace cannot be reached; booting with the first reachable workspace",
        { selectedId: selected.id, bootWorkspaceId: first.id, selectedPath: selected.path },
      );
      await select(first);
    }
    const { engine, booted } = await startWithFallback(first, reachable, list);
    const ombrelayServer = assertOmbrelayServerReady(await runtimeManager.ombrelayServerInfo());
    return { ...success, engine, ombrelayServer, workspaceId: booted.id || null };
  }

  /** Comes before any start, since the server's start writes the file anew. */
  async function noteRuntimeConfig(): Promise<boolean> {
    const present = await hasConfiguredRuntimeProviders(roots.server.runtimeConfigFile);
    const meaning = present ? "eager boot, as today" : "first-run pending Vantor provisioning";
    console.info(`[setup] boot: runtimeConfigPresent=${present} (${meaning})`);
    needs.runtimeConfigGate.settle(present);
    needs.setupStateStore.set({ phase: "idle", runtimeConfigPresent: present });
    return present;
  }

  async function adoptServerFolders(): Promise<void> {
    try {
      const count = await workspaceStore.adoptServerFolders();
      const folders = count === 1 ? "folder" : "folders";
      if (count > 0) console.info(`[workspaces] took in ${count} ${folders} the server made`);
    } catch (error) {
      console.warn("[workspaces] could not take in the server's folders", error);
    }
  }

  async function startWithFallback(
    first: WorkspaceEntry,
    reachable: WorkspaceEntry[],
    list: WorkspaceList,
  ) {
    const paths = [...new Set(localPathsOf(list))];
    const firstRoot = projectPathOf(first);
    const startedAt = now();
    try {
      return { engine: await start(firstRoot, paths, START_WAIT_MS), booted: first };
    } catch (error) {
      const fallback = reachable.find((entry) => projectPathOf(entry) !== firstRoot);
      const waitMs = START_WAIT_MS - (now() - startedAt);
      if (!fallback || waitMs <= 0) throw error;
      console.warn("[runtime] selected workspace failed during boot; trying fallback workspace", {
        failedWorkspaceId: first.id,
        fallbackWorkspaceId: fallback.id,
        error: messageOf(error),
      });
      const root = projectPathOf(fallback);
      // The project that failed stays among them: the window shows those that the server is given.
      const others = paths.filter((path) => path !== root);
      const engine = await start(root, [root, ...others], waitMs);
      await select(fallback);
      return { engine, booted: fallback };
    }
  }

  const start = (root: string, workspacePaths: string[], engineFirstAnswerWaitMs: number) =>
    runtimeManager.engineStart(root, {
      runtime: "direct",
      workspacePaths,
      engineFirstAnswerWaitMs,
    });

  const select = ({ id }: WorkspaceEntry) =>
    workspaceStore.setBootedWorkspace(id).catch((error: unknown) => {
      console.warn("[workspaces] could not select the workspace that was booted", error);
    });

  // A page that asks whether setup is owed must get an answer however the boot ends.
  return () =>
    bootRuntimeForSelectedWorkspace().finally(() => needs.runtimeConfigGate.settle(false));
}

/** A selection that names no entry selects none: the first entry serves only without a selection. */
function selectedEntryOf({ selectedId, activeId, workspaces }: WorkspaceList) {
  const id = selectedId || activeId;
  return id ? workspaces.find((entry) => entry.id === id) : workspaces[0];
}

/** The projects whose folder answers in time, in list order. */
async function reachableProjects({ workspaces }: WorkspaceList): Promise<WorkspaceEntry[]> {
  const projects = workspaces.filter(projectPathOf);
  const answers = await Promise.all(
    projects.map((entry) => isReachableFolder(projectPathOf(entry))),
  );
  return projects.filter((_, index) => answers[index]);
}

/** Whether an earlier start wrote providers into the engine's configuration file. */
export async function hasConfiguredRuntimeProviders(file: string): Promise<boolean> {
  try {
    const { provider } = fieldsOf(JSON.parse(await readFile(file, "utf8")));
    return Object.keys(fieldsOf(provider)).length > 0;
  } catch {
    return false;
  }
}

export function assertOmbrelayServerReady(server: OmbrelayServerInfo): OmbrelayServerInfo {
  const failure = (what: string) =>
    new Error(`${APP_IDENTITY.displayName} server did not ${what} after startup.`);
  if (!server.running) throw failure("stay running");
  if (!server.baseUrl) throw failure("report a base URL");
  if (!server.ownerToken && !server.clientToken) throw failure("report an access token");
  return server;
}
