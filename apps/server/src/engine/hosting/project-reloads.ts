// Connectors, plugins, skills, commands, language and models hold for the whole app, while the engine
// keeps an instance for each project. The window asks for the reload of the project that it shows;
// any other one is reloaded here before its next work begins.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import type { ReloadEventStore } from "../../core/changes/reload-events.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { createWorkspaceOpencodeClient } from "../../core/engine-client/client.ts";
import { reloadOpencodeEngine } from "./reload.ts";

type Needs = {
  config: ServerConfig;
  reloadEvents: Pick<ReloadEventStore, "cursor" | "hasChanged">;
  reload?: typeof reloadOpencodeEngine;
  hasChatAtWork?(workspace: WorkspaceInfo): Promise<boolean>;
};

export type ProjectReloads = ReturnType<typeof createProjectReloads>;

export function createProjectReloads({
  config,
  reloadEvents,
  reload = reloadOpencodeEngine,
  hasChatAtWork = (workspace) => isAtWork(config, workspace),
}: Needs) {
  /** By project: the newest reload, and the last event that it takes in. */
  const newest = new Map<string, { cursor: number; done: Promise<void> }>();

  function reloadNoting(workspace: WorkspaceInfo, everyFolder: boolean): Promise<void> {
    const cursor = reloadEvents.cursor();
    const done = reload(config, workspace, { everyFolder });
    const reloaded = everyFolder ? config.workspaces.map(({ id }) => id) : [workspace.id];
    for (const id of reloaded) {
      const [before, entry] = [newest.get(id), { cursor, done }];
      newest.set(id, entry);
      done.catch(() => {
        // The changes are still to be read.
        if (newest.get(id) === entry) newest.set(id, { cursor: before?.cursor ?? 0, done });
      });
    }
    return done;
  }

  return {
    reload: (workspace: WorkspaceInfo) => reloadNoting(workspace, false),
    reloadEveryFolder: (workspace: WorkspaceInfo) => reloadNoting(workspace, true),

    /**
     * Call it before a chat of the project begins to work. A chat that works already would be cut
     * off, so the reload then waits for a later call. Never rejects.
     */
    async readCurrentSettings(workspace: WorkspaceInfo): Promise<void> {
      const last = newest.get(workspace.id);
      const isDue = reloadEvents.hasChanged(workspace.id, last?.cursor);
      try {
        if (!isDue) await last?.done;
        else if (!(await hasChatAtWork(workspace))) await reloadNoting(workspace, false);
      } catch (error) {
        console.warn(
          `[engine] could not reload ${workspace.id} before its work:`,
          messageOf(error),
        );
      }
    },
  };
}

async function isAtWork(config: ServerConfig, workspace: WorkspaceInfo): Promise<boolean> {
  const { data } = await createWorkspaceOpencodeClient(config, workspace).session.status();
  const statuses = isRecord(data) ? Object.values(data) : [];
  return statuses.some((status) => fieldsOf(status)["type"] !== "idle");
}
