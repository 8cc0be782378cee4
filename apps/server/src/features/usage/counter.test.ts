/*
 * Runs the usage counter on a mocked clock, with the stored record, the chat's messages, the
 * model's answer and the outcomes of sends held in the fixture's `world`. A test typically writes
 * messages, lets time pass until the quiet timer checks the chat, then flushes and compares the
 * counts that arrived, each as "role kind value count". Promises don't move with the mocked clock,
 * so `settle` has to run around a tick. Tests change `world` along the way to switch the
 * organisation, the answer or the fate of a send.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { createUsageInsights, type UsageNeeds } from "./counter.ts";
import type { MemberMessage } from "./labels.ts";
import { usageMemoryFrom } from "./memory.ts";
import { UsageNotTaken } from "./outbox.ts";

const MINUTE = 60_000;
const QUIET = 15 * MINUTE;
/**
 * Months count from zero, so this is noon on 1 March 2026. One day later a new week begins within
 * the same month.
 */
const SUNDAY = Date.UTC(2026, 2, 1, 12);
/**
 * The leading "null" is the role, which stays unset until a test sets it.
 */
const ACTIVE = ["null active_week member 1", "null active_month member 1"];
const RATING = { kind: "rating", value: "up" };
/**
 * setImmediate isn't among the mocked timers, so it still fires and lets waiting promises go on.
 */
const settle = () => new Promise(setImmediate);

function createFixture(t: TestContext, needs: Partial<UsageNeeds> = {}, stored?: unknown) {
  // Has to come before the counter is created, because the counter takes `Date.now` as its clock
  // at that moment.
  t.mock.timers.enable({ apis: ["setTimeout", "setInterval", "Date"], now: SUNDAY });
  const world = {
    stored,
    allowed: true,
    organisation: "org-1" as string | null,
    answer: '{"jobs": ["translate"]}' as string | null | Promise<string>,
    /** How the next sends end: with a status, or when a promise does. */
    outcomes: [] as (number | Promise<void>)[],
    messages: [] as MemberMessage[],
    requests: [] as string[],
    logged: [] as string[],
  };
  const sent: string[] = [];
  async function post(lines: string[]) {
    // With no outcome left, a send succeeds. A status other than 200 or a rejected promise makes
    // it fail, and then nothing reaches `sent`.
    const status = await world.outcomes.shift();
    if (status && status !== 200) throw new UsageNotTaken(status);
    sent.push(...lines);
  }
  const usage = createUsageInsights({
    allowed: () => world.allowed,
    readMemory: async () => usageMemoryFrom(world.stored),
    async writeMemory(memory) {
      world.stored = memory;
    },
    readMessages: async () => world.messages,
    async label(request) {
      world.requests.push(request);
      return world.answer;
    },
    send: ({ role, counts }) =>
      post(counts.map(({ kind, value, count }) => `${role} ${kind} ${value} ${count}`)),
    sendBeforeSignIn: ({ steps }) => post(steps),
    organisation: async () => world.organisation,
    batchMs: 1_000_000 * MINUTE,
    log: (line) => world.logged.push(line),
    ...needs,
  });
  usage.start();
  return {
    usage,
    world,
    sent,
    async write(text: string, providerId = "brivane", sessionId = "ses_1") {
      world.messages.push({ at: Date.now() + 5, text, fileKinds: [], providerId, modelId: null });
      usage.noteMessage({ workspaceId: "ws_1", sessionId });
      await settle();
    },
    async pass(ms: number) {
      // Lets pending work set its timers before the clock moves. The settle after the tick lets
      // what has fired finish.
      await settle();
      t.mock.timers.tick(ms);
      await settle();
    },
    // The batch interval is far longer than the time a test lets pass, so counts wait for a flush.
    // Emptying `sent` makes each call return only what is new.
    flushed: () => usage.flush().then(() => sent.splice(0)),
  };
}

test("a quiet chat's new messages are labelled, and each job counts once for the chat", async (t) => {
  const { usage, world, write, pass, flushed } = createFixture(t);
  // Two minutes old, so it lies before the one-minute margin that a newly noted chat gets, and it
  // is never shown to the model.
  world.messages.push({
    at: SUNDAY - 2 * MINUTE,
    text: "old",
    fileKinds: [],
    providerId: null,
    modelId: null,
  });
  await write("first");
  await pass(QUIET - 1);
  // Restarts the quiet time 1 ms before its end, so both messages go into one request.
  await write("second");
  await pass(QUIET - 1);
  assert.equal(world.requests.length, 0);
  await pass(1);
  assert.deepEqual(await flushed(), [...ACTIVE, "null job translate 1"]);

  await pass(24 * 60 * MINUTE); // Monday: a new week in the same month
  usage.setRole("legal");
  // "translate" is already counted for this chat, so only "code" is added. The week is new but the
  // month isn't, which leaves one activity count.
  world.answer = '{"jobs": ["translate", "code"]}';
  await write("third");
  await pass(QUIET);
  assert.deepEqual(await flushed(), ["legal active_week member 1", "legal job code 1"]);
  assert.deepEqual(world.requests, [
    "Jobs already counted for this chat: none.\n\nMessage:\nfirst\n\nMessage:\nsecond",
    "Jobs already counted for this chat: translate.\n\nMessage:\nthird",
  ]);
  assert.doesNotMatch(JSON.stringify(world.stored), /first|second|third/);
});

// With no job found, the first check stores "unclassified" for the chat, so the second adds
// nothing. The other two cases count activity but no job.
for (const { name, answer, provider, jobs, asked } of [
  { name: "no job", answer: '{"jobs": []}', jobs: ["null job unclassified 1"], asked: 2 },
  { name: "no labelling model", answer: null, jobs: [], asked: 2 },
  { name: "the member's own provider", answer: "{}", provider: "mine", jobs: [], asked: 0 },
]) {
  test(`two checks of a chat with ${name}`, async (t) => {
    const { world, write, pass, flushed } = createFixture(t);
    world.answer = answer;
    for (const text of ["one", "two"]) {
      await pass(MINUTE);
      await write(text, provider);
      await pass(QUIET);
    }
    assert.deepEqual([await flushed(), world.requests.length], [[...ACTIVE, ...jobs], asked]);
    // A chat that got no label is still marked as read, so a second request leaves the first
    // message out.
    assert.doesNotMatch(world.requests[1] ?? "", /\none/);
  });
}

test("after an unreadable answer the chat stays unread, and the log has none of it", async (t) => {
  const { world, write, pass, flushed } = createFixture(t);
  world.answer = "{my words}";
  await write("one");
  await pass(QUIET);
  assert.deepEqual(world.logged, ["usage: a chat could not be checked (Error)"]);
  world.answer = '{"jobs": ["data"]}';
  await write("two");
  await pass(QUIET);
  // The failed check didn't move the chat's read mark, so both messages are asked about now. The
  // activity was saved before the failure and counts once.
  assert.match(world.requests[1] ?? "", /one\n\n.*\ntwo/);
  assert.deepEqual(await flushed(), [...ACTIVE, "null job data 1"]);
});

for (const by of ["the member", "the level"]) {
  test(`what is written while ${by} stops the counting is never labelled`, async (t) => {
    const { usage, world, write, pass } = createFixture(t);
    const turn = async (on: boolean) => {
      if (by === "the member") await usage.setMemberOff(!on);
      else world.allowed = on;
    };
    await turn(false);
    await write("private");
    await turn(true);
    // Counting is on again, but the message noted while it was off moved the read mark to one
    // minute after that moment. This one is dated 5 ms after it and is skipped too; the one two
    // minutes later is read.
    await write("within the margin");
    await pass(2 * MINUTE);
    await write("later");
    await pass(QUIET);
    assert.deepEqual(world.requests, [
      "Jobs already counted for this chat: none.\n\nMessage:\nlater",
    ]);
  });
}

test("a record that can't be read is left alone, and nothing counts until the member chooses", async (t) => {
  const { usage, world, write, flushed } = createFixture(
    t,
    { readMemory: () => Promise.reject(new Error()) },
    "damaged",
  );
  usage.record([RATING]);
  await write("one");
  assert.deepEqual([await usage.memberOff(), await flushed(), world.stored], [true, [], "damaged"]);
  // An explicit choice ends the blocked state. The rating recorded before it is lost, so the flush
  // below shows 1 and not 2.
  await usage.setMemberOff(false);
  usage.record([RATING]);
  assert.deepEqual([await usage.memberOff(), await flushed()], [false, ["null rating up 1"]]);
});

test("the member's Off survives damage to the rest of the record", async (t) => {
  const { usage } = createFixture(t, {}, { chats: { a: 1 }, role: "chief", memberOff: true });
  assert.equal(await usage.memberOff(), true);
});

test("checks left by the last run wait for the grace or the rest of their quiet time", async (t) => {
  const chat = (agoMs: number, lastCheckedAt = 0) => ({
    workspaceId: "ws_1",
    lastMessageAt: SUNDAY - agoMs,
    lastCheckedAt,
    jobs: [],
  });
  const read: string[] = [];
  const readMessages: UsageNeeds["readMessages"] = async ({ sessionId }) => {
    read.push(`${sessionId} ${(Date.now() - SUNDAY) / 1000}`);
    return [];
  };
  const chats = {
    done: chat(QUIET, SUNDAY),
    a: chat(4 * QUIET),
    b: chat(QUIET),
    c: chat(3 * MINUTE),
  };
  const { pass } = createFixture(t, { readMessages }, { chats });
  // Small steps matter: a check reads its messages only after some promises, so after one big tick
  // all reads would show the final time.
  for (let seconds = 0; seconds < 800; seconds += 2) await pass(2000);
  // "done" was checked after its last message and is left out. "a" and "b" are long quiet, so they
  // get the 60 s grace, with 2 s between chats: 60 and 62. "c" has 12 of its 15 minutes left, 720
  // s, plus 4 s as the third.
  assert.deepEqual(read, ["a 60", "b 62", "c 724"]);
});

test("a feature counts once for a chat that is among the last 500 written in", async (t) => {
  const { usage, write, flushed } = createFixture(t);
  // Makes 501 chats, one more than are kept, so "ses_0" is forgotten.
  for (let chat = 0; chat <= 500; chat++) await write("hi", "brivane", `ses_${chat}`);
  usage.chatDeleted("ses_2");
  // Only "ses_1" counts, and only the first time: the others are dropped, deleted or never written
  // in. Without a chat, as below, each call counts.
  for (const chat of ["ses_0", "ses_1", "ses_1", "ses_2", "unknown"]) usage.feature("skill", chat);
  usage.feature("scheduled_run");
  usage.feature("scheduled_run");
  assert.deepEqual(await flushed(), ["null feature skill 1", "null feature scheduled_run 2"]);
});

for (const [status, again] of [
  [401, true],
  [429, true],
  [503, true],
  [400, false],
] as const) {
  test(`after ${status} a batch and those behind it are ${again ? "sent again" : "dropped"}`, async (t) => {
    const { usage, world, flushed } = createFixture(t);
    // Each role gets a batch of its own, so "sales" goes through, "legal" meets the status and
    // "other" waits behind it.
    for (const role of ["sales", "legal", "other"] as const) {
      usage.setRole(role);
      usage.record([RATING]);
    }
    world.outcomes = [200, status];
    assert.deepEqual(await flushed(), ["sales rating up 1"]);
    usage.record([RATING]);
    // When the batches are kept, the new rating joins the one waiting under "other", which makes
    // 2. When they are dropped, it stands alone.
    assert.deepEqual(
      await flushed(),
      again ? ["legal rating up 1", "other rating up 2"] : ["other rating up 1"],
    );
  });
}

test("a batch holds at most 200 counts", async (t) => {
  const sizes: number[] = [];
  const { usage } = createFixture(t, {
    send: async ({ counts }) => void sizes.push(counts.length),
  });
  // The values differ because equal ones would be summed into a single count.
  usage.record(Array.from({ length: 450 }, (_, at) => ({ kind: "job", value: String(at) })));
  await usage.flush();
  assert.deepEqual(sizes, [200, 200, 50]);
});

for (const change of ["a sign-out", "Off and on again"]) {
  test(`a batch that fails after ${change} isn't sent again`, async (t) => {
    const { usage, world, flushed } = createFixture(t);
    const answer = Promise.withResolvers<void>();
    world.outcomes = [answer.promise];
    usage.record([RATING]);
    const first = flushed();
    // Lets the send begin, so that the batch is under way, no longer waiting, when the account or
    // the switch changes.
    await settle();
    if (change === "a sign-out") usage.accountLeft();
    else for (const off of [true, false]) await usage.setMemberOff(off);
    await settle();
    answer.reject(new Error("no answer"));
    assert.deepEqual([await first, await flushed()], [[], []]);
  });
}

test("nothing of one organisation is counted under the next, but steps before sign-in stay", async (t) => {
  const { usage, world, sent, write, pass, flushed } = createFixture(t);
  const answer = Promise.withResolvers<string>();
  world.answer = answer.promise;
  usage.setRole("sales");
  await write("one");
  await pass(QUIET);
  world.organisation = "org-2";
  // The check is still waiting for its label. The change of organisation drops the activity it
  // counted and voids it, so the answer that comes next adds no job.
  assert.deepEqual(await flushed(), []);
  answer.resolve('{"jobs": ["code"]}');
  const opened = { kind: "step", value: "app_opened" };
  usage.record([opened, opened]);
  usage.accountLeft();
  await pass(5000);
  // The step was recorded twice but is sent once, and without a flush. Signing out drops counts,
  // not steps.
  assert.deepEqual(sent.splice(0), ["app_opened"]);
  usage.record([RATING]);
  // The role "sales" belonged to the account that left, so the rating goes out without one.
  assert.deepEqual(await flushed(), ["null rating up 1"]);
});

test("what was written in another organisation isn't shown to the first one's model after the way back", async (t) => {
  const { usage, world, write, pass, flushed } = createFixture(t);
  await flushed();
  for (const organisation of ["org-2", "org-1"]) {
    world.organisation = organisation;
    // Moves the chat's read mark to now. On the way back to "org-1" that is a minute after the
    // message for "org-2", which therefore stays unread by the model.
    usage.accountLeft();
    await pass(1);
    await write(`for ${organisation}`);
    await pass(MINUTE);
  }
  await pass(QUIET);
  assert.deepEqual(world.requests, [
    "Jobs already counted for this chat: none.\n\nMessage:\nfor org-1",
  ]);
});
