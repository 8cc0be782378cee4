// A workspace's chats, for clients that don't use the engine's own API.
import { Readable } from "node:stream";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { plainWrite, readRequiredText, readStringField } from "../core/changes/write-steps.ts";
import type { ChatListQuery, ServerConfig } from "../core/config/server-config.ts";
import { stopChat } from "../core/engine-client/chats-of-projects.ts";
import { assertDone, createWorkspaceOpencodeClient } from "../core/engine-client/client.ts";
import { createResponse } from "../core/http/answers.ts";
import {
  parseOptionalBoolean,
  parseOptionalNonNegativeInteger,
  parseOptionalPositiveInteger,
} from "../core/http/bodies.ts";
import { invalidPayload, jsonResponse } from "../core/http/errors.ts";
import type { RouteContext } from "../core/http/routing.ts";
import type { WaitingMessages } from "../engine/proxy/waiting-messages.ts";
import type { WorkspaceOf } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

/**
 * Counted after the spaces around the title are dropped.
 */
const LONGEST_TITLE = 120;
const LONGEST_PROMPT = 100_000;

// Whatever validates chats needs zod, which is too large to load before the server listens.
const loadReads = () => import("../core/engine-client/chat-reads.ts");

type Needs = {
  config: ServerConfig;
  workspaceOf: WorkspaceOf;
  /**
   * Only `hold` is needed here, so a caller can supply that alone.
   */
  waitingMessages: Pick<WaitingMessages, "hold">;
  /** The chats that scheduled runs made in the workspace. */
  runChats(workspaceId: string): Promise<ReadonlySet<string>>;
  /**
   * Called once the engine has confirmed the deletion, never for one that failed.
   */
  onChatDeleted(chat: string): Promise<void>;
};

export function createChatRoutes({
  config,
  workspaceOf,
  waitingMessages,
  runChats,
  onChatDeleted,
}: Needs): RouteHandlers {
  const clientOf = async (context: RouteContext) =>
    createWorkspaceOpencodeClient(config, await workspaceOf(context));

  /** The list is worth more with the runs' chats in it than not at all. */
  const runChatsOrNone = (workspaceId: string) =>
    runChats(workspaceId).catch((error: unknown) => {
      // A failure is logged and becomes an empty set, which hides nothing: the list then also
      // shows the runs' chats.
      console.warn("[sessions] could not read the scheduled runs' chats:", messageOf(error));
      return new Set<string>();
    });

  return {
    "POST /workspace/:id/sessions": plainWrite(async (context) => {
      const workspace = await workspaceOf(context);
      const body = await context.readBody();
      // Title and prompt are checked before the engine is asked for anything, so a refused request
      // leaves no chat behind.
      const asked = {
        title: readRequiredText(body, "title", LONGEST_TITLE),
        prompt: promptIn(body),
      };
      const { createWorkspaceSession } = await import("../core/engine-client/create-chat.ts");
      // A function and not a promise, because `hold` has to decide when the creation begins.
      const create = () =>
        createWorkspaceSession(createWorkspaceOpencodeClient(config, workspace), asked);
      // Only a chat that starts work goes through `hold`. One without a prompt is created straight
      // away.
      const made = asked.prompt ? waitingMessages.hold({ workspace }, create) : create();
      return jsonResponse(await made, 201);
    }),

    "GET /workspace/:id/sessions": async (context) => {
      const workspace = await workspaceOf(context);
      // `withoutRuns` is taken out because the engine doesn't know it. The rest is the query for
      // the engine.
      const { withoutRuns, ...query } = listQueryIn(context.url);
      // The runs' chats are looked up only when they are to be hidden. Otherwise an empty set lets
      // everything through.
      const hidden = withoutRuns ? await runChatsOrNone(workspace.id) : new Set<string>();
      const { listChats, listSessionsWithout } = await loadReads();
      // Takes its query as an argument, so `listSessionsWithout` decides what is asked for.
      const list = (asked: ChatListQuery) => listChats(config, workspace, asked);
      const { items, hiddenAtEnd } = await listSessionsWithout(hidden, query, list);
      // Which of the last chats are runs', so that the window can leave them out.
      const end = hiddenAtEnd > 0 ? `,"runsAtEnd":${hiddenAtEnd}}` : "}";
      // `items` is already JSON and is not parsed again. With two hidden at the end, the body
      // reads {"items":[…],"runsAtEnd":2}, and with none the field is absent.
      return jsonOfPieces('{"items":', items, end);
    },

    "GET /workspace/:id/sessions/:sessionId": async (context) => {
      const client = await clientOf(context);
      const { readWorkspaceSession } = await loadReads();
      return jsonResponse({ item: await readWorkspaceSession(client, chatIn(context)) });
    },

    "POST /workspace/:id/sessions/:sessionId/move": plainWrite(async (context) => {
      const { destinationWorkspaceId, ...others } = await context.readBody();
      const isNamed = typeof destinationWorkspaceId === "string" && destinationWorkspaceId !== "";
      // Unknown fields are refused, not ignored: a client that sends `moveChanges` must not
      // believe that its changes went along.
      if (!isNamed || Object.keys(others).length > 0) {
        throw invalidPayload("destinationWorkspaceId is required");
      }
      const source = await workspaceOf(context);
      // The destination's id goes through the same lookup as the one in the URL, so an unknown one
      // fails in the same way.
      const destination = await workspaceOf({ params: { id: destinationWorkspaceId } });
      const sessionID = context.params["sessionId"] ?? "";
      const { moveWorkspaceSession } = await import("../core/engine-client/move-chat.ts");
      return { item: await moveWorkspaceSession(config, { sessionID, source, destination }) };
    }),

    "GET /workspace/:id/sessions/:sessionId/messages": async (context) => {
      const client = await clientOf(context);
      const asked = { sessionID: chatIn(context), limit: limitIn(context.url) };
      const { readWorkspaceSessionMessages } = await loadReads();
      const { json } = await readWorkspaceSessionMessages(client, asked);
      return jsonOfPieces('{"items":', json, "}");
    },

    "GET /workspace/:id/sessions/:sessionId/snapshot": async (context) => {
      const client = await clientOf(context);
      const asked = { sessionID: chatIn(context), limit: limitIn(context.url) };
      const { readWorkspaceSessionSnapshot } = await loadReads();
      const { messages, ...others } = await readWorkspaceSessionSnapshot(client, asked);
      // Cuts the last two braces so that the messages can follow as one more field:
      // {"item":{"session":…}} becomes {"item":{"session":…, then "messages": and the closing
      // braces. This needs at least one field in `others`, or the comma would come first.
      const start = JSON.stringify({ item: others }).slice(0, -"}}".length);
      return jsonOfPieces(`${start},"messages":`, messages, "}}");
    },

    "DELETE /workspace/:id/sessions/:sessionId": plainWrite(async (context) => {
      const client = await clientOf(context);
      const sessionID = chatIn(context);
      // The chat is stopped first, so that no run is still at work in a session that is being
      // deleted.
      await stopChat(client, sessionID);
      // Throws unless the engine confirms, so `onChatDeleted` never runs for a chat that may still
      // exist.
      assertDone(await client.session.delete({ sessionID }), `/session/${sessionID}`);
      await onChatDeleted(sessionID);
      return { ok: true };
    }),
  };
}

/** Streamed in pieces, since concatenating thousands of chats would double their memory. */
function jsonOfPieces(start: string, json: Uint8Array, end: string) {
  const pieces = [Buffer.from(start), json, Buffer.from(end)];
  // `Readable.from` makes a stream of objects by default. Turning that off gives a plain byte
  // stream.
  const content = Readable.from(pieces, { objectMode: false });
  return createResponse({ headers: { "Content-Type": "application/json" }, content });
}

/** The chat that a request's ":sessionId" names. */
export function chatIn({ params }: Pick<RouteContext, "params">): string {
  // An id of nothing but spaces counts as missing.
  const id = params["sessionId"]?.trim();
  if (!id) throw invalidPayload("sessionId is required");
  return id;
}

/**
 * Undefined when the request has no limit, and an error for one such as 0.
 */
const limitIn = ({ searchParams }: URL) =>
  parseOptionalPositiveInteger(searchParams.get("limit"), "limit");

/**
 * Each field is undefined when its parameter is absent. A blank `search` is treated as absent too,
 * whereas an empty `withoutRuns` is an error.
 */
function listQueryIn(url: URL) {
  const { searchParams } = url;
  return {
    roots: parseOptionalBoolean(searchParams.get("roots"), "roots"),
    start: parseOptionalNonNegativeInteger(searchParams.get("start"), "start"),
    search: searchParams.get("search")?.trim() || undefined,
    limit: limitIn(url),
    withoutRuns: parseOptionalBoolean(searchParams.get("withoutRuns"), "withoutRuns"),
  };
}

function promptIn(body: Record<string, unknown>): string | undefined {
  // Compared strictly with these three, so 0 or false isn't mistaken for an absent prompt.
  if (["", null, undefined].some((none) => body["prompt"] === none)) return undefined;
  // Reached by a prompt that was given but holds no text, such as " ". The line after it then
  // applies the length limit.
  if (!readStringField(body, "prompt")) throw invalidPayload("prompt must be a non-empty string");
  return readRequiredText(body, "prompt", LONGEST_PROMPT);
}
