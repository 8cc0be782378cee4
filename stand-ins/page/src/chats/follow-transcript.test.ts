/*
 * Runs `followTranscript` on an array of messages that the tests can extend, and publishes engine
 * events to it by hand. Each answer's size goes to `sent` and the texts of each change to `shown`,
 * so the tests can check how much was read and what was visible in between. After publishing, a
 * test awaits `settled` before it looks at the outcome.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import type { EngineEvents } from "../clients/engine-events.ts";
import type { EngineEvent, Message, MessageInfo } from "../clients/engine-types.ts";
import type { Server } from "../clients/server.ts";
import { followTranscript, type Reading } from "./follow-transcript.ts";

const sessionID = "chat";

function messageOf(number: number): Message {
  // Even numbers ask and odd ones reply, so 1000 and 1001 make one turn.
  const role: MessageInfo["role"] = number % 2 === 0 ? "user" : "assistant";
  const id = `message-${number}`;
  const part = { id: `part-${number}`, messageID: id, sessionID, type: "text", text: id } as const;
  return { info: { id, sessionID, role }, parts: [part] };
}

/** An open chat with that many messages. */
async function open(count: number) {
  const stored = Array.from({ length: count }, (_, at) => messageOf(at));
  /** How many messages each answer held. */
  const sent: number[] = [];
  const answer = async (route: string) => {
    // The answer comes in a later turn of the event loop, so events published in one go all arrive
    // before it.
    await setImmediate();
    const [, limit] = /limit=(\d+)/.exec(route) ?? [];
    const found = limit
      ? stored.slice(-Number(limit))
      : stored.filter(({ info }) => route.endsWith(`/${info.id}`));
    sent.push(found.length);
    return found;
  };
  const server = {
    askIn: async (_: string, route: string) => ({ items: await answer(route) }),
    askEngine: async (_: string, route: string) =>
      route.includes("limit") ? answer(route) : (await answer(route))[0],
  } as object as Server;
  // Holds the latest subscriber only; a second subscription would replace the first.
  let publish: (event: EngineEvent) => void = () => {};
  const events = {
    isOpen: () => true,
    subscribe(listener: typeof publish) {
      publish = listener;
      return () => {};
    },
  } as object as EngineEvents;

  let reading: Reading = {};
  /** Every text that was shown, once for each change. */
  const shown: string[][] = [];
  function onChange(next: Reading) {
    reading = next;
    shown.push(textsOf(next));
  }
  const { showOlder } = followTranscript(
    { server, events, onChange },
    { projectId: "p", chatId: sessionID },
  );
  const settled = async () => {
    // Counts turns rather than waiting for a condition, and each answer takes at least one. A much
    // longer chain of reads would need more than these twenty.
    for (let turns = 0; turns < 20; turns++) await setImmediate();
  };
  await settled();
  return {
    stored,
    sent,
    shown,
    showOlder,
    settled,
    // A function, because `reading` is replaced at each change and a plain property would keep the
    // first one.
    reading: () => reading,
    publish: (event: EngineEvent) => publish(event),
  };
}

const textsOf = ({ transcript }: Reading) =>
  (transcript?.messages ?? []).flatMap(({ parts }) =>
    parts.map((part) => ("text" in part ? part.text : "")),
  );

test("a long chat opens with its newest messages, and scrolling up reaches its first", async () => {
  const chat = await open(1000);
  assert.deepEqual(chat.sent, [50]);
  while (chat.reading().transcript?.hasOlder) {
    const before = textsOf(chat.reading()).length;
    await chat.showOlder();
    const drawn = textsOf(chat.reading()).length - before;
    assert.ok(drawn > 0 && drawn <= 50, `${drawn} drawn at once`);
  }
  assert.deepEqual(textsOf(chat.reading()), textsOf({ transcript: { messages: chat.stored } }));
  // Limits count from the newest message, so reaching back repeats what was read. Growing by 50
  // each time would add up to 10500 messages; doubling gives 50 + 100 + 200 + 400 + 800 + 1000 =
  // 2550.
  assert.ok(chat.sent.reduce((sum, count) => sum + count) < 3 * 1000, String(chat.sent));
});

test("a new message in a long chat reads that turn, and no reply is shown before it", async () => {
  const chat = await open(1000);
  chat.sent.length = 0;
  for (const message of [messageOf(1000), messageOf(1001)]) {
    chat.stored.push(message);
    const { info, parts } = message;
    chat.publish({ type: "message.updated", properties: { sessionID, info } });
    // Only the reply's text is published. The question's text has to come from a read.
    if (info.role === "assistant") {
      chat.publish({ type: "message.part.updated", properties: { sessionID, part: parts[0]! } });
    }
  }
  chat.publish({ type: "session.status", properties: { sessionID, status: { type: "idle" } } });
  assert.equal(chat.reading().isBehind, true);
  await chat.settled();
  assert.equal(chat.reading().isBehind, false);
  chat.publish({ type: "session.idle", properties: { sessionID } });
  await chat.settled();
  // Far fewer than the 50 of the opening: the new turn doesn't cause the whole page to be read
  // again.
  assert.deepEqual(chat.sent, [1, 2]);
  assert.deepEqual(textsOf(chat.reading()).slice(-3), [
    "message-999",
    "message-1000",
    "message-1001",
  ]);
  // Looks at every state shown on the way, since a reply that briefly stood without its question
  // would be gone from the last one.
  assert.ok(
    !chat.shown.some((texts) => texts.includes("message-1001") && !texts.includes("message-1000")),
  );
});

test("after a break longer than what is read at once, the chat has no hole", async () => {
  const chat = await open(100);
  // No event tells of these hundred. The newest 50 would be 150 to 199, leaving 100 to 149 as a
  // hole behind them.
  for (let number = 100; number < 200; number++) chat.stored.push(messageOf(number));
  chat.publish({ type: "server.ready", properties: {} });
  await chat.settled();
  while (chat.reading().transcript?.hasOlder) await chat.showOlder();
  assert.deepEqual(textsOf(chat.reading()), textsOf({ transcript: { messages: chat.stored } }));
});
