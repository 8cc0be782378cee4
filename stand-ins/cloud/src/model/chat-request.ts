/*
 * Turns the raw body of a chat request into a checked request, its model and an effort level, or
 * throws a refusal with status 400. The checks run in a fixed order: shape, model, effort, empty
 * replies, then length, so the first that fails decides the refusal. Token counts are estimates
 * from byte lengths and see only the messages' texts; the usage figures of a completion rest on
 * the same estimate.
 */
import { Refusal } from "../service.ts";
import { MODELS, type Model } from "./models.ts";

export type Message = { role: string; content?: unknown; tool_calls?: unknown };
export type ChatRequest = {
  model: string;
  messages: Message[];
  tools?: { function?: { name?: string; description?: string } }[];
  max_tokens?: number;
  stream?: boolean;
  reasoning_effort?: string;
};

const EFFORTS = ["none", "minimal", "low", "medium", "high", "max"];
const BYTES_PER_TOKEN = 4;

/**
 * Rounds up: 5 bytes count as 2 tokens, an empty text as 0.
 */
export const tokensIn = (text: string) => Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN);

/** A message's texts; images and other parts have none. */
export function textsOf({ content }: Message): string[] {
  if (typeof content === "string") return [content];
  if (!Array.isArray(content)) return [];
  return content
    .filter((part) => part?.type === "text" && typeof part.text === "string")
    .map((part) => part.text);
}

type Read = { request: ChatRequest; model: Model; effort: string };

/** The request with its model and its level, or the refusal that the real API gives. */
export function readChatRequest(body: string): Read {
  const request = parse(body);
  // A body of `null` parses without an error, hence the `?.`; an empty list of messages passes.
  if (!Array.isArray(request?.messages) || !request.messages.every((one) => one?.role)) {
    throw refuse("invalid_request", "The body must be a JSON object with a list of messages.");
  }
  const model = MODELS.find(({ id }) => id === request.model);
  if (!model) throw refuse("model_not_found", `There is no model "${request.model}".`);

  const { reasoning_effort: effort, messages, max_tokens: room = 0 } = request;
  if (effort !== undefined && !EFFORTS.includes(effort)) {
    throw refuse(
      "invalid_reasoning_effort",
      `reasoning_effort must be one of: ${EFFORTS.join(", ")}.`,
    );
  }
  const takesEffort = model.supported_parameters.includes("reasoning_effort");
  if (effort !== undefined && !takesEffort) {
    throw refuse("unsupported_parameter", `${model.id} takes no reasoning_effort.`);
  }
  if (messages.some(isEmptyReply)) {
    throw refuse("empty_message", "An assistant message needs content or tool calls.");
  }
  const prompt = tokensIn(messages.flatMap(textsOf).join(""));
  // A missing max_tokens counts as 0. With a limit of 64,000, 60,000 tokens of messages and a
  // max_tokens of 4,000 just fit; 4,001 is refused.
  if (prompt + room > model.context_length) {
    const message = `${prompt} tokens of messages and max_tokens ${room} pass the ${model.context_length} of ${model.id}.`;
    throw refuse("context_length_exceeded", message);
  }
  // A request without a level gets the most expensive one.
  return { request, model, effort: effort ?? (takesEffort ? "max" : "none") };
}

const refuse = (code: string, message: string) => new Refusal(400, code, message);

/**
 * Broken JSON becomes undefined, so it gets the same refusal as a body of the wrong shape.
 */
function parse(body: string): ChatRequest | undefined {
  try {
    return JSON.parse(body);
  } catch {
    return undefined;
  }
}

/**
 * A tool call or a part that isn't text counts as content; text of nothing but white space
 * doesn't.
 */
function isEmptyReply(message: Message) {
  if (message.role !== "assistant") return false;
  if (Array.isArray(message.tool_calls) && message.tool_calls.length > 0) return false;
  const hasOtherParts =
    Array.isArray(message.content) && message.content.some((part) => part?.type !== "text");
  return !hasOtherParts && textsOf(message).join("").trim() === "";
}
