// Keeps the record of the projects' chats (core/state/listed-chats.ts) true. A project's list is recorded
// when it was read whole. Before the first request that may change a chat there, the project is marked,
// and while it is marked the engine is asked: until its chats are read again when the engine stops, or
// at the next start if it was killed.
import { existsSync } from "node:fs";
import { basename } from "node:path";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { ChatRecord, ServerConfig } from "../config/server-config.ts";
import type { WorkspaceInfo } from "../config/workspace-info.ts";
import { openListedChats } from "../state/listed-chats.ts";
import { runningIn } from "./chats-of-projects.ts";
import { createWorkspaceOpencodeClient } from "./client.ts";
import { normalizeOpencodeDirectory, resolveOpencodeDirectory } from "./engine-folder.ts";

/** The longest that the engine's stop waits for the last reading of the lists. */
const LAST_READING_MS = 1000;

/** `database` is the file in which the engine keeps the chats. Each of the two engines has its own. */
export function createChatRecord(config: ServerConfig, database: string) {
  /** How often something was written in a folder. */
  const writes = new Map<string, number>();
  const filled = new Set<string>();

  /** Another computer may have a project of its own at the same path. */
  const folderOf = (workspace: WorkspaceInfo) =>
    config.engineInstances.isOurs(workspace) ? resolveOpencodeDirectory(workspace) : undefined;

  /** Records the workspace's chats, unless they are recorded, at work, or change meanwhile. */
  async function read(workspace: WorkspaceInfo) {
    const folder = folderOf(workspace);
    if (!folder) return;
    const before = writes.get(folder);
    try {
      const chats = await openListedChats(config);
      if (chats.isWhole(folder)) return;
      const client = createWorkspaceOpencodeClient(config, workspace);
      if ((await runningIn(client))?.length !== 0) return;
      const { ALL_CHATS, listWorkspaceSessions } = await import("./chat-reads.ts");
      const list = await listWorkspaceSessions(client, { limit: ALL_CHATS });
      const isCurrent = config.chatRecord === record && writes.get(folder) === before;
      if (isCurrent) chats.replace(folder, list.toString());
    } catch (error) {
      warn("record a project's chats", error);
    }
  }

  const record: ChatRecord = {
    async willChange(named, path = "") {
      const folder = normalizeOpencodeDirectory(named);
      const noteWrite = (one: string) => writes.set(one, (writes.get(one) ?? 0) + 1);
      noteWrite(folder);
      try {
        const chats = await openListedChats(config);
        chats.markChanged(folder);
        // The engine finds a chat by its id, whichever folder the request names.
        const [, chat] = /^\/+session\/([^/?]+)/i.exec(path) ?? [];
        for (const other of chat ? chats.foldersOf(chat) : []) {
          if (other === folder) continue;
          noteWrite(other);
          chats.markChanged(other);
        }
      } catch (error) {
        // The list is read again when the engine stops, so this matters only if the app is killed.
        warn("note that a project's chats change", error);
      }
    },

    async list(workspace, query) {
      const folder = folderOf(workspace);
      if (!folder) return undefined;
      try {
        const list = (await openListedChats(config)).list(folder, query);
        return list === undefined ? undefined : Buffer.from(list);
      } catch (error) {
        return warn("read a project's recorded chats", error);
      }
    },

    async fill(workspace) {
      const folder = folderOf(workspace);
      if (!folder || writes.has(folder) || filled.has(folder)) return;
      filled.add(folder);
      await read(workspace);
    },
  };

  return {
    /** Puts the record to use. Call it before the engine starts. */
    async begin(): Promise<void> {
      const chats = await openListedChats(config);
      chats.useFor(basename(database), { hasChats: existsSync(database) });
      config.chatRecord = record;
    },

    /** Records what has changed. Call it before the engine stops. */
    async readChanged(): Promise<void> {
      if (!config.chatRecord) return;
      const used = config.workspaces.filter((one) => config.engineInstances.has(one));
      await firstOf(mapBounded(used, read, 4), { ms: LAST_READING_MS });
    },

    /** Call it when the engine has stopped. */
    end(): void {
      config.chatRecord = undefined;
    },
  };
}

function warn(what: string, error: unknown): undefined {
  console.warn(`[sessions] could not ${what}:`, messageOf(error));
}
