/*
 * Follows runs from their start to their recorded end, through the whole service and an engine
 * whose answers, events and failures the tests set. A test usually creates a task, starts it with
 * runNow or by moving the clock with lookAt, emits engine events and then reads the ended run.
 * What the run asked of the engine is checked by its routes, which tells a refused or aborted chat
 * from one left alone. The clock begins at 07:00, and the times expected below count from there.
 * Many tests emit a second event on purpose, to show which of the two decided the outcome.
 */
import assert from "node:assert/strict";
import { rm } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import os from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { addedFoldersFile } from "../../core/added-folders/engine-rules.ts";
import { readChatFoldersAt } from "../../core/added-folders/read-record.ts";
import { CONTINUATION_MARK } from "../../core/engine-client/cut-replies.ts";
import { ROUND_MARK } from "../../core/engine-client/goal-rounds.ts";
import { writeStoredLocale, writeStoredOrgControls } from "../../core/state/app-rows.ts";
import { writeRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { runtimeDbPath } from "../../core/state/runtime-database.ts";
import { writeOmbrelayAppConfig } from "../../core/state/settings-documents.ts";
import { noteEngineBinary } from "../../engine/configuration/file.ts";
import { createPermissionAnswers } from "../../engine/proxy/permission-answers.ts";
import { until } from "../../testing/until.ts";
import { at, DAILY, MINUTE, openTaskDesk, type TaskDesk } from "./testing/task-desk.ts";

const own = { sessionID: "chat1" };
const ask = { id: "ask", permission: "bash", patterns: ["rm a"], always: ["rm *"] };
const question = { id: "ask", questions: [{ question: "Tea?" }, { question: "Milk?" }] };
const aborted = { name: "MessageAbortedError" };
/**
 * The requests by which a run interferes with its chat, in the order they were sent. An empty list
 * means that the chat was left alone.
 */
const posts = ({ engine }: TaskDesk) =>
  engine.asked.map(({ route }) => route).filter((route) => /abort|reply|reject/.test(route));

const markOf = async ({ config }: TaskDesk) =>
  (await readChatFoldersAt(addedFoldersFile(config), "chat1")).scheduled;

// The mark must be there while the run lasts and gone once it has ended, together with the event
// stream and the telemetry span.
test("a run's chat gets a dated title, the prompt and the variables' names, and a mark while it lasts", async (t) => {
  const spans: unknown[] = [];
  const span = {
    attach: (chat: string) => spans.push(chat),
    end: (word?: string) => spans.push(word),
  };
  const desk = await openTaskDesk(
    t,
    {},
    {
      // Unsorted, with a duplicate and an unusable name, so that the expected list, A and then b,
      // shows sorting, removal of repeats and filtering at once.
      envKeys: async () => ["b", "not a name", "A", "b"],
      telemetry: { startRun: () => span, observe() {} },
    },
  );
  // Months count from 0, so 9 is October. The time is local, as is the one in the chat's title.
  desk.now = new Date(2026, 9, 5, 8, 30).getTime();
  const { id, model } = await desk.create({ folder: null });
  assert.equal((await desk.runNow(id)).workspaceId, "chats");
  assert.equal(desk.engine.bodyOf("POST /session")?.title, "Report · 2026-10-05 08:30");
  const { system, ...prompt } = desk.engine.bodyOf("POST /session/chat1/prompt_async")!;
  assert.deepEqual(prompt, { parts: [{ type: "text", text: "Write it" }], model });
  assert.match(
    String(system),
    /nobody is there to answer.*what the member added.*\n\n.*configured:\n- A\n- b\nOnly names/,
  );

  assert.equal(await markOf(desk), true);
  // The engine can report idleness as a status too, and this form must end a run just as
  // "session.idle" does in the other tests.
  desk.engine.emit("session.status", { ...own, status: { type: "idle" } });
  assert.equal((await desk.ended(id)).status, "completed");
  // The span was given the chat and then ended without a word, which is why undefined follows
  // "chat1".
  assert.deepEqual(
    [await markOf(desk), desk.engine.streams.size, spans],
    [undefined, 0, ["chat1", undefined]],
  );
});

test("a run's chat is known as one from its first moment, so that no window lists it", async (t) => {
  let known: Promise<ReadonlySet<string>> | undefined;
  // The microtask runs as soon as the code that called this hook yields, so the question is put at
  // about the earliest moment that anything else could ask it.
  function beginRun() {
    queueMicrotask(() => {
      known = desk.service.runChats("site");
    });
    return undefined;
  }
  const permissions = { ...createPermissionAnswers(async () => false), beginRun };
  const desk = await openTaskDesk(t, {}, { permissions });
  const { id } = await desk.create();
  await desk.runNow(id);
  assert.deepEqual([...(await known!)], ["chat1"]);
});

/**
 * The order matters: the request is refused first, then the chat is aborted.
 */
const refused = ["POST /permission/ask/reply", "POST /session/chat1/abort"];
const needed = { permission: "bash", patterns: ["rm a"], always: ["rm *"] };
// The last entry lists the requests that the run sends, none by default. Stop, a deletion and an
// error need none, since the chat is over by itself.
for (const [what, type, properties, expected, sent = []] of [
  [
    "a permission request",
    "permission.asked",
    { ...own, ...ask },
    { status: "needs_permission", needed },
    refused,
  ],
  [
    "a sub-agent's request",
    "permission.asked",
    { sessionID: "below", ...ask },
    { status: "needs_permission", needed },
    refused,
  ],
  [
    "a question",
    "question.asked",
    { ...own, ...question },
    { failureCode: "asked", failure: "Tea? Milk?" },
    ["POST /question/ask/reject", refused[1]],
  ],
  ["Stop", "session.error", { ...own, error: aborted }, { status: "stopped", failureCode: null }],
  ["its chat's deletion", "session.deleted", own, { status: "stopped", failureCode: null }],
  [
    "an error",
    "session.error",
    { ...own, error: { name: "E", data: { message: "No credit" } } },
    { failureCode: "model_error", failure: "No credit" },
  ],
] as [string, string, object, object, string[]?][]) {
  test(`${what} ends a run, and other chats' events before it don't`, async (t) => {
    const desk = await openTaskDesk(t);
    // The chat "below" leads up to chat1 and so belongs to the run, while "other" has no parent
    // and is somebody else's.
    Object.assign(desk.engine.answers, {
      "GET /session/below": { parentID: "chat1" },
      "GET /session/other": {},
    });
    const { id } = await desk.create();
    await desk.runNow(id);
    // None of these three may end the run: the request comes from a foreign chat, and a
    // sub-agent's error or idle moment isn't the run's own. Had the first been refused, its reply
    // would show among the requests compared below.
    desk.engine.emit("permission.asked", { ...ask, id: "theirs", sessionID: "other" });
    desk.engine.emit("session.error", { sessionID: "below", error: { name: "E" } });
    desk.engine.emit("session.idle", { sessionID: "below" });
    desk.engine.emit(type, properties);
    assert.partialDeepStrictEqual(await desk.ended(id), expected);
    assert.deepEqual(posts(desk), sent);
  });
}

test("what a run's chat asks after the member wrote in it is left to the member", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create();
  const { workspaceId } = await desk.runNow(id);
  // From here on the chat counts as the member's. Both requests go unanswered and the run lives on
  // until the chat is idle, which completes it.
  await desk.service.chatContinued(workspaceId!, "chat1");
  desk.engine.emit("permission.asked", { ...own, ...ask });
  desk.engine.emit("question.asked", { ...own, ...question });
  desk.engine.emit("session.idle", own);
  assert.equal((await desk.ended(id)).status, "completed");
  assert.deepEqual(posts(desk), []);
});

const reply = (info: object, parts: object[] = []) => ({
  info: { role: "assistant", ...info },
  parts,
});
/**
 * A user message whose text is marked synthetic, as the engine's plugin sends to keep a chat
 * going. Its mark tells such a follow-up from the task's own prompt.
 */
const hidden = (text: string) => ({
  info: { role: "user" },
  parts: [{ type: "text", text, synthetic: true }],
});
/**
 * A finished reply whose goal call has gone through. "open" leaves a round due, while "done"
 * leaves nothing to wait for.
 */
const goal = (action: string) =>
  reply({ finish: "stop" }, [
    {
      type: "tool",
      tool: "goal",
      state: { status: "completed", input: { action, objective: "x" } },
    },
  ]);
const inRound = [goal("open"), hidden(ROUND_MARK)];
// "failed" stands for a run that goes on, because the error emitted after the idle moment then
// reaches it. The row between two steps has the same messages as the one where the goal is done,
// and differs only in the busy chat.
for (const [what, messages, status, chatStatus = "idle"] of [
  ["a round is due", [goal("open")], "failed"],
  ["the round was sent already", inRound, "failed"],
  ["the round's reply is unfinished", [...inRound, reply({})], "failed"],
  ["the last round is between two steps", [...inRound, goal("done")], "failed", "busy"],
  ["a cut reply is to be continued", [reply({ finish: "length" })], "failed"],
  [
    "a cut reply is being continued",
    [reply({ finish: "length" }), hidden(CONTINUATION_MARK)],
    "failed",
  ],
  ["the round was stopped", [...inRound, reply({ error: aborted })], "stopped"],
  ["the goal is done", [...inRound, goal("done")], "completed"],
] as const) {
  test(`at idle a run ${status === "failed" ? "goes on" : `is ${status}`} when ${what}`, async (t) => {
    const desk = await openTaskDesk(t);
    desk.engine.answers["GET /session/chat1/message"] = messages;
    desk.engine.answers["GET /session/status"] = { chat1: { type: chatStatus } };
    const { id } = await desk.create();
    await desk.runNow(id);
    desk.engine.emit("session.idle", own);
    // If the idle moment has ended the run, this comes too late to change anything. Otherwise it
    // ends the run as failed, so no test has to wait to see that nothing happened.
    desk.engine.emit("session.error", {
      ...own,
      error: { name: "heard only by a run that goes on" },
    });
    assert.equal((await desk.ended(id)).status, status);
  });
}

// Both engines are tried, since the error in the last message has to be looked at before the
// question whether plugins keep the chat going.
for (const engine of ["opencode", "plenvo-harness"]) {
  test(`a failure that ${engine} reports without the chat's id fails the run`, async (t) => {
    const desk = await openTaskDesk(t);
    noteEngineBinary(desk.config, engine);
    const error = { name: "E", data: { message: "No credit" } };
    desk.engine.answers["GET /session/chat1/message"] = [reply({ error })];
    const { id } = await desk.create();
    await desk.runNow(id);
    // Without a chat's id this event can't be matched to the run. The idle event after it makes
    // the run read the messages, where the last one holds the error.
    desk.engine.emit("session.error", { error });
    desk.engine.emit("session.idle", own);
    assert.partialDeepStrictEqual(await desk.ended(id), { status: "failed", failure: "No credit" });
  });
}

test("on the harness, which continues no cut reply, a run doesn't wait for that", async (t) => {
  const desk = await openTaskDesk(t);
  noteEngineBinary(desk.config, "plenvo-harness");
  // The same reply keeps a run going on the other engine, where a plugin would ask for the rest.
  desk.engine.answers["GET /session/chat1/message"] = [reply({ finish: "length" })];
  const { id } = await desk.create();
  await desk.runNow(id);
  desk.engine.emit("session.idle", own);
  assert.equal((await desk.ended(id)).status, "completed");
});

// Each trouble is made after the task was created, so that it is the start of the run that meets
// it and not the creation.
for (const [failureCode, failure, spoil] of [
  [
    "folder_removed",
    "This folder was removed from Brivane Plenvo",
    (desk) => desk.config.workspaces.shift(),
  ],
  ["folder_missing", "Site", (desk) => rm(join(desk.folder, "Site"), { recursive: true })],
  [
    "model_error",
    "No such model",
    ({ engine }) => {
      engine.answers["POST /session/chat1/prompt_async"] = Response.json(
        { data: { message: "No such model" } },
        { status: 400 },
      );
    },
  ],
] as [string, string, (desk: TaskDesk) => unknown][]) {
  test(`a start fails as ${failureCode}`, async (t) => {
    const desk = await openTaskDesk(t);
    const { id } = await desk.create();
    await spoil(desk);
    const run = await desk.runNow(id);
    // The run that comes back has already failed, and reading it again must give the same record.
    // No event stream may stay open for a chat that won't go on.
    assert.partialDeepStrictEqual(run, { status: "failed", failureCode, failure });
    assert.deepEqual(await desk.ended(id), run);
    assert.equal(desk.engine.streams.size, 0);
  });
}

// The same task runs twice. A clear answer that the member is signed out fails the run before a
// chat is made, whereas an error such as being offline says nothing about that, so the run goes on
// with a warning.
test("being signed out fails a run, while a renewal that throws doesn't", async (t) => {
  const renewMcpToken = t.mock.fn(async () => ({ ok: false, reason: "signed_out" }) as const);
  const desk = await openTaskDesk(t, { renewMcpToken });
  const { id } = await desk.create();
  assert.partialDeepStrictEqual(await desk.runNow(id), {
    failureCode: "signed_out",
    sessionId: null,
  });
  renewMcpToken.mock.mockImplementation(() => Promise.reject(new Error("offline")));
  assert.equal((await desk.runNow(id)).sessionId, "chat1");
  assert.deepEqual(desk.warnings(), ["[scheduled-tasks] could not renew the MCP token: offline"]);
});

const chat = { type: "chat", endpoint: "/v1/chat/completions" };
// After the description come the models the organisation offers, those the engine has, the lock
// and the model expected. In the second row "new" is offered but the engine lacks it, so "wide" is
// taken. In the last the lock names such a model, and the task keeps "m".
for (const [what, models, given, lock, expected] of [
  ["the task's own model", ["m", "wide"], ["m", "wide"], undefined, "m"],
  ["another one, since its own is withdrawn", ["new", "wide"], ["m", "wide"], undefined, "wide"],
  ["the one that members are locked to", ["m", "wide"], ["m", "wide"], "wide", "wide"],
  ["its own, since the engine hasn't got the locked one", ["m", "new"], ["m"], "new", "m"],
] as const) {
  test(`a run asks for the organisation's settings first, and begins on ${what}`, async (t) => {
    const desk = await openTaskDesk(t, undefined, {
      // The settings are written only when the service asks for them. A run that chose its model
      // before asking would not see the withdrawal or the lock.
      async readOrganisationSettings() {
        const brivaneModelFacts = {
          organization: "org",
          models: models.map((id) => ({ id, ...chat })),
        };
        await writeOmbrelayAppConfig(desk.config, () => ({
          brivaneOrgId: "org",
          brivaneModelFacts,
        }));
        await writeStoredOrgControls(
          desk.config,
          {},
          { lock: lock && { chat: lock, effort: "low" } },
        );
      },
    });
    const provider = { brivane: { models: Object.fromEntries(given.map((id) => [id, {}])) } };
    await writeRuntimeOpencodeConfig(desk.config, (record) => ({ ...record, provider }));
    const { id } = await desk.create();
    assert.equal((await desk.runNow(id)).model?.modelID, expected);
  });
}

// The start returns while the renewal is still pending, with a run that has no chat yet. Its
// prompt is sent only after the token has arrived.
test("a run whose renewal is slow holds up no other, and begins with its token", async (t) => {
  const renewal = Promise.withResolvers<{ ok: true; unattendedToken: string }>();
  const renewMcpToken = () => renewal.promise;
  const desk = await openTaskDesk(t, { renewMcpToken });
  const { id } = await desk.create();
  assert.partialDeepStrictEqual(await desk.runNow(id), { status: "running", sessionId: null });
  assert.equal(desk.engine.bodyOf("POST /session"), undefined);
  renewal.resolve({ ok: true, unattendedToken: "late" });
  await until(() => desk.engine.bodyOf("POST /session/chat1/prompt_async"));
  const input = { name: "tickets.list", body: {} };
  const state = { status: "running", input };
  // The token is asked for one tool call, so the engine's message has to show that call still
  // running, with the same id and input.
  desk.engine.answers["GET /session/chat1/message/m"] = {
    info: {},
    parts: [{ type: "tool", tool: "execute_capability", callID: "c", state }],
  };
  const call = { sessionID: "chat1", messageID: "m", callID: "c", ...input };
  assert.equal(await desk.service.unattendedToken(call), "late");
});

// An engine that is down can't be connected to, while a silent one accepts the listener and sends
// no first event. A run must not create its chat in either case.
for (const trouble of ["isDown", "isSilent"] as const) {
  test(`a run waits for an engine that ${trouble}, and keeps its id and start`, async (t) => {
    // A short wait between the attempts, so that the test needn't last as long as the real one.
    const desk = await openTaskDesk(t, {}, { startWaitMs: 20 });
    desk.engine[trouble] = true;
    const { id } = await desk.create();
    const waiting = await desk.runNow(id);
    assert.deepEqual([waiting.status, waiting.sessionId], ["running", null]);
    desk.now += 2 * MINUTE;
    desk.engine[trouble] = false;
    // The event is sent again at every look, because a listener that is still waiting for its
    // first event needs one before the run can go on.
    await until(() => {
      desk.engine.emit("session.idle", own);
      return desk.engine.bodyOf("POST /session/chat1/prompt_async");
    });
    desk.engine.emit("session.idle", own);
    // The start stays at 07:00 although the chat began two minutes later by the desk's clock, and
    // the id is the one that the waiting run had.
    const expected = {
      id: waiting.id,
      startedAt: at("07:00"),
      sessionId: "chat1",
      status: "completed",
    };
    assert.partialDeepStrictEqual(await desk.ended(id), expected);
  });
}

test("an engine that isn't there five minutes after the start fails the run", async (t) => {
  const desk = await openTaskDesk(t);
  desk.engine.isDown = true;
  const { id } = await desk.create();
  await desk.runNow(id);
  await desk.lookAt(desk.now + 5 * MINUTE);
  assert.equal((await desk.ended(id)).failure, "The engine was not ready in time");
});

for (const trouble of ["isDown", "isSilent"] as const) {
  // Both 08:00 and 09:00 are due. The run of 08:00 was still waiting when the clock jumped an
  // hour, so it fails, and 09:00 gets a run of its own rather than counting as missed.
  test(`a run whose wait for an engine that ${trouble} the computer slept through doesn't begin late or cost the next time`, async (t) => {
    const desk = await openTaskDesk(t, {}, { startWaitMs: 20 });
    const hours = { from: 8, to: 9, days: [0, 1, 2, 3, 4, 5, 6] };
    const { id } = await desk.create({
      schedule: { kind: "hourly", minute: 0, timezone: "UTC", ...hours },
    });
    desk.engine[trouble] = true;
    await desk.lookAt(at("08:00"));
    // The engine is back before the next look, so nothing but its age keeps the older run from
    // starting.
    desk.engine[trouble] = false;
    await desk.lookAt(at("09:00"));
    const { runs, missed } = await desk.task(id);
    assert.deepEqual(
      runs.map(({ status, failureCode }) => [status, failureCode]),
      [
        ["running", null],
        ["failed", "engine_unavailable"],
      ],
    );
    assert.equal(missed, null);
  });
}

test("a task that is deleted while its run waits for the engine doesn't run", async (t) => {
  const desk = await openTaskDesk(t, {}, { startWaitMs: 20 });
  desk.engine.isDown = true;
  // The second task shows when the wait is over: once its prompt has been sent, a run of the
  // deleted task would have had its chance too. The first word of a chat's title tells them apart.
  const [deleted, kept] = [await desk.create({ name: "Deleted" }), await desk.create()];
  await desk.runNow(deleted.id);
  await desk.runNow(kept.id);
  await desk.service.use((tasks) => tasks.delete(deleted.id));
  desk.engine.isDown = false;
  await until(() => desk.engine.bodyOf("POST /session/chat1/prompt_async"));
  const made = desk.engine.asked.filter(({ route }) => route === "POST /session");
  assert.deepEqual(
    made.map(({ body }) => String(body["title"]).split(" ")[0]),
    ["Report"],
  );
});

// The task is gone from the list either way. The difference is whether its chat is aborted.
test("deleting a task stops its run, unless the member has gone on with the run's chat", async (t) => {
  for (const isContinued of [false, true]) {
    const desk = await openTaskDesk(t);
    const { id } = await desk.create();
    const { workspaceId } = await desk.runNow(id);
    if (isContinued) await desk.service.chatContinued(workspaceId!, "chat1");
    await desk.service.use((tasks) => tasks.delete(id));
    assert.deepEqual(posts(desk), isContinued ? [] : ["POST /session/chat1/abort"]);
    assert.deepEqual(await desk.list(), []);
  }
});

test("a stream that breaks, or that the engine ends for a reload, is opened again", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create();
  await desk.runNow(id);
  // With an error the stream breaks, and the run listens again after a second. Without one it ends
  // in order, and a tenth of a second is enough. Neither ends the run.
  for (const error of [new Error("connection reset"), undefined]) {
    desk.engine.endStreams(error);
    await until(() => desk.engine.streams.size === 1);
    assert.equal((await desk.task(id)).runs[0]?.status, "running");
  }
});

const broken = new Error("connection reset");
const CUT_OFF = "The engine stopped before the chat ended.";
const inCall = [{ type: "tool" }];
// Nothing is emitted after the break, so the run has to find the end by itself: no status means
// idle, and the last message decides. One that finished with "stop" is whole, while one that still
// holds a tool call was cut off.
for (const [what, error, info, parts, status, failure] of [
  ["ended while the connection was broken", broken, { finish: "stop" }, [], "completed", null],
  ["was cut off by a crash", broken, { finish: "tool-calls" }, inCall, "failed", CUT_OFF],
  ["was cut off by a reload", undefined, { finish: "tool-calls" }, inCall, "failed", CUT_OFF],
] as const) {
  test(`a run ends soon when its chat ${what}`, async (t) => {
    const desk = await openTaskDesk(t);
    const { id } = await desk.create();
    await desk.runNow(id);
    desk.engine.answers["GET /session/status"] = {};
    const answer = { info: { role: "assistant", ...info }, parts };
    desk.engine.answers["GET /session/chat1/message"] = [answer];
    desk.engine.endStreams(error);
    const run = await desk.ended(id);
    assert.deepEqual([run.status, run.failure], [status, failure]);
  });
}

test("after 30 minutes, also of a clock set back, a run is aborted and has timed out", async (t) => {
  const desk = await openTaskDesk(t);
  // The engine reports an abort in the same way as a member's Stop. The run must still be recorded
  // as timed out, so its outcome has to be settled before this event is heard.
  desk.engine.answers["POST /session/chat1/abort"] = () => {
    desk.engine.emit("session.error", { ...own, error: aborted });
    return true;
  };
  const { id } = await desk.create();
  await desk.runNow(id);
  // Setting the clock back moves the run's start from 07:00 to 06:10. At 06:40 exactly 30 minutes
  // have passed, which is not yet too long, and 20 seconds later it is.
  await desk.lookAt(at("06:10"));
  await desk.lookAt(at("06:40"));
  assert.deepEqual(posts(desk), []);
  await desk.lookAt(at("06:40:20"));
  assert.equal((await desk.ended(id)).failureCode, "timed_out");
  assert.deepEqual(posts(desk), ["POST /session/chat1/abort"]);
});

// At the time limit the engine is asked for the chat's status, and a chat that is waiting to try
// again passes the model's message on into the failure.
test("a run that waited for the model until its time limit says why", async (t) => {
  const desk = await openTaskDesk(t);
  const status = { type: "retry", attempt: 9, message: "Overloaded", next: 0 };
  desk.engine.answers["GET /session/status"] = { chat1: status };
  const { id } = await desk.create();
  await desk.runNow(id);
  await desk.lookAt(at("07:31"));
  assert.partialDeepStrictEqual(await desk.ended(id), {
    failureCode: "timed_out",
    failure: "The run took too long, since the model didn't answer: Overloaded",
  });
});

for (const isDown of [false, true]) {
  const what = isDown ? "wait for the engine" : "time limit";
  test(`a run whose ${what} the computer slept through says so`, async (t) => {
    const desk = await openTaskDesk(t);
    const { id } = await desk.create();
    desk.engine.isDown = isDown;
    await desk.runNow(id);
    const awake = os.uptime();
    // The uptime grows by the same 8 hours as the desk's clock, from 07:00 to 15:00.
    t.mock.method(os, "uptime", () => awake + 8 * 3600);
    // Carries the replaced function over to modules that import it from node:os by name. The same
    // call after restoring puts the real one back for the tests that follow.
    syncBuiltinESMExports();
    t.after(() => {
      t.mock.restoreAll();
      syncBuiltinESMExports();
    });
    await desk.lookAt(at("15:00"));
    assert.equal((await desk.ended(id)).failure, "The computer slept during this run");
  });
}

// The run itself still ends as timed out after 31 minutes, but without an abort, so the member's
// own question gets its answer.
test("the time limit doesn't cut off what the member has asked in the run's chat", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create();
  const { workspaceId } = await desk.runNow(id);
  await desk.service.chatContinued(workspaceId!, "chat1");
  desk.now += 31 * MINUTE;
  await desk.lookAt(desk.now);
  assert.equal((await desk.ended(id)).failureCode, "timed_out");
  assert.deepEqual(posts(desk), []);
});

const ann = { memberId: "ann", organisationId: "org" };
// A lapsed sign-in is told from a chosen sign-out by the flag alone, and it counts as a failure
// that the member should hear of, not as a stop.
for (const [what, next, hasLapsed, end] of [
  ["a sign-out", null, false, ["stopped", null]],
  ["a sign-in that lapses", null, true, ["failed", "signed_out"]],
  ["another member", { ...ann, memberId: "bo" }, false, ["stopped", null]],
  ["another organisation", { ...ann, organisationId: "other" }, false, ["stopped", null]],
] as const) {
  test(`${what} ends the active run as ${end[0]}, and one that is being started isn't prompted`, async (t) => {
    let identity: typeof ann | null = ann;
    const desk = await openTaskDesk(t, { identity: async () => identity });
    const endOf = async (taskId: string) => {
      // Both tasks were made while ann was signed in, so they are read as ann again.
      identity = ann;
      const { status, failureCode } = await desk.ended(taskId);
      return [status, failureCode];
    };
    const [active, starting] = [await desk.create(), await desk.create()];
    await desk.runNow(active.id);
    await desk.service.memberChanged();
    assert.deepEqual(posts(desk), [], "the same member's run goes on");

    desk.engine.answers["POST /session/chat1/abort"] = () => {
      desk.engine.emit("session.error", { ...own, error: aborted });
      return true;
    };
    // Holds back the engine's answer to the second run's request for a chat, so that the member
    // changes after the chat was asked for and before the prompt is sent.
    const { promise: isLeft, resolve: leave } = Promise.withResolvers<void>();
    desk.engine.answers["POST /session"] = () => isLeft.then(() => ({ id: "chat2" }));
    const begun = desk.runNow(starting.id);
    // The first such request was the active run's. Waiting for the second makes sure that the
    // other start has got this far.
    await until(
      () => desk.engine.asked.filter(({ route }) => route === "POST /session").length > 1,
    );
    identity = next;
    await desk.service.memberChanged(hasLapsed);
    // The chat that is being made has no id yet, so only the active run's can be aborted. The
    // other run must notice the change when its answer comes.
    assert.deepEqual(posts(desk), ["POST /session/chat1/abort"]);
    leave();
    await begun;
    assert.equal(desk.engine.bodyOf("POST /session/chat2/prompt_async"), undefined);
    assert.deepEqual([await endOf(active.id), await endOf(starting.id)], [end, end]);
  });
}

test("the server's stop ends a run as the app's closing, and notifies nobody", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create({ folder: null });
  await desk.runNow(id);
  await desk.service.stop();
  assert.equal(desk.engine.streams.size, 0);
  // The app comes back two hours later, yet the end expected is 07:00, when it was closed, not
  // when it was opened again.
  desk.now = at("09:00");
  await desk.relaunch();
  assert.partialDeepStrictEqual(await desk.ended(id), {
    failureCode: "app_closed",
    endedAt: at("07:00"),
  });
  assert.deepEqual([desk.notices, desk.warnings()], [[], []]);
  assert.equal(await markOf(desk), undefined, "the member may go on with the chat");
});

// A repeated failure is announced once, and a stop not at all. Of the first six runs four are
// therefore announced: the first failure, the request and both completions.
test("a task is announced when it completes or starts going wrong, and needs attention until seen", async (t) => {
  const desk = await openTaskDesk(t);
  await writeStoredLocale(desk.config, "sv");
  const { id } = await desk.create();
  const EVENTS = {
    fails: ["session.error", { error: { name: "E" } }],
    stops: ["session.error", { error: aborted }],
    asks: ["permission.asked", ask],
    completes: ["session.idle", {}],
  } as const;
  async function run(how: keyof typeof EVENTS) {
    const [type, properties] = EVENTS[how];
    // The run is started before the event goes out, since its chat's id is needed for it. Every
    // run gets a new chat, which is why the eighth and last is called chat8.
    desk.engine.emit(type, { ...properties, sessionID: (await desk.runNow(id)).sessionId });
    await desk.ended(id);
    return (await desk.task(id)).attention;
  }
  const attention = [];
  for (const how of ["fails", "fails", "asks", "stops", "completes", "completes"] as const)
    attention.push(await run(how));
  assert.deepEqual(attention, [true, true, true, false, false, false]);
  // Turning this off silences completions but not failures, so only the second of the next two
  // runs adds a notice, the fifth.
  await desk.service.use((tasks) => tasks.update(id, { notifyOnComplete: false }));
  await run("completes");
  await run("fails");
  await until(() => desk.notices.length >= 5);
  assert.deepEqual(
    desk.notices.map(({ status }) => status),
    ["failed", "needs_permission", "completed", "completed", "failed"],
  );
  const last = desk.notices.at(-1)!;
  assert.partialDeepStrictEqual(last, { taskName: "Report", sessionId: "chat8", locale: "sv" });
  await desk.service.use((tasks) => tasks.markSeen(last.runId));
  assert.equal((await desk.task(id)).attention, false);
});

for (const [permission, needsPerson] of [
  ["publish", true],
  ["bash", false],
] as const) {
  test(`a request for ${permission} is announced as one that ${needsPerson ? "can't" : "can"} be allowed`, async (t) => {
    const desk = await openTaskDesk(t);
    await desk.runNow((await desk.create()).id);
    desk.engine.emit("permission.asked", { ...own, ...ask, permission });
    await until(() => desk.notices.length > 0);
    assert.equal(desk.notices[0]?.needsPerson, needsPerson);
  });
}

// The request for "edit" right after the one for "bash" brings no notice, as the task was already
// waiting for a permission. Allowing it clears that, so the request for "webfetch" is announced
// again.
test("a failure after a run that the app's closing ended is announced, and so is a request after another was allowed", async (t) => {
  const desk = await openTaskDesk(t);
  const { id } = await desk.create();
  await desk.runNow(id);
  await desk.service.stop();
  await desk.relaunch();
  const { sessionId } = await desk.runNow(id);
  desk.engine.emit("session.error", { sessionID: sessionId, error: { name: "E" } });
  await desk.ended(id);

  async function askFor(permission: string) {
    const { sessionId } = await desk.runNow(id);
    desk.engine.emit("permission.asked", {
      ...ask,
      id: sessionId,
      sessionID: sessionId,
      permission,
    });
    return desk.ended(id);
  }
  await askFor("bash");
  const unanswered = await askFor("edit");
  await desk.service.use((tasks) => tasks.allowNeeded(unanswered.id));
  const next = await askFor("webfetch");
  await until(() => desk.notices.at(-1)?.runId === next.id);
  assert.deepEqual(
    desk.notices.map(({ status }) => status),
    ["failed", "needs_permission", "needs_permission"],
  );
});

/** Until it is disposed of, the database refuses every write of a run. */
function refuseRunWrites({ config }: TaskDesk) {
  // A second connection to the same file. Triggers belong to the database and not to the
  // connection, so they also refuse what the service writes through its own.
  const database = new DatabaseSync(runtimeDbPath(config), { timeout: 5000 });
  for (const write of ["INSERT", "UPDATE"]) {
    database.exec(`CREATE TRIGGER no_${write} BEFORE ${write} ON scheduled_task_runs
      BEGIN SELECT RAISE(ABORT, 'no room'); END`);
  }
  return {
    [Symbol.dispose]() {
      database.exec("DROP TRIGGER no_INSERT; DROP TRIGGER no_UPDATE");
      database.close();
    },
  };
}

test("what a full disk kept from being recorded is recorded later, and blocks no task", async (t) => {
  const desk = await openTaskDesk(t);
  const going = await desk.create();
  const due = await desk.create({ schedule: DAILY });
  desk.now = at("07:59");
  await desk.runNow(going.id);
  {
    // The triggers are dropped at the end of this block, as if room had been made on the disk.
    using _full = refuseRunWrites(desk);
    const body = { data: { message: "database or disk is full" } };
    // The engine shares the full disk, so the run due at 08:00 fails at its start, while the other
    // one completes. Neither end can be written down yet.
    desk.engine.answers["POST /session"] = () => Response.json(body, { status: 500 });
    desk.engine.emit("session.status", { ...own, status: { type: "idle" } });
    await desk.lookAt(at("08:00"));
    // Both failed writes must have happened before the block ends, or they would succeed and the
    // test would show nothing.
    await until(() => desk.warnings().length === 2);
  }
  // The next look writes what was kept back. The failed run still carries 08:00 as its due time,
  // not the minute at which it was recorded, and its notice comes as well.
  await desk.lookAt(at("08:01"));
  const [[ended], [failed]] = [(await desk.task(going.id)).runs, (await desk.task(due.id)).runs];
  assert.deepEqual([ended?.status, failed?.occurrence], ["completed", at("08:00")]);
  assert.match(failed?.failure ?? "", /^The disk is full\./);
  await until(() => desk.notices.find(({ status }) => status === "failed"));
});
