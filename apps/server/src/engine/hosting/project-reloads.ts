// Connectors, plugins, skills, commands, language and models hold for the whole app, while the engine
// keeps an instance for each project. The window asks for the reload of the project that it shows;
// any other one is reloaded here before its next work begins.
import { lstat, stat } from "node:fs/promises";
import { join } from "node:path";
import { createJobQueues } from "@ombrelay/foundation/async/job-queue";
import { lookPatiently } from "@ombrelay/foundation/files/patient-looks";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { folderState, skillSourcesState } from "../../agent/skills/folder-watch.ts";
import type { ReloadEventStore } from "../../core/changes/reload-events.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { isProject, type WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { runningIn } from "../../core/engine-client/chats-of-projects.ts";
import { createWorkspaceOpencodeClient } from "../../core/engine-client/client.ts";
import { connectMcpServers } from "./mcp-registration.ts";
import { readMcpSignIns } from "./mcp-sign-ins.ts";
import { createEngineReload, type ReloadEngine } from "./reload.ts";

type Needs = {
  config: ServerConfig;
  reloadEvents: Pick<ReloadEventStore, "cursor" | "hasChanged" | "markChanged">;
  reload?: ReloadEngine;
  hasChatAtWork?(workspace: WorkspaceInfo): Promise<boolean>;
  readUnannounced?(): Promise<string>;
  connectServers?(workspace: WorkspaceInfo): Promise<void>;
};

export type ProjectReloads = ReturnType<typeof createProjectReloads>;

export function createProjectReloads({
  config,
  reloadEvents,
  reload = createEngineReload(config),
  hasChatAtWork = (workspace) => isAtWork(config, workspace),
  readUnannounced = () => unannouncedState(config),
  connectServers = (workspace) => connectMcpServers(config, workspace),
}: Needs) {
  type Reload = { cursor: number; unannounced: Promise<string>; ended: Promise<void> };
  /** By project: the newest reload, with the last event and the unannounced state it takes in. */
  const newest = new Map<string, Reload>();
  const atStart = readUnannounced();

  function reloadNoting(workspace: WorkspaceInfo, everyFolder: boolean): Promise<void> {
    const cursor = reloadEvents.cursor();
    const unannounced = readUnannounced();
    const done = reload(workspace, { everyFolder });
    const reloaded = everyFolder ? config.workspaces.map(({ id }) => id) : [workspace.id];
    for (const id of reloaded) {
      const before = newest.get(id);
      const entry: Reload = {
        cursor,
        unannounced,
        ended: done.catch(() => {
          // The changes are still to be read.
          entry.cursor = before?.cursor ?? 0;
          entry.unannounced = before?.unannounced ?? atStart;
        }),
      };
      newest.set(id, entry);
    }
    return done;
  }

  async function isDue({ id }: WorkspaceInfo): Promise<boolean> {
    const last = newest.get(id);
    return (
      reloadEvents.hasChanged(id, last?.cursor) ||
      (await readUnannounced()) !== (await (last?.unannounced ?? atStart))
    );
  }

  /** Resolves to whether a reload is due that a chat at work holds back. */
  async function reloadIfDue(workspace: WorkspaceInfo): Promise<boolean> {
    let isHeldBack = false;
    try {
      const isNeeded = await isDue(workspace);
      isHeldBack = isNeeded && (await hasChatAtWork(workspace));
      if (isNeeded && !isHeldBack) await reloadNoting(workspace, false);
    } catch (error) {
      console.warn(`[engine] could not reload ${workspace.id} before its work:`, messageOf(error));
    }
    // A window that heard of the same change may have asked for another reload meanwhile.
    await reloadsEnded(workspace);
    return isHeldBack;
  }

  /** Resolves to the newest one, once none is under way for the project. Never rejects. */
  async function reloadsEnded({ id }: WorkspaceInfo): Promise<object | undefined> {
    let awaited: Reload | undefined;
    while (awaited !== newest.get(id)) {
      awaited = newest.get(id);
      await awaited?.ended;
    }
    return awaited;
  }

  /** By project: of two messages at once, the second must not reload while the first is at work. */
  const checks = createJobQueues();

  let isNextNeedless = false;

  return {
    /** The window asks for it after each change. */
    async reload(workspace: WorkspaceInfo): Promise<void> {
      const isNeedless = isNextNeedless;
      isNextNeedless = false;
      if (!isNeedless || (await isDue(workspace))) await reloadNoting(workspace, false);
    },
    /** Call it after a change that the engine needn't read, since a reload ends what connectors have open. */
    leaveOutNext(): void {
      isNextNeedless = true;
    },
    reloadsEnded,

    /** While a chat works there, the project is reloaded before a later message instead, if it must be. */
    async reloadAtRest(workspace: WorkspaceInfo): Promise<void> {
      if (!(await hasChatAtWork(workspace))) await reloadNoting(workspace, false);
    },

    /**
     * Resolves to whether it was done. While a chat is at work anywhere, each project is reloaded
     * before its next message instead.
     */
    async reloadEveryFolder(workspace: WorkspaceInfo): Promise<boolean> {
      const atWork = await Promise.all(config.workspaces.filter(isProject).map(hasChatAtWork));
      if (atWork.includes(true)) {
        reloadEvents.markChanged();
        return false;
      }
      await reloadNoting(workspace, true);
      return true;
    },

    /**
     * Call it before a chat of the project begins to work. A chat that works already would be cut
     * off, so the reload then waits for a later call, and this resolves to true. Never rejects.
     */
    async readCurrentSettings(workspace: WorkspaceInfo): Promise<boolean> {
      // Another computer's engine has settings of its own.
      if (!isProject(workspace)) return false;
      return checks.run(workspace.id, async () => {
        const isHeldBack = await reloadIfDue(workspace);
        // A window that sees no chat at work may ask for a reload while the servers connect.
        let connectedIn: object | undefined;
        do {
          connectedIn = newest.get(workspace.id);
          await connectServers(workspace);
        } while ((await reloadsEnded(workspace)) !== connectedIn);
        return isHeldBack;
      });
    },
  };
}

/**
 * What no event tells of, or only later: sign-ins at connectors, and the member's instructions, commands
 * and skills, which the shell or an editor writes and of which the engine reads copies.
 */
async function unannouncedState(config: ServerConfig): Promise<string> {
  const { content } = serverRoots({ configPath: config.configPath });
  const parts = await Promise.all([
    connectorSignIns(config),
    skillSourcesState(config),
    instructionsState(content.agentsFile).catch(() => ""),
    ...["command", "commands"].map((name) => folderState(join(content.root, name))),
  ]);
  return JSON.stringify(parts);
}

/** The file may be a link to a team's, on a drive that is away now. */
async function instructionsState(file: string): Promise<string> {
  const own = await lstat(file);
  const { size, mtimeMs } = own.isSymbolicLink()
    ? await lookPatiently(file, () => stat(file))
    : own;
  return `${size} ${mtimeMs}`;
}

/**
 * The member's sign-ins at connectors. The engine connects only the project in which one was made, and
 * the others would go on in the account of the one before, which a new registration at the service tells.
 * A renewed token is no new sign-in. Nor is a text beside it, such as the secret of a single try: the
 * engine may make one whenever it connects, so that each reload would call for the next.
 */
async function connectorSignIns(config: ServerConfig): Promise<string> {
  const signIns = Object.entries(await readMcpSignIns(config)).map(([name, held]) => {
    const { tokens: _, ...others } = fieldsOf(held);
    return [name, Object.keys(fieldsOf(held)).sort(), Object.values(others).filter(isRecord)];
  });
  return JSON.stringify(signIns);
}

async function isAtWork(config: ServerConfig, workspace: WorkspaceInfo): Promise<boolean> {
  if (!config.engineInstances.has(workspace)) return false;
  const running = await runningIn(createWorkspaceOpencodeClient(config, workspace));
  return running !== undefined && running.length > 0;
}
