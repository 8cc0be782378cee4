// What telemetry reads of the engine's events: that a tool call finished, and that a turn ended. A
// call's input, output and title are the member's, and are never read.
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { isErrorType } from "@ombrelay/telemetry";
import { isAbortedError, readChatEvent } from "../../core/engine-client/chat-events.ts";
import { createEventSplitter } from "../../core/engine-client/event-stream.ts";

/** `start` and `end` are the engine's times, in milliseconds since the epoch. */
export type ToolEvent = {
  kind: "tool";
  chat: string;
  callId: string;
  tool: string;
  failed: boolean;
  start: number;
  end: number;
};

export type MessageEvent = ToolEvent | { kind: "ended"; chat: string; failure?: string };

/** Undefined for any other event. */
export function readMessageEvent(value: unknown): MessageEvent | undefined {
  // The stream of all folders wraps each event.
  const { payload } = fieldsOf(value);
  const event = isRecord(payload) ? payload : fieldsOf(value);
  if (event["type"] === "message.part.updated") return finishedTool(fieldsOf(event["properties"]));
  const read = readChatEvent(event);
  if (read?.kind !== "idle" && read?.kind !== "error") return undefined;
  const failure = read.kind === "error" ? failureOf(read.error) : undefined;
  return { kind: "ended", chat: read.sessionID, failure };
}

function finishedTool({ sessionID: chat, part }: Record<string, unknown>): ToolEvent | undefined {
  const { type, callID: callId, tool, state } = fieldsOf(part);
  const { status, time } = fieldsOf(state);
  const { start, end } = fieldsOf(time);
  if (type !== "tool" || (status !== "completed" && status !== "error")) return undefined;
  if (typeof chat !== "string" || typeof callId !== "string" || typeof tool !== "string")
    return undefined;
  if (typeof start !== "number" || typeof end !== "number") return undefined;
  return { kind: "tool", chat, callId, tool, failed: status === "error", start, end };
}

/** Undefined when the member pressed Stop, which is no failure. */
function failureOf(error: Record<string, unknown>): string | undefined {
  if (isAbortedError(error)) return undefined;
  let { name } = error;
  const { message } = fieldsOf(error["data"]);
  // Of a failure before any model call, the engine names the real error only in the message.
  if (name === "UnknownError" && typeof message === "string") {
    name = /^[A-Z][A-Za-z0-9]*Error\b/.exec(message)?.[0] ?? name;
  }
  return isErrorType(name) ? name : "unknown";
}

/** Every event that matters holds one of these. Most events are streamed tokens, and hold neither. */
const MARKS = ['"session.', '"type":"tool"'];
const MARK_BYTES = MARKS.map((mark) => Buffer.from(mark));

/** Returns a function that takes an event stream chunk by chunk. */
export const createMessageEventReader = (onEvent: (event: MessageEvent) => void) =>
  createEventSplitter(
    (data) => {
      const event = MARKS.some((mark) => data.includes(mark)) && readMessageEvent(jsonIn(data));
      if (event) onEvent(event);
    },
    { mayMatter: (bytes) => MARK_BYTES.some((mark) => bytes.includes(mark)) },
  );
