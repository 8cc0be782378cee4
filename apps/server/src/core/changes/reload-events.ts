// What the running engine must reload to see. The window polls these events and asks for the reload.
import type { ServerConfig } from "../config/server-config.ts";
import type { WorkspaceInfo } from "../config/workspace-info.ts";

export type ReloadReason = "config" | "mcp" | "skills" | "agents" | "commands" | "plugins";

/** What changed. Switching something on or off is "updated". */
export type ReloadTrigger = {
  type: "config" | "mcp" | "skill" | "agent" | "command" | "plugin";
  name?: string;
  action: "added" | "removed" | "updated";
  path?: string;
};

export type ReloadEvent = {
  /** Its place in the store's order; see `cursor`. */
  seq: number;
  workspaceId: string;
  reason: ReloadReason;
  /** The newest of the changes that the event stands for. */
  trigger: ReloadTrigger;
  timestamp: number;
};

export type ReloadEventStore = ReturnType<typeof createReloadEventStore>;

/** Changes of one kind that follow each other this closely are one event. */
const DEBOUNCE_MS = 750;
/** Windows poll every few seconds: one that is further behind reloads for any event. */
const KEPT_EVENTS = 500;

export function createReloadEventStore() {
  const eventsById = new Map<string, ReloadEvent[]>();
  // Starts above every cursor of an earlier run, so a window that outlives a restart misses
  // nothing.
  let cursor = Date.now();

  return {
    recordDebounced(workspaceId: string, reason: ReloadReason, trigger: ReloadTrigger): void {
      const timestamp = Date.now();
      const isMerged = (event: ReloadEvent) =>
        event.reason === reason && timestamp - event.timestamp <= DEBOUNCE_MS;
      // A merged event moves to the end: a window that polled in between must hear of it again.
      const earlier = (eventsById.get(workspaceId) ?? []).filter((event) => !isMerged(event));
      cursor += 1;
      const event = { seq: cursor, workspaceId, reason, trigger, timestamp };
      eventsById.set(workspaceId, [...earlier, event].slice(-KEPT_EVENTS));
    },

    /**
     * Notes a change that the window needn't hear of: it asks by itself for the reload of the project
     * that it shows, or the project is reloaded before its next message.
     */
    markChanged(): void {
      cursor += 1;
    },

    /** The workspace's events after the cursor `since`, oldest first; all without a usable one. */
    list: (workspaceId: string, since?: number): ReloadEvent[] =>
      (eventsById.get(workspaceId) ?? []).filter(({ seq }) => seq > (since || 0)),

    /** The number of the newest change, which each change raises. */
    cursor: () => cursor,
  };
}

type Recorder = Pick<ReloadEventStore, "recordDebounced">;

export function emitReloadEvent(
  store: Recorder,
  workspace: Pick<WorkspaceInfo, "id">,
  reason: ReloadReason,
  trigger: ReloadTrigger,
): void {
  store.recordDebounced(workspace.id, reason, trigger);
}

/**
 * Tells every project on this computer: what an engine reloads to see holds for the whole app. A
 * change made through another computer's workspace concerns that one's engine as well.
 */
export function emitToEveryProject(
  { config, reloadEvents }: { config: Pick<ServerConfig, "workspaces">; reloadEvents: Recorder },
  reason: ReloadReason,
  trigger: ReloadTrigger,
  madeIn?: Pick<WorkspaceInfo, "id">,
): void {
  for (const workspace of config.workspaces) {
    const isTold = workspace.workspaceType !== "remote" || workspace.id === madeIn?.id;
    if (isTold) emitReloadEvent(reloadEvents, workspace, reason, trigger);
  }
}

/** The trigger of a changed configuration file. */
export function buildConfigTrigger(path: string): ReloadTrigger {
  const name = path.split(/[\\/]/).findLast((segment) => segment !== "") ?? "opencode.json";
  return { type: "config", name, action: "updated", path };
}
