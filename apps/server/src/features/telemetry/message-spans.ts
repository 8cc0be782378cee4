// A span for each prompt, from its sending until its chat is idle or has failed, with a span for
// each tool call below it. The events are read in passing from the windows' own event streams.
import { Readable } from "node:stream";
import type { SpanHandle, TelemetryService } from "@ombrelay/telemetry";
import { isEventStream } from "../../core/engine-client/event-stream.ts";
import { contentOf, createResponse } from "../../core/http/answers.ts";
import type { HttpResponse } from "../../core/http/messages.ts";
import { chatPostOf, type EngineRequest } from "../../engine/proxy/engine-request.ts";
import {
  createMessageEventReader,
  type MessageEvent,
  readMessageEvent,
  type ToolEvent,
} from "./message-events.ts";
import { createToolNames } from "./tool-names.ts";

const MAX_OPEN = 200;
const MAX_AGE_MS = 60 * 60_000;
const MAX_TOOLS_SEEN = 1000;
const PROMPT_ACTIONS = ["prompt_async", "message"];
const EVENT_PATHS = ["/event", "/global/event"];

export type MessageListener = {
  /** Called for each stream that reports the call, whether or not its message is still open. */
  tool(chat: string, recordName: string, engineName: string, failed: boolean): void;
  /** A scheduled run has started. */
  run(): void;
};

type OpenMessage = { span: SpanHandle; timer: NodeJS.Timeout; recordedCalls: Set<string> };

export type MessageSpans = ReturnType<typeof createMessageSpans>;

export function createMessageSpans(
  telemetry: Pick<TelemetryService, "startSpan">,
  { maxAgeMs = MAX_AGE_MS } = {},
) {
  /** By chat, oldest first. The chat's id is only this key, and no span carries it. */
  const open = new Map<string, OpenMessage>();
  const toolNames = createToolNames();
  let listener: MessageListener | undefined;

  function track(chat: string, span: SpanHandle): void {
    end(chat);
    const [oldest] = open.keys();
    if (oldest !== undefined && open.size >= MAX_OPEN) end(oldest);
    const timer = setTimeout(() => end(chat), maxAgeMs).unref();
    open.set(chat, { span, timer, recordedCalls: new Set() });
  }

  /** With `only`, a newer message of the same chat stays open. */
  function end(chat: string, failure?: string, only?: SpanHandle): void {
    const message = open.get(chat);
    if (!message || (only && message.span !== only)) return;
    open.delete(chat);
    clearTimeout(message.timer);
    message.span.end(failure);
  }

  function recordTool(call: ToolEvent): void {
    const { chat, callId, failed } = call;
    const name = toolNames.nameOf(call);
    listener?.tool(chat, name, call.tool, failed);
    const message = open.get(chat);
    if (!message) return;
    // Every window's stream reports the same call.
    const { recordedCalls } = message;
    if (recordedCalls.has(callId) || recordedCalls.size >= MAX_TOOLS_SEEN) return;
    recordedCalls.add(callId);
    toolNames.forget(callId);
    const attributes = {
      "gen_ai.tool.name": name,
      "brivane.tool.outcome": failed ? "error" : "completed",
    };
    message.span
      .run(() => telemetry.startSpan(`execute_tool ${name}`, attributes, { startTime: call.start }))
      .end(failed ? "tool_error" : undefined, call.end);
  }

  function take(event: MessageEvent | undefined): void {
    try {
      if (event?.kind === "tool") recordTool(event);
      else if (event) end(event.chat, event.failure);
    } catch {
      // Only a record is lost. The stream's reader must not notice.
    }
  }

  async function sendPrompt(chat: string, proxy: () => Promise<HttpResponse>) {
    const span = telemetry.startSpan("message", { "brivane.trigger": "member" });
    track(chat, span);
    let answer: HttpResponse | undefined;
    try {
      answer = await proxy();
      return answer;
    } finally {
      if (!answer?.ok) end(chat, "rejected", span);
    }
  }

  return {
    /** Proxies the request, and returns the engine's response with its content unchanged. */
    watch(asked: EngineRequest, proxy: () => Promise<HttpResponse>) {
      const chat = asked.member && chatPostOf(asked, PROMPT_ACTIONS);
      if (chat) return sendPrompt(chat, proxy);
      if (asked.method !== "GET" || !EVENT_PATHS.includes(asked.path)) return proxy();
      return proxy().then((answer) =>
        isEventStream(answer) ? tapped(answer, createMessageEventReader(take)) : answer,
      );
    },

    /** Starts the trace of a scheduled run. It ends with the run's chat or the run, whichever is first. */
    startRun() {
      listener?.run();
      const span = telemetry.startSpan(
        "message",
        { "brivane.trigger": "scheduled" },
        { root: true },
      );
      let attached: string | undefined;
      let hasEnded = false;
      return {
        attach(chat: string): void {
          if (hasEnded) return;
          attached = chat;
          track(chat, span);
        },
        end(failure?: string): void {
          hasEnded = true;
          if (attached !== undefined) end(attached, failure, span);
          span.end(failure);
        },
      };
    },

    capabilityRan: toolNames.capabilityRan,

    /** Takes an engine event that somebody else has already parsed. */
    observe: (event: unknown): void => take(readMessageEvent(event)),

    /** Runs the action inside the chat's open message span; returns undefined when none is open. */
    inMessage: <Result>(chat: string, action: () => Result) => open.get(chat)?.span.run(action),

    chatDeleted: (chat: string): void => end(chat),

    close(): void {
      for (const chat of open.keys()) end(chat);
    },

    /** Replaces any earlier listener. */
    listen(next: MessageListener): void {
      listener = next;
    },
  };
}

/** The same response, whose chunks `read` sees after its real reader has. */
function tapped(answer: HttpResponse, read: (chunk: Uint8Array) => void): HttpResponse {
  const content = contentOf(answer);
  // Listening any earlier would start the flow, and the real reader would miss the first chunks.
  if (content instanceof Readable) content.once("resume", () => content.on("data", read));
  else if (content) read(Buffer.from(content));
  return createResponse({ status: answer.status, headers: answer.headers, content });
}
