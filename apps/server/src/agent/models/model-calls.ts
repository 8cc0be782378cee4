// A span for each call of the maker's model API: the model, the tokens, the timing and the outcome.
// The numbers are read from the response as it streams by; none of its content is kept.

import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { type TelemetryService, traceHeaders } from "@ombrelay/telemetry";
import {
  createEventSplitter,
  EVENT_END,
  isEventStream,
} from "../../core/engine-client/event-stream.ts";
import type { AnswerWatcher } from "./answer-stream.ts";

type Needs = {
  telemetry: Pick<TelemetryService, "startSpan">;
  /** The spans of the members' messages, each of which led to its chat's calls. */
  messages?: {
    /** Runs the action inside the chat's open message span; returns undefined when none is open. */
    inMessage<Result>(chat: string, action: () => Result): Result | undefined;
  };
};

export type ModelCalls = ReturnType<typeof createModelCalls>;
export type ModelCall = ReturnType<ModelCalls["start"]>;

export function createModelCalls({ telemetry, messages }: Needs) {
  return {
    /** Begins a call's span, under the message that led to it, else under what is active. */
    start({ sessionId, model }: { sessionId: string | null; model: unknown }) {
      const requested = wordOf(model);
      const begin = () =>
        telemetry.startSpan(requested ? `chat ${requested}` : "chat", {
          "gen_ai.operation.name": "chat",
          ...(requested && { "gen_ai.request.model": requested }),
        });
      const span = (sessionId && messages?.inMessage(sessionId, begin)) || begin();
      const startedAt = performance.now();

      return {
        /** Carries the trace on to the model API. */
        traceparent: span.run(traceHeaders).traceparent,

        /** Ends the span of a call that got no response, with a word for why. */
        fail: (why: string): void => span.end(why),

        /**
         * Returns a watcher that reads a response's numbers. An error response ends the span at
         * once.
         */
        watch(answer: Response): AnswerWatcher | undefined {
          const upstreamId = wordOf(answer.headers.get("x-request-id"));
          if (upstreamId) span.set({ "brivane.upstream_request_id": upstreamId });
          if (!answer.ok || !answer.body) {
            span.end(answer.ok ? undefined : String(answer.status));
            return undefined;
          }
          const reading = isEventStream(answer) ? readEvents() : readWhole();
          return {
            read: reading.read,
            end(ending) {
              span.set(attributesOf(reading.seen(), startedAt));
              span.end(ending === "broken" ? "stream_error" : undefined);
            },
          };
        },
      };
    },
  };
}

/** What a response reports about itself. A later report replaces an earlier one. */
type Seen = {
  model?: string;
  input?: number;
  output?: number;
  cached?: number;
  reasoning?: number;
  finish?: string;
  /** When a stream's first event arrived, on the high-resolution clock. */
  firstDataAt?: number;
};

type Reading = { read(piece: Uint8Array): void; seen(): Seen };

/**
 * Selects the events worth parsing. Most only repeat the model and carry nulls, and parsing is
 * slow.
 */
const TELLS_MORE = /"usage":\s*\{|"(?:finish|stop)_reason":\s*"/;

function readEvents(): Reading {
  const seen: Seen = {};
  const read = createEventSplitter((data) => {
    seen.firstDataAt ??= performance.now();
    if (!seen.model || TELLS_MORE.test(data)) readValue(seen, jsonIn(data));
  });
  return {
    read,
    seen() {
      read(EVENT_END);
      return seen;
    },
  };
}

/** A larger reply isn't worth buffering just for its numbers. */
const MAX_WHOLE_REPLY_BYTES = 4_000_000;

function readWhole(): Reading {
  let pieces: Uint8Array[] = [];
  let size = 0;
  return {
    read(piece) {
      size += piece.byteLength;
      if (size <= MAX_WHOLE_REPLY_BYTES) pieces.push(piece);
      else pieces = [];
    },
    seen() {
      const seen: Seen = {};
      readValue(seen, jsonIn(Buffer.concat(pieces).toString()));
      return seen;
    },
  };
}

/** Reads an event or a whole reply, in either of the model API's two message formats. */
function readValue(seen: Seen, value: unknown): void {
  if (!isRecord(value)) return;
  const { message, usage, choices, delta } = value;
  if (isRecord(message)) readValue(seen, message);
  seen.model = wordOf(value["model"]) ?? seen.model;
  const counts = isRecord(usage) ? usage : {};
  const details = counts["prompt_tokens_details"];
  const cached = isRecord(details) ? details["cached_tokens"] : undefined;
  seen.input = countOf(counts["prompt_tokens"], counts["input_tokens"]) ?? seen.input;
  seen.output = countOf(counts["completion_tokens"], counts["output_tokens"]) ?? seen.output;
  seen.cached = countOf(cached, counts["cache_read_input_tokens"]) ?? seen.cached;
  seen.reasoning = countOf(counts["reasoning_tokens"]) ?? seen.reasoning;
  const choice: unknown = Array.isArray(choices) ? choices[0] : undefined;
  const ended = [
    isRecord(choice) && choice["finish_reason"],
    isRecord(delta) && delta["stop_reason"],
    value["stop_reason"],
  ];
  seen.finish = ended.map(wordOf).find((word) => word !== undefined) ?? seen.finish;
}

/** Accepts only identifier-like names. Anything else might be text that a member wrote. */
const wordOf = (value: unknown) =>
  typeof value === "string" && /^[\w.:/-]{1,100}$/.test(value) ? value : undefined;

/** The first value that is a valid count. */
const countOf = (...values: unknown[]) =>
  values.find((value): value is number => Number.isFinite(value) && Number(value) >= 0);

function attributesOf(seen: Seen, startedAt: number) {
  const { firstDataAt, output = 0 } = seen;
  const streamedMs = firstDataAt ? performance.now() - firstDataAt : 0;
  const numbers = {
    "gen_ai.response.model": seen.model,
    "gen_ai.usage.input_tokens": seen.input,
    "gen_ai.usage.output_tokens": seen.output,
    "gen_ai.usage.cache_read.input_tokens": seen.cached,
    "gen_ai.usage.reasoning.output_tokens": seen.reasoning,
    "gen_ai.response.finish_reasons": seen.finish,
    "brivane.time_to_first_token_ms": firstDataAt && Math.round(firstDataAt - startedAt),
    "brivane.output_tokens_per_second":
      output > 0 && streamedMs > 0 ? Math.round((output / streamedMs) * 10_000) / 10 : undefined,
  };
  const known = Object.entries(numbers).filter(
    (one): one is [string, string | number] => one[1] !== undefined,
  );
  return Object.fromEntries(known);
}
