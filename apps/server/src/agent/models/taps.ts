// Watchers of model calls. One logs the size of each chat's first request; for test builds, others
// write a line of metrics for each call and a copy of what was sent.
import { appendFileSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import {
  createEventSplitter,
  EVENT_END,
  isEventStream,
} from "../../core/engine-client/event-stream.ts";
import type { ServerLogger } from "../../core/http/server-log.ts";
import type { AnswerWatcher } from "./answer-stream.ts";
import type { ChatBody } from "./rewrites.ts";

/**
 * Chat models have windows of at least 64k tokens, of which the engine keeps half for the reply. An
 * organisation's connections alone, with their tools, can fill the other half.
 */
const WARN_ABOVE_PROMPT_TOKENS = 32_000;

/** The chats whose first request has been logged in this run of the app. */
const loggedChats = new Set<string>();

type FirstRequest = {
  chat: string | null;
  /** What was sent. */
  body: ChatBody | undefined;
  answer: Response;
  log: ServerLogger["log"] | undefined;
};

/** Logs how large a chat's first request was, by the model API's own count. */
export function watchFirstRequest(call: FirstRequest): AnswerWatcher | undefined {
  const { chat, body, answer, log } = call;
  if (!log || !chat || !body || loggedChats.has(chat) || !isEventStream(answer)) return undefined;
  const tools = toolsOfFirstRequest(body);
  if (tools === 0) return undefined;

  let size = 0;
  const read = createEventSplitter((data) => {
    const { prompt_tokens: counted } = usageIn(data);
    if (Number.isInteger(counted) && Number(counted) > 0) size = Number(counted);
  });
  return {
    read,
    end(ending) {
      read(EVENT_END);
      if (ending !== "whole" || size === 0 || loggedChats.has(chat)) return;
      loggedChats.add(chat);
      const isLarge = size > WARN_ABOVE_PROMPT_TOKENS;
      const about = `First request of chat ${chat}: ${size} prompt tokens, tools: ${tools}`;
      log(
        isLarge ? "warn" : "info",
        isLarge
          ? `${about}, over the ${WARN_ABOVE_PROMPT_TOKENS} the 64k window floor assumes.`
          : `${about}.`,
        { "session.id": chat, "prompt.tokens": size, "tools.count": tools },
      );
    },
  };
}

/** Zero for a title request, which has no tools, and for any request after the chat's first. */
function toolsOfFirstRequest({ tools, messages }: ChatBody): number {
  const all = Array.isArray(messages) ? messages : [];
  const asked = all.filter((one) => isRecord(one) && one["role"] === "user").length;
  return Array.isArray(tools) && asked <= 1 ? tools.length : 0;
}

/** The token usage in an event. The model API sends it in one event at the end of the stream. */
function usageIn(data: string): Record<string, unknown> {
  return data.includes('"usage"') ? fieldsOf(fieldsOf(jsonIn(data)).usage) : {};
}

/** A call as the test builds' observers name it. */
type EvalCall = { chat: string | null; agent: string | null; sent: Uint8Array | undefined };

/** Adds a line of numbers to a file for each call. */
export function logEvalCall(
  file: string | undefined,
  { chat, agent, sent }: EvalCall,
  { status }: Response,
): AnswerWatcher | undefined {
  if (!file) return undefined;
  const counts: Record<string, number | null> = { prompt: null, cached: null, completion: null };
  const count = (name: string, value: unknown) => {
    if (typeof value === "number" && Number.isFinite(value)) counts[name] = value;
  };
  let isWritten = false;
  const write = () => {
    if (isWritten) return;
    isWritten = true;
    const requestBytes = sent?.byteLength ?? 0;
    const line = JSON.stringify({ session: chat, agent, status, requestBytes, ...counts });
    appendFileSync(file, `${line}\n`);
  };
  const read = createEventSplitter((data) => {
    const usage = usageIn(data);
    count("prompt", usage["prompt_tokens"]);
    count("cached", fieldsOf(usage["prompt_tokens_details"])["cached_tokens"]);
    count("completion", usage["completion_tokens"]);
    // A measuring client disconnects at this event, before the stream ends.
    if (data.trim() === "[DONE]") write();
  });
  return {
    read,
    end(ending) {
      read(EVENT_END);
      if (ending === "whole") write();
    },
  };
}

let savedBodies = 0;

/** Saves what was sent, the member's words included, as a file of its own. */
export function saveEvalBody(folder: string | undefined, { chat, agent, sent }: EvalCall): void {
  if (!folder || !sent) return;
  savedBodies += 1;
  const number = String(savedBodies).padStart(4, "0");
  const name = `${namePart(chat)}-${number}-${namePart(agent)}.json`;
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, name), sent, { mode: 0o600 });
  } catch {
    // Failing to save the copy must not fail the engine's call.
  }
}

/** The chat and the agent come from a request, so they must not be able to escape the folder. */
const namePart = (text: string | null) => text?.replace(/[^\w.%-]/g, "_").slice(0, 100) || "none";
