// Tells the engine which folders a chat was given, so that it doesn't ask the member about them.
// What the agent may reach is decided by the guards, from the record, which is updated before the
// engine's rules.
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import type { ServerConfig } from "../config/server-config.ts";
import { isProject } from "../config/workspace-info.ts";
import {
  createWorkspaceOpencodeClient,
  type EngineClient,
  type PermissionRule,
} from "../engine-client/client.ts";
import { externalDirectoryKey } from "../engine-client/folder-pattern.ts";
import { loopbackFetch } from "../http/outbound.ts";
import { isChatFolder } from "./chat-folder.ts";
import {
  ADDED_FOLDERS_FILE,
  type ChatFoldersEntry,
  chatCopiesDir,
  readAddedFoldersAt,
  readChatFoldersAt,
} from "./read-record.ts";
import { dropChat } from "./record.ts";

/** This server's record of added folders: the engine's plugins look for it beside their settings. */
export const addedFoldersFile = ({ configPath }: Pick<ServerConfig, "configPath">): string =>
  join(serverRoots({ configPath }).server.runtimeDir, ADDED_FOLDERS_FILE);

/** The engine uses the last matching rule, so a folder's rule comes after those of its parents. */
export function chatFolderRules({ folders, aliases, removed }: ChatFoldersEntry): PermissionRule[] {
  const actions = new Map<string, "allow" | "ask">();
  for (const pattern of patternsOf([...folders, ...aliases])) actions.set(pattern, "allow");
  for (const pattern of patternsOf(removed)) actions.set(pattern, "ask");
  const depthOf = (pattern: string) => pattern.split("/").filter(Boolean).length;
  return [...actions]
    .sort(([a], [b]) => depthOf(a) - depthOf(b) || a.localeCompare(b))
    .map(([pattern, action]) => ({ permission: "external_directory", pattern, action }));
}

/** The record has composed names, and a folder from a Mac may have a decomposed one on the disk. */
const patternsOf = (folders: readonly string[]) =>
  folders.flatMap((folder) => [folder, folder.normalize("NFD")]).map(externalDirectoryKey);

/** Sends the chat's whole list of rules, which the engine appends to those the chat has. */
export async function writeChatRules(
  client: EngineClient,
  chat: string,
  entry: ChatFoldersEntry,
): Promise<void> {
  const permission = chatFolderRules(entry);
  const { error, response } = await client.session.update({ sessionID: chat, permission });
  if (error === undefined) return;
  const answer = response?.status ?? "no answer";
  throw new Error(`the engine did not take the chat's rules (${answer})`, { cause: error });
}

/** Whether the rules a chat has end with the wanted ones. */
export function rulesAreCurrent(held: unknown, wanted: readonly PermissionRule[]): boolean {
  if (!Array.isArray(held) || held.length < wanted.length) return false;
  const last = held.slice(held.length - wanted.length);
  return wanted.every(
    ({ permission, pattern, action }, at) =>
      last[at]?.permission === permission &&
      last[at].pattern === pattern &&
      last[at].action === action,
  );
}

/**
 * Writes the rules of every chat that lacks them. A chat whose rules can't be written keeps its
 * entry.
 */
export async function repairChatRules(client: EngineClient, file: string): Promise<void> {
  for (const [chat, entry] of await readAddedFoldersAt(file)) {
    if (entry.folders.length + entry.removed.length === 0) continue;
    const { data } = await client.session.get({ sessionID: chat });
    const held = isRecord(data) ? data["permission"] : undefined;
    if (rulesAreCurrent(held, chatFolderRules(entry))) continue;
    // The member may have changed the chat's folders since the record was read.
    const latest = await readChatFoldersAt(file, chat);
    await writeChatRules(client, chat, latest).catch(() => {});
  }
}

type KeeperOptions = {
  config: ServerConfig;
  home: string;
  /** Holds each chat's copies of files first changed in its added folders. */
  copiesRoot: string;
  retryMs?: number;
};

/**
 * Keeps the rules and the record in step with the engine across its restarts: repairs the chats'
 * rules once the engine works in their folder, and forgets each chat that it deletes.
 */
export function keepAddedFolderRules({
  config,
  home,
  copiesRoot,
  retryMs = 2_000,
}: KeeperOptions): () => Promise<void> {
  const stopping = new AbortController();
  const { signal } = stopping;
  const file = addedFoldersFile(config);

  async function followEngine(): Promise<void> {
    const workspace = config.workspaces.find(
      (one) => isProject(one) && isChatFolder(one.path, home),
    );
    if (!workspace) return;
    const client = createWorkspaceOpencodeClient(config, workspace, {
      fetch: (address, options) => loopbackFetch(address, { ...options, signal }),
    });
    let isRepaired = false;
    for await (const event of client.event.subscribeEverywhere(signal)) {
      // Before the first work in the folder, the repair alone would start its connectors.
      if (!isRepaired && config.engineInstances.has(workspace)) {
        isRepaired = true;
        await repairChatRules(client, file);
      }
      const chat = deletedChat(event);
      if (chat) await forget(chat);
    }
  }

  async function forget(chat: string) {
    await dropChat(file, chat);
    await rm(chatCopiesDir(copiesRoot, chat), { recursive: true, force: true }).catch(() => {});
  }

  async function keep() {
    while (!signal.aborted) {
      await followEngine().catch(() => {});
      // An engine that is down, or restarts at another address, is looked for again.
      await wait(retryMs, undefined, { signal, ref: false }).catch(() => {});
    }
  }

  const ended = keep();
  return async () => {
    stopping.abort();
    await ended;
  };
}

function deletedChat(event: unknown): string | undefined {
  if (!isRecord(event) || event["type"] !== "session.deleted") return undefined;
  const chat = isRecord(event["properties"]) && event["properties"]["sessionID"];
  return typeof chat === "string" && chat.trim() ? chat : undefined;
}
