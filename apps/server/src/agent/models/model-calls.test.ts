/*
 * Checks what a model call's span holds once it has ended. A recorder wraps real telemetry spans
 * and keeps each one's attributes, and a helper plays one whole call through it: start, watch,
 * read the pieces, end. The tests feed that helper both message formats, refusals and broken
 * streams, and compare the result with shared expected attributes. The last test looks at trace
 * ids instead, so it reads `traceparent` and ends no span.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createTelemetry } from "@ombrelay/telemetry";
import type { Ending } from "./answer-stream.ts";
import { createModelCalls } from "./model-calls.ts";

/** Spans as they were when they ended. */
function createRecorder() {
  const service = createTelemetry({ service: "test", version: "1" });
  const ended: { name: string; failure?: string; [attribute: string]: unknown }[] = [];
  const telemetry: Pick<typeof service, "startSpan"> = {
    startSpan(name, attributes) {
      const span = service.startSpan(name, attributes);
      const seen = { ...attributes };
      // The real span's other members stay, since `start` calls `run` on it to get the
      // `traceparent`.
      return {
        ...span,
        set: (more) => void Object.assign(seen, more),
        // The `failure` key is left out when there is none, because `deepEqual` would count an
        // undefined one as a difference.
        end: (failure) => void ended.push({ name, ...seen, ...(failure && { failure }) }),
      };
    },
  };
  return { telemetry, ended };
}

type Watched = {
  type?: string;
  status?: number;
  pieces: string[];
  ending?: Ending;
  model?: string;
};

function spanOf({ type, status, pieces, ending = "whole", model = "m-1" }: Watched) {
  const { telemetry, ended } = createRecorder();
  const call = createModelCalls({ telemetry }).start({ sessionId: null, model });
  const headers = { "content-type": type ?? "text/event-stream", "x-request-id": "r:1" };
  // The body's text is never read here, but it must exist: without a body `watch` ends the span at
  // once and returns no watcher.
  const watcher = call.watch(new Response("…", { status, headers }));
  for (const piece of pieces) watcher?.read(Buffer.from(piece));
  watcher?.end(ending);
  assert.equal(ended.length, 1);
  // The timings differ from run to run, so they are taken out of the exact comparison and only
  // their types are kept.
  const {
    "brivane.time_to_first_token_ms": first,
    "brivane.output_tokens_per_second": rate,
    ...span
  } = ended[0]!;
  return { span, isTimed: [typeof first, typeof rate] };
}

const begun = {
  name: "chat m-1",
  "gen_ai.operation.name": "chat",
  "gen_ai.request.model": "m-1",
  "brivane.upstream_request_id": "r:1",
};

const usage = {
  prompt_tokens: 8,
  completion_tokens: 4,
  reasoning_tokens: 1,
  prompt_tokens_details: { cached_tokens: 6 },
};
const numbers = {
  "gen_ai.response.model": "m-1-cache",
  "gen_ai.usage.input_tokens": 8,
  "gen_ai.usage.output_tokens": 4,
  "gen_ai.usage.cache_read.input_tokens": 6,
  "gen_ai.usage.reasoning.output_tokens": 1,
  "gen_ai.response.finish_reasons": "stop",
};

test("a streamed answer's numbers are read from its events, wherever the pieces are cut", () => {
  const events = [
    { model: "m-1-cache", choices: [{ finish_reason: null }] },
    { choices: [{ finish_reason: "stop" }] },
    { choices: [], usage },
  ].map((event) => `data: ${JSON.stringify(event)}\n\n`);
  // The `s` flag lets the dot match line breaks, without which the blank lines that separate
  // events would be lost from the pieces.
  const pieces = `${events.join("")}data: [DONE]\n\n`.match(/.{1,20}/gs) ?? [];
  const { span, isTimed } = spanOf({ pieces });
  assert.deepEqual(span, { ...begun, ...numbers });
  assert.deepEqual(isTimed, ["number", "number"]);
  // With the last blank line trimmed off, the usage event is still open when the pieces run out,
  // and is counted only because `seen` signals the end.
  assert.deepEqual(spanOf({ pieces: [events.join("").trimEnd()] }).span, span);
});

test("a whole answer has the same numbers, but no speed", () => {
  const answer = { model: "m-1-cache", choices: [{ finish_reason: "stop" }], usage };
  const { span, isTimed } = spanOf({ type: "application/json", pieces: [JSON.stringify(answer)] });
  assert.deepEqual(span, { ...begun, ...numbers });
  assert.deepEqual(isTimed, ["undefined", "undefined"]);
});

test("the other message format is read too, up to where the member stopped it", () => {
  const start = {
    message: { model: "m-2", usage: { input_tokens: 9, cache_read_input_tokens: 2 } },
  };
  const delta = { delta: { stop_reason: "end_turn" }, usage: { output_tokens: 3 } };
  const pieces = [start, delta].map((event) => `event: x\ndata: ${JSON.stringify(event)}\n\n`);
  // The input count of 9 comes from the nested `message` and outlives the second event, whose
  // usage has only an output count.
  assert.deepEqual(spanOf({ pieces, ending: "left" }).span, {
    ...begun,
    "gen_ai.response.model": "m-2",
    "gen_ai.usage.input_tokens": 9,
    "gen_ai.usage.output_tokens": 3,
    "gen_ai.usage.cache_read.input_tokens": 2,
    "gen_ai.response.finish_reasons": "end_turn",
  });
});

test("a refused call fails by its status, a broken answer as such, and no member's words are kept", () => {
  assert.deepEqual(spanOf({ status: 429, pieces: [] }).span, { ...begun, failure: "429" });
  const { failure } = spanOf({ pieces: [], ending: "broken" }).span;
  assert.equal(failure, "stream_error");
  // The spaces fail the pattern for names, so the model appears neither in the span's name nor in
  // its attributes.
  const { name } = spanOf({ pieces: [], model: "my secret words" }).span;
  assert.equal(name, "chat");
});

test("a call belongs to its chat's open message, and carries its trace on", () => {
  const { telemetry } = createRecorder();
  const message = createTelemetry({ service: "test", version: "1" }).startSpan("message");
  const calls = createModelCalls({
    telemetry,
    messages: { inMessage: (chat, action) => (chat === "open" ? message.run(action) : undefined) },
  });
  // The second part of a `traceparent` is the trace id, which spans of one trace share.
  const traceOf = (sessionId: string | null) =>
    calls.start({ sessionId, model: "m" }).traceparent?.split("-")[1];
  assert.equal(traceOf("open"), traceOf("open"));
  assert.notEqual(traceOf("open"), traceOf("closed"));
  assert.match(traceOf(null) ?? "", /^[\da-f]{32}$/);
});
