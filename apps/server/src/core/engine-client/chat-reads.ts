// Reads a workspace's chats for the server's clients: fetches them from its engine, validates them,
// and turns the engine's errors into errors about the chat.
import { bufferOf } from "@ombrelay/foundation/values/bytes";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { searchable } from "@ombrelay/foundation/values/texts";
import { findWorkspace } from "@ombrelay/foundation/workspaces/ids";
import type { ChatListQuery, ServerConfig } from "../config/server-config.ts";
import type { WorkspaceInfo } from "../config/workspace-info.ts";
import { ApiError } from "../http/errors.ts";
import {
  buildSession,
  buildSessionList,
  buildSessionMessages,
  buildSessionSnapshot,
} from "./chats.ts";
import {
  createWorkspaceOpencodeClient,
  type EngineClient,
  type EngineResult,
  unwrapOpencodeResult,
} from "./client.ts";
import { parseOpencodeErrorBody } from "./engine-folder.ts";
import { createListCheck } from "./list-check.ts";
import { askRunningEngine } from "./restarts.ts";

/** The data of the engine's response to a call of the route that `path` names. */
const answerOf = async (call: Promise<EngineResult>, path: string) =>
  unwrapOpencodeResult(await call, path);

const LIST_PATH = "/session";

/** More chats than a project has. Without a limit, an engine may choose one of its own. */
export const ALL_CHATS = 1_000_000;

/** A window polls for nearly the same list again and again. */
const checkList = createListCheck((json) =>
  buildSessionList(unwrapOpencodeResult({ data: parseOpencodeErrorBody(json) }, LIST_PATH)),
);

/**
 * The engine's list as its JSON bytes. Serialising thousands of chats again would dominate the
 * request.
 */
export const listWorkspaceSessions = (client: EngineClient, query: ChatListQuery) =>
  remapSessionReadError(async () => {
    const answer = await answerOf(client.session.list(query, { asBytes: true }), LIST_PATH);
    const list = bufferOf(answer as Uint8Array);
    checkList(list);
    return list;
  });

/** The workspace's list as JSON bytes, which needs no engine where the record has it. */
export async function listChats(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  query: ChatListQuery,
): Promise<Buffer> {
  const recorded = await config.chatRecord?.list(workspace, query);
  if (recorded) return recorded;
  const read = async () => {
    const current = findWorkspace(config.workspaces, workspace.id) ?? workspace;
    const client = createWorkspaceOpencodeClient(config, current);
    return (query.search ? searchSessions : listWorkspaceSessions)(client, query);
  };
  // The window would alarm the member about an engine that is back in a moment.
  const isSilent = (error: unknown) =>
    error instanceof ApiError && error.code === "opencode_unreachable";
  const list = await askRunningEngine(config, read, isSilent);
  void config.chatRecord?.fill(workspace);
  return list;
}

/** The engine's own search tells "Übung" from "übung". */
async function searchSessions(client: EngineClient, query: ChatListQuery): Promise<Buffer> {
  const { roots, search = "", start = 0, limit = ALL_CHATS } = query;
  const list = await listWorkspaceSessions(client, { roots, limit: ALL_CHATS });
  const chats: { title?: string }[] = JSON.parse(list.toString());
  const wanted = searchable(search);
  const found = chats.filter(({ title = "" }) => searchable(title).includes(wanted));
  return Buffer.from(JSON.stringify(found.slice(start, start + limit)));
}

/**
 * What `list` gives, as JSON bytes and without the hidden chats. It is never asked for more than twice
 * the limit. When the list is that full, hidden chats are left at its end, so that it isn't shorter than
 * the limit, which would tell the window that no older chats lie beyond it.
 */
export async function listSessionsWithout(
  hidden: ReadonlySet<string>,
  query: ChatListQuery,
  list: (query: ChatListQuery) => Promise<Buffer>,
): Promise<{ items: Uint8Array; hiddenAtEnd: number }> {
  if (hidden.size === 0) return { items: await list(query), hiddenAtEnd: 0 };
  const { limit } = query;
  const asked = limit && limit + Math.min(hidden.size, limit);
  const chats: { id: string }[] = JSON.parse((await list({ ...query, limit: asked })).toString());
  const kept = chats.filter(({ id }) => !hidden.has(id)).slice(0, limit);
  const isFull = asked !== undefined && chats.length >= asked;
  const others = limit && isFull ? chats.filter(({ id }) => hidden.has(id)) : [];
  const atEnd = others.slice(0, limit && limit - kept.length);
  return { items: Buffer.from(JSON.stringify([...kept, ...atEnd])), hiddenAtEnd: atEnd.length };
}

/** The chat, or the engine's error unchanged. */
export const askForSession = async (client: EngineClient, sessionID: string) =>
  buildSession(await answerOf(client.session.get({ sessionID }), `/session/${sessionID}`));

export const readWorkspaceSession = (client: EngineClient, sessionID: string) =>
  remapSessionReadError(() => askForSession(client, sessionID));

type Messages = { sessionID: string; limit?: number };

/**
 * The chat's messages as the engine's JSON bytes, and as values that lack the contents of attached
 * files. Parsing and serialising those contents would hold the server for seconds.
 */
async function askForMessages(client: EngineClient, asked: Messages) {
  const path = `/session/${asked.sessionID}/message`;
  const answer = await answerOf(client.session.messages(asked, { asBytes: true }), path);
  const json = bufferOf(answer as Uint8Array);
  const data = parseOpencodeErrorBody(withoutFileContents(json).toString());
  return { json, messages: buildSessionMessages(unwrapOpencodeResult({ data }, path)) };
}

export const readWorkspaceSessionMessages = (client: EngineClient, asked: Messages) =>
  remapSessionReadError(() => askForMessages(client, asked));

/** The messages are JSON bytes. */
export const readWorkspaceSessionSnapshot = (client: EngineClient, asked: Messages) =>
  remapSessionReadError(async () => {
    const path = `/session/${asked.sessionID}`;
    const [session, { json }, todos, statuses] = await Promise.all([
      answerOf(client.session.get(asked), path),
      askForMessages(client, asked),
      answerOf(client.session.todo(asked), `${path}/todo`),
      answerOf(client.session.status(), "/session/status"),
    ]);
    return { ...buildSessionSnapshot({ session, todos, statuses }), messages: json };
  });

const CONTENT_START = Buffer.from(";base64,");

/** The same JSON with every data URL cut off where its content begins. */
export function withoutFileContents(json: Buffer): Buffer {
  const kept: Buffer[] = [];
  let from = 0;
  for (let at = 0; (at = json.indexOf(CONTENT_START, from)) >= 0; ) {
    const start = at + CONTENT_START.length;
    const quote = json.indexOf('"', start);
    const content = json.subarray(start, quote < 0 ? json.length : quote);
    // In a text, an escaped quote may follow the content.
    const escaped = content.indexOf("\\");
    kept.push(json.subarray(from, start));
    from = start + (escaped < 0 ? content.length : escaped);
  }
  return from === 0 ? json : Buffer.concat([...kept, json.subarray(from)]);
}

/**
 * Turns the engine's error into one that says that the chat doesn't exist or the request was
 * invalid.
 */
async function remapSessionReadError<Answer>(read: () => Promise<Answer>): Promise<Answer> {
  try {
    return await read();
  } catch (error) {
    if (!(error instanceof ApiError) || error.code !== "opencode_request_failed") throw error;
    const { details } = error;
    const status = isRecord(details) ? details["status"] : undefined;
    if (status === 400) {
      const message = "OpenCode rejected the session read request";
      throw new ApiError(400, "invalid_query", message, details, { cause: error });
    }
    if (status === 404) {
      throw new ApiError(404, "session_not_found", "Session not found", details, { cause: error });
    }
    throw error;
  }
}
