// How the model proxy rewrites a chat request from the engine for the model API. Each step returns
// the same object when it has nothing to change, so that an unchanged request goes out with its
// exact bytes. No step rejects a call.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { createRecent } from "@ombrelay/foundation/values/recent";
import type { ModelPick } from "../../core/state/app-rows.ts";
import { BRIVANE_AGENT_HEADER, ENGINE_ENVIRONMENT_START } from "../prompts/engine-requests.ts";

/** The parsed body of a chat request. */
export type ChatBody = Record<string, unknown>;

/** The engine's own helpers, which keep the model and the reply limit that the engine gives them. */
const UTILITY_AGENTS = ["compaction", "title", "summary"];

/** Whether a call is one of the agent's own turns. */
export function isAgentTurn({ headers }: Pick<Request, "headers">): boolean {
  const agent = headers.get(BRIVANE_AGENT_HEADER);
  return agent ? !UTILITY_AGENTS.includes(agent) : false;
}

const MAX_REMEMBERED_TURNS = 1000;

/** By chat: the model its turn began on, or null if none was locked. */
const turnPicks = createRecent<ModelPick | null>(MAX_REMEMBERED_TURNS);

/**
 * Sets the locked model in a call of the agent. A turn ends on the model it began with: a changed
 * lock applies from the member's next message.
 */
export function withModelLock(
  body: ChatBody,
  chat: string | null,
  lock: ModelPick | null,
): { body: ChatBody; pick: ModelPick | null } {
  const begun = chat && !beginsTurn(body) ? turnPicks.get(chat) : undefined;
  const pick = begun === undefined ? lock : begun;
  if (chat) turnPicks.set(chat, pick);
  return { body: pick ? withModel(body, pick.chat) : body, pick };
}

/** A turn is one message of the member and the model calls it takes. */
function beginsTurn({ messages }: ChatBody): boolean {
  const last = Array.isArray(messages) ? messages.at(-1) : undefined;
  return !isRecord(last) || last["role"] === "user";
}

const withModel = (body: ChatBody, model: unknown): ChatBody =>
  body["model"] === model ? body : { ...body, model };

type Resolvers = {
  /** The reasoning level for a call of the model that names none. */
  resolveLevel(model: unknown): string | undefined;
  /** The model's context window, which holds the prompt and the reply. */
  window?: number | null;
  /** Whether the reply may get more room than the engine asks for. */
  mayRaiseLimit?: boolean;
  /** The id that the model is billed by. */
  resolveModel?(model: unknown): unknown;
};

export function prepareChatRequest(
  body: ChatBody,
  { resolveLevel, window, mayRaiseLimit, resolveModel }: Resolvers,
): ChatBody {
  const { model } = body;
  const ordered = withChatFactsAfterTools(body);
  const messages = withoutEmptyAssistantReplies(ordered["messages"]);
  const whole = messages === ordered["messages"] ? ordered : { ...ordered, messages };
  const levelled = withReasoningDefault(whole, resolveLevel);
  const fitting = withRoomForReply(levelled, window, mayRaiseLimit);
  return resolveModel ? withModel(fitting, resolveModel(model)) : fitting;
}

/** The sentence in a tool's description that names this computer's temporary folder. */
const ENGINE_TEMP_FOLDER = /Use `[^`]+` for temporary work outside the workspace\./;
const TEMP_FOLDER_POINTER =
  "For temporary work outside the workspace, use the temporary folder named with the environment information.";

/**
 * Moves the per-chat facts behind the system prompt and the tools. The model API caches only an
 * identical prefix, and those two are the longest part of a request.
 */
export function withChatFactsAfterTools(body: ChatBody): ChatBody {
  const { messages, tools } = body;
  if (!Array.isArray(messages)) return body;
  const [system] = messages;
  const environment = isRecord(system) && system["role"] === "system" && environmentIn(system);
  const place = messages.findIndex((one) => isRecord(one) && one["role"] === "user");
  if (!environment || place < 0) return body;

  let { facts } = environment;
  const sharedTools = (Array.isArray(tools) ? tools : []).map((tool) => {
    const found = ENGINE_TEMP_FOLDER.exec(tool?.function?.description);
    if (!found) return tool;
    facts += `${found[0]}\n`;
    const description = found.input.replace(found[0], TEMP_FOLDER_POINTER);
    return { ...tool, function: { ...tool.function, description } };
  });

  const { content } = messages[place];
  const isText = typeof content === "string";
  if (!isText && !Array.isArray(content)) return body;
  const told = isText ? `${facts}\n${content}` : [{ type: "text", text: facts }, ...content];
  const moved = messages
    .with(0, { ...system, content: environment.rest })
    .with(place, { ...messages[place], content: told });
  return { ...body, messages: moved, ...(Array.isArray(tools) && { tools: sharedTools }) };
}

const ENVIRONMENT_END = "</env>";

/** The facts that the engine writes behind the agent's prompt, and the prompt without them. */
function environmentIn({ content }: Record<string, unknown>) {
  if (typeof content !== "string") return undefined;
  const start = content.indexOf(ENGINE_ENVIRONMENT_START);
  const close = start < 0 ? -1 : content.indexOf(ENVIRONMENT_END, start);
  if (close < 0) return undefined;
  const end = close + ENVIRONMENT_END.length;
  const next = content[end] === "\n" ? end + 1 : end;
  const rest = content.slice(0, start) + content.slice(next);
  return { facts: `${content.slice(start, end)}\n`, rest };
}

/**
 * The engine keeps a reply that came back empty and repeats it in every later request, which the
 * model API then refuses: one such reply would end the chat.
 */
export function withoutEmptyAssistantReplies(messages: unknown): unknown {
  if (!Array.isArray(messages)) return messages;
  const kept = messages.filter((message) => !isEmptyReply(message));
  return kept.length < messages.length ? kept : messages;
}

function isEmptyReply(message: unknown): boolean {
  if (!isRecord(message) || message["role"] !== "assistant") return false;
  const { content, tool_calls: calls } = message;
  return isBlank(content) && !(Array.isArray(calls) && calls.length > 0);
}

function isBlank(content: unknown): boolean {
  if (typeof content === "string") return content.trim() === "";
  if (Array.isArray(content)) return content.every((part) => partTextOf(part)?.trim() === "");
  return content === undefined || content === null;
}

/** A text part's text; none for an image or anything else. */
function partTextOf(part: unknown): string | undefined {
  const isText = isRecord(part) && part["type"] === "text" && typeof part["text"] === "string";
  return isText ? (part["text"] as string) : undefined;
}

/** A level that the request names is kept, even an invalid one: the model API validates it. */
export function withReasoningDefault(
  body: ChatBody,
  resolveLevel: Resolvers["resolveLevel"],
): ChatBody {
  if (Object.hasOwn(body, "reasoning_effort")) return body;
  const level = resolveLevel(body["model"]);
  return level ? { ...body, reasoning_effort: level } : body;
}

/** Enough for the longest file a model writes in one call; more could go into reasoning alone. */
const REPLY_CEILING = 100_000;

/**
 * Fits the reply limit to the window. The model API refuses a call whose prompt and limit together
 * pass it: a chat that has come so far would never be answered again, nor could it be summarised. The
 * engine's usual limit can also be too low, and a model is cut off there silently.
 */
export function withRoomForReply(
  body: ChatBody,
  window: number | null | undefined,
  mayRaiseLimit = false,
): ChatBody {
  const { max_tokens: limit, messages } = body;
  if (!window || typeof limit !== "number") return body;
  const free = window - gatewayPromptTokens(messages);
  const room = Math.min(free, mayRaiseLimit ? Math.max(limit, REPLY_CEILING) : limit);
  return room > 0 && room !== limit ? { ...body, max_tokens: room } : body;
}

/** Whether the messages alone fill the window, so that no limit gets the call answered. */
export const fillsWindow = ({ messages }: ChatBody, window: number | null | undefined): boolean =>
  Boolean(window) && gatewayPromptTokens(messages) >= Number(window);

const BYTES_PER_TOKEN = 4;

/** Estimates a prompt's tokens as the model API does: text only, by its size in bytes. */
export function gatewayPromptTokens(messages: unknown): number {
  let bytes = 0;
  for (const message of Array.isArray(messages) ? messages : []) {
    const content = isRecord(message) ? message["content"] : undefined;
    const texts = Array.isArray(content) ? content.map(partTextOf) : [content];
    for (const text of texts) if (typeof text === "string") bytes += Buffer.byteLength(text);
  }
  return Math.ceil(bytes / BYTES_PER_TOKEN);
}
