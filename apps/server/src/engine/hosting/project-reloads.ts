// Connectors, plugins, skills, commands, language and models hold for the whole app, while the engine
// keeps an instance for each project. So each change raises one number, and a project whose engine has
// read an older one is reloaded: the one that the window shows when it asks, any other before its next
// work begins.
import { lstat, stat } from "node:fs/promises";
import { join } from "node:path";
import { createJobQueue, createJobQueues } from "@ombrelay/foundation/async/job-queue";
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
import { connectMcpServers } from "../connectors/mcp-registration.ts";
import { readMcpSignIns } from "../connectors/mcp-sign-ins.ts";
import { createEngineReload, type ReloadEngine } from "./reload.ts";

type Needs = {
  config: ServerConfig;
  reloadEvents: Pick<ReloadEventStore, "cursor" | "markChanged">;
  reload?: ReloadEngine;
  hasChatAtWork?(workspace: WorkspaceInfo): Promise<boolean>;
  /** Never rejects. */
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
  const atStart = reloadEvents.cursor();
  /** By project: the newest change that its engine has read. */
  const read = new Map<string, number>();
  const isBehind = ({ id }: WorkspaceInfo) => (read.get(id) ?? atStart) < reloadEvents.cursor();

  const comparisons = createJobQueue();
  let unannounced = readUnannounced();
  /** Makes what no event tells of a change like any other. */
  const noticeUnannounced = () =>
    comparisons.run(async () => {
      const before = await unannounced;
      unannounced = readUnannounced();
      if ((await unannounced) !== before) reloadEvents.markChanged();
    });

  /** Resolves to whether a chat at work holds back a reload that is due. */
  async function reloadIfBehind(workspace: WorkspaceInfo): Promise<boolean> {
    if (!isBehind(workspace)) return false;
    if (await hasChatAtWork(workspace)) return true;
    const newest = reloadEvents.cursor();
    await reload(workspace);
    read.set(workspace.id, newest);
    return false;
  }

  /** By project: a message must neither begin in the middle of a reload nor be cut off by the next. */
  const turns = createJobQueues();

  return {
    /**
     * Has the project's engine read all changes. While a chat works there, it does so before a later
     * message instead.
     */
    async reload(workspace: WorkspaceInfo): Promise<void> {
      // Another computer's engine has settings of its own.
      if (!isProject(workspace)) return reload(workspace);
      // At once, for a message that waits for its connectors now.
      await noticeUnannounced();
      await turns.run(workspace.id, () => reloadIfBehind(workspace));
    },

    /** Resolves once no reload is under way for the project, to the newest change that was read. */
    reloadsEnded: ({ id }: WorkspaceInfo) => turns.run(id, () => read.get(id)),

    /**
     * Resolves to whether it was done. While a chat is at work anywhere, each project is reloaded
     * before its next message instead.
     */
    async reloadEveryFolder(workspace: WorkspaceInfo): Promise<boolean> {
      reloadEvents.markChanged();
      const projects = config.workspaces.filter(isProject);
      if ((await Promise.all(projects.map(hasChatAtWork))).includes(true)) return false;
      const newest = reloadEvents.cursor();
      await reload(workspace, { everyFolder: true });
      for (const { id } of projects) read.set(id, newest);
      return true;
    },

    /**
     * Call it before a chat of the project begins to work. A chat that works already would be cut
     * off, so the reload then waits for a later call, and this resolves to true. Never rejects.
     */
    async reloadBeforeWork(workspace: WorkspaceInfo): Promise<boolean> {
      if (!isProject(workspace)) return false;
      return turns.run(workspace.id, async () => {
        let isHeldBack = false;
        let newest: number;
        await noticeUnannounced();
        do {
          newest = reloadEvents.cursor();
          isHeldBack = await reloadIfBehind(workspace).catch((error: unknown) => {
            const what = `could not reload ${workspace.id} before its work:`;
            console.warn(`[engine] ${what}`, messageOf(error));
            return false;
          });
          await connectServers(workspace);
          // For a change that came meanwhile, a window would have the reload cut off the message.
        } while (newest !== reloadEvents.cursor());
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
