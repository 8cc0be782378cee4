/*
 * Sends prompts and engine events through the message spans and checks which spans come out. Each
 * test builds its own fixture, so no open message carries over to another. Prompts and event
 * streams go in through `watch`, already parsed events through `observe`, and the results are read
 * back after a flush as span names with their failures. A message that is still open is absent
 * from those results, which several tests use as evidence that nothing ended it.
 */
import assert from "node:assert/strict";
import { Readable } from "node:stream";
import { test } from "node:test";
import { createTelemetry } from "@ombrelay/telemetry";
import { attributesOf, createReceiver } from "@ombrelay/telemetry/testing/receiver";
import { createResponse } from "../../core/http/answers.ts";
import { readEngineRequest } from "../../engine/proxy/engine-request.ts";
import { createMessageSpans } from "./message-spans.ts";

const accepted = async () => createResponse({ status: 204 });
const event = (type: string, more: object = {}, sessionID = "ses_1") => ({
  type,
  properties: { sessionID, ...more },
});
/**
 * The accented output takes two bytes for its "é", so one-byte chunks split a character. Its text
 * must not turn up in what is posted.
 */
const toolDone = (callID: string, tool: string, status = "completed") =>
  event("message.part.updated", {
    part: {
      type: "tool",
      callID,
      tool,
      state: { status, output: "sécret", time: { start: 1000, end: 3000 } },
    },
  });

function createFixture() {
  const { transport, posts, spans } = createReceiver();
  const telemetry = createTelemetry({
    service: "s",
    version: "1",
    export: { environment: "staging", transport },
  });
  const messages = createMessageSpans(telemetry);
  const sent = () => telemetry.flush().then(spans);
  return {
    messages,
    posts,
    sent,
    /** The ended spans as "name" or "name !failure". */
    ended: async () =>
      (await sent()).map((span) =>
        [span.name, attributesOf(span)["error.type"]].filter(Boolean).join(" !"),
      ),
    prompt: (proxy = accepted, chat = "ses_1", member = true) =>
      messages.watch(
        readEngineRequest("POST", `/opencode/session/${chat}/prompt_async`, member),
        proxy,
      ),
    /** Returns what a window receives of the engine's stream. */
    async listen(text: string, chunkBytes: number, type = "text/event-stream") {
      const bytes = Buffer.from(text);
      // Object mode keeps each pushed piece a separate chunk, so the chunk size of the test is the
      // one the reader meets.
      const content = new Readable({ read() {}, objectMode: true });
      for (let at = 0; at < bytes.length; at += chunkBytes)
        content.push(bytes.subarray(at, at + chunkBytes));
      content.push(null);
      const answer = await messages.watch(
        readEngineRequest("GET", "/opencode/event", true),
        async () => createResponse({ headers: { "content-type": type }, content }),
      );
      await new Promise(setImmediate); // the reader may come a moment later
      return answer.text();
    },
  };
}

for (const [chunkBytes, blank] of [
  [1, "\n\n"],
  [7, "\r\n\r\n"],
  [200, "\n\n"],
  [65_536, "\n\n"],
] as const) {
  // Both windows report the same calls, yet each call gives one span, because the open message
  // remembers the call ids it has recorded. Call "c" is still running and gives none. Call "b"
  // arrives wrapped in `payload`, as on the stream of all folders.
  test(`a stream in chunks of ${chunkBytes} bytes passes unchanged and gives one tree`, async () => {
    const { prompt, listen, sent, ended, posts } = createFixture();
    const tokens = Array(20).fill(event("message.part.delta", { delta: "sécret" }));
    const streamOf = (...events: object[]) =>
      events.map((one) => `data: ${JSON.stringify(one)}${blank}`).join("");
    const calls = streamOf(
      ...tokens,
      toolDone("a", "read"),
      ...tokens,
      { payload: toolDone("b", "sécret_tool", "error") },
      toolDone("d", "web_open"),
      toolDone("c", "bash", "running"),
    );
    await prompt();
    const twoWindows = [listen(calls, chunkBytes), listen(calls, chunkBytes)];
    assert.deepEqual(await Promise.all(twoWindows), [calls, calls]);
    // The first event holds the mark `"session.` and so gets past the cheap filter, but it can't
    // be parsed. The idle event behind it must still end the message.
    await listen(
      `data: "session. is no JSON${blank}${streamOf(event("session.idle"))}`,
      chunkBytes,
    );

    assert.deepEqual(await ended(), [
      "execute_tool read",
      "execute_tool custom:tool !tool_error",
      "execute_tool custom:tool",
      "message",
    ]);
    const [read, other, , message] = await sent();
    assert.deepEqual([read?.parentSpanId, other?.parentSpanId], [message?.spanId, message?.spanId]);
    // The engine's own times are used, not the moment of reading: 1000 ms becomes 1,000,000,000
    // ns.
    assert.deepEqual(
      [read?.startTimeUnixNano, read?.endTimeUnixNano],
      ["1000000000", "3000000000"],
    );
    assert.doesNotMatch(JSON.stringify(posts), /cret|ses_1/);
  });
}

// The idle event sent as plain text leaves the message open, since only an event stream is tapped.
// After the huge event, the small idle one must still be found and end the message.
test("an event of 2 MB is passed on and skipped, and a response of another type isn't read", async () => {
  const { prompt, listen, ended } = createFixture();
  const idle = `data: ${JSON.stringify(event("session.idle"))}\n\n`;
  await prompt();
  await listen(idle, 100, "text/plain");
  assert.deepEqual(await ended(), []);
  const huge = `data: ${JSON.stringify(event("session.error", { pad: "x".repeat(2_000_000) }))}\n\n${idle}`;
  assert.equal(await listen(huge, 65_536), huge);
  assert.deepEqual(await ended(), ["message"]);
});

// The message text is searched only when the name is UnknownError, so "PrivateError" is ignored.
// "DecodeError: my.png" yields its first word, while "MyErrors" fails the word boundary after
// "Error" and leaves UnknownError in place. A name that is no valid error type becomes "unknown".
for (const [error, outcome] of [
  [{ name: "MessageAbortedError" }, "message"],
  [{ name: "APIError", data: { message: "PrivateError" } }, "message !APIError"],
  [{ name: "UnknownError", data: { message: "DecodeError: my.png" } }, "message !DecodeError"],
  [{ name: "UnknownError", data: { message: "MyErrors are mine" } }, "message !UnknownError"],
  [{ name: "two words" }, "message !unknown"],
] as const) {
  test(`the engine's error ${JSON.stringify(error)} ends as ${outcome}`, async () => {
    const { messages, prompt, ended } = createFixture();
    await prompt();
    messages.observe(event("session.error", { error }));
    assert.deepEqual(await ended(), [outcome]);
  });
}

test("a refused prompt ends its own message, and never a newer one", async () => {
  const { messages, prompt, ended } = createFixture();
  await assert.rejects(
    prompt(() => Promise.reject(new Error("down"))),
    /down/,
  );
  const late = Promise.withResolvers<Awaited<ReturnType<typeof accepted>>>();
  // Sending opens the message before the proxy answers, so the next prompt finds this one open and
  // ends it without a failure. The later 400 then names a span that is no longer the chat's open
  // one, and the third message stays open.
  const refused = prompt(() => late.promise);
  await prompt();
  late.resolve(createResponse({ status: 400 }));
  await refused;
  assert.deepEqual(await ended(), ["message !rejected", "message"]);
  assert.equal(
    messages.inMessage("ses_1", () => "open"),
    "open",
  );
});

test("only the member's prompts open a message, at most 200 and for at most an hour", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { messages, prompt } = createFixture();
  const isOpen = (chat: string) => messages.inMessage(chat, () => true) ?? false;
  await prompt(accepted, "agent", false);
  assert.equal(isOpen("agent"), false);
  // This makes 201 prompts, one above the limit of 200, so opening "200" ends the oldest, "0".
  // Chat "2" goes by deletion, and "1" shows that its neighbours stay.
  for (let chat = 0; chat <= 200; chat++) await prompt(accepted, String(chat));
  messages.chatDeleted("2");
  assert.deepEqual(["0", "1", "2", "200"].map(isOpen), [false, true, false, true]);
  t.mock.timers.tick(60 * 60_000);
  assert.equal(isOpen("200"), false);
});

// The catalogue name counts, not the first part of the capability, which may be the member's own
// wording. Where no usable tool name follows, the whole becomes "custom:tool".
for (const [capability, catalogue, name] of [
  ["My mail.send_draft", "microsoft-365", "microsoft-365:send_draft"],
  ["My mail.send_draft", "My Mail", "custom:send_draft"],
  ["acme.merger.send_draft", "microsoft-365", "microsoft-365:send_draft"],
  ["My mail", "microsoft-365", "custom:tool"],
  ["mail.my own tool", "microsoft-365", "custom:tool"],
  ["skill:2026.merger-plan", undefined, "custom:tool"],
  ["plugin:acme.legal:merger-plan", undefined, "custom:tool"],
] as const) {
  test(`the rail's "${capability}" of "${catalogue}" is recorded as ${name}`, async () => {
    const { messages, prompt, ended } = createFixture();
    await prompt();
    // The name is noted under call id "a" before the finished call with that id is observed, since
    // the span is named at that moment.
    messages.capabilityRan("a", capability, catalogue);
    messages.observe(toolDone("a", "execute_capability"));
    assert.deepEqual(await ended(), [`execute_tool ${name}`]);
  });
}

test("a scheduled run's span ends once, with its chat or with the run", async () => {
  const { messages, ended } = createFixture();
  const heard: string[] = [];
  messages.listen({ run: () => heard.push("run"), tool: (_, name) => heard.push(name) });
  const run = messages.startRun();
  run.attach("ses_1");
  messages.observe(event("session.status", { status: { type: "idle" } }));
  // The chat is already idle, so this call gets no span, but the listener still hears of it.
  messages.observe(toolDone("late", "skill"));
  run.end("too_late");
  // This run never gets a chat, so its own end closes the span and supplies the failure.
  messages.startRun().end("engine_unavailable");
  assert.deepEqual(await ended(), ["message", "message !engine_unavailable"]);
  assert.deepEqual(heard, ["run", "skill", "run"]);
});
