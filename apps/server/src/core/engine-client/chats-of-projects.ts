// Finds a chat among this computer's projects, and stops those that are at work.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, pathTextOf } from "@ombrelay/foundation/values/texts";
import type { ServerConfig } from "../config/server-config.ts";
import { MAX_SUBAGENT_DEPTH } from "./chat-ancestors.ts";
import { createWorkspaceOpencodeClient, type EngineClient, type PermissionRule } from "./client.ts";

/** Those of this computer's projects in which a chat may be at work. */
const usedProjects = ({ workspaces, engineInstances }: ServerConfig) =>
  workspaces.filter((one) => one.workspaceType !== "remote" && engineInstances.has(one));

const usedClients = (config: ServerConfig) =>
  usedProjects(config).map((workspace) => createWorkspaceOpencodeClient(config, workspace));

export type ChatPlace = {
  directory?: string;
  /** The member's added folders are recorded for this chat: the topmost above a sub-agent's. */
  topChat: string;
  rules?: PermissionRule[];
};

/** Which folder a chat runs in, and the rules of the agent that wrote the given message. */
export async function engineChatOf(
  config: ServerConfig,
  sessionID: string | undefined,
  messageID?: string,
): Promise<ChatPlace | undefined> {
  const found = sessionID && (await findChat(config, sessionID));
  if (!found) return undefined;
  const { client, chat } = found;
  const directory = typeof chat["directory"] === "string" ? chat["directory"] : undefined;
  const topChat = await topChatOf(client, sessionID, chat);
  if (!topChat) return undefined;
  return { directory, topChat, rules: await rulesOfAuthor(client, sessionID, messageID) };
}

export async function isArchivedChat(config: ServerConfig, sessionID: string): Promise<boolean> {
  const found = await findChat(config, sessionID);
  return !!fieldsOf(found?.chat["time"])["archived"];
}

/** Returns the chat with a client for its folder: the engine promises its messages to no other. */
async function findChat(config: ServerConfig, sessionID: string) {
  for (const project of usedProjects(config)) {
    const asked = createWorkspaceOpencodeClient(config, project);
    const { data: chat } = await asked.session.get({ sessionID });
    if (!isRecord(chat)) continue;
    const directory = pathTextOf(chat["directory"]) ?? project.directory;
    return { client: createWorkspaceOpencodeClient(config, { ...project, directory }), chat };
  }
  return undefined;
}

/** Undefined when the engine doesn't give a chat on the way up. */
async function topChatOf(client: EngineClient, sessionID: string, chat: unknown) {
  for (let depth = 0; depth < MAX_SUBAGENT_DEPTH && isRecord(chat); depth += 1) {
    const above = nonBlank(chat["parentID"]);
    if (!above) return sessionID;
    sessionID = above;
    chat = (await client.session.get({ sessionID })).data;
  }
  return undefined;
}

async function rulesOfAuthor(client: EngineClient, sessionID: string, messageID?: string) {
  if (!messageID) return undefined;
  const { data: message } = await client.session.message({ sessionID, messageID });
  const info = isRecord(message) ? message["info"] : undefined;
  if (!isRecord(info) || info["role"] !== "assistant") return undefined;
  const { data: agents } = await client.app.agents();
  const author = Array.isArray(agents) && agents.find((agent) => agent?.name === info["agent"]);
  return Array.isArray(author?.permission) ? (author.permission as PermissionRule[]) : undefined;
}

/** The ids of the busy chats; undefined when the engine didn't respond. */
export async function runningIn({ session }: EngineClient): Promise<string[] | undefined> {
  const { data } = await session.status();
  if (!isRecord(data)) return undefined;
  const isBusy = (status: unknown) => isRecord(status) && status["type"] !== "idle";
  return Object.keys(data).filter((id) => isBusy(data[id]));
}

/**
 * The ids of all busy chats; undefined when an engine didn't respond, since the list may be
 * incomplete.
 */
export async function runningSessions(config: ServerConfig): Promise<Set<string> | undefined> {
  const running = await Promise.all(usedClients(config).map(runningIn));
  return running.includes(undefined) ? undefined : new Set(running.flatMap((ids) => ids ?? []));
}

/** Stops the workspace's chats that are busy now, as the member's Stop does, once `before` is done. */
export async function stopRunningIn(client: EngineClient, before?: Promise<void>): Promise<void> {
  const running = (await runningIn(client)) ?? [];
  await before;
  await Promise.all(running.map((sessionID) => client.session.abort({ sessionID })));
}

/** The same for every project. One on which the engine hangs holds up no other. */
export async function stopRunningSessions(config: ServerConfig, before: Promise<void>) {
  await Promise.all([before, ...usedClients(config).map((one) => stopRunningIn(one, before))]);
}

/** A tool that doesn't end holds up nothing else. */
const STOP_WAIT_MS = 2000;

/**
 * Stops one chat, as the member's Stop does. Call it before a deletion, too: the engine promises only
 * that the chat is gone, and nobody could stop its agent any more.
 */
export async function stopChat({ session }: EngineClient, sessionID: string) {
  await firstOf(session.abort({ sessionID }), { ms: STOP_WAIT_MS });
}
