/*
 * Checks when a permission request is answered without the member, using an engine faked in
 * memory. A shared helper gives each test its own answers object and client. A test sends requests
 * in, passes the member's reply through, and then sees which later requests count as answered and
 * which replies the engine got. Order matters: an always allows something only after the engine
 * has taken the reply.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { EngineClient } from "../../core/engine-client/client.ts";
import { createPermissionAnswers } from "./permission-answers.ts";

/** The project's engine, whose chats a and b run in it and c elsewhere. */
function playEngine(t: TestContext, baseUrl = "http://127.0.0.1:1") {
  // The callbacks tell, in this order, what is ambiguous, what is switched off and what the
  // settings allow. Each knows a single permission, so web and read meet none of them and depend
  // on the member's replies alone.
  const answers = createPermissionAnswers(
    async (permission) => permission === "docs_twin",
    async (permission) => (permission === "bash" ? "Shell commands are off." : undefined),
    async (permission) => permission === "docs_set",
  );
  t.after(answers.close);
  const replied: string[] = [];
  const waiting: object[] = [];
  const emitted = Promise.withResolvers<object>();
  let streams = 0;
  const client = {
    baseUrl,
    isOwnEngine: true,
    session: {
      get: async ({ sessionID }: { sessionID: string }) => ({
        data: { directory: sessionID === "c" ? "/elsewhere" : "/project" },
      }),
    },
    permission: {
      list: async () => ({ data: waiting }),
      async reply({ id, reply, directory }: Record<string, string>) {
        if (id === "gone") return { error: {} };
        replied.push(`${id} ${reply} ${directory}`);
        return {};
      },
    },
    event: {
      // The first stream ends at once, so an event gets through only if the loop subscribes again
      // after its pause of 100 ms. The second gives one event and then stays open until the abort
      // rejects its promise, which ends the loop.
      async *subscribeEverywhere(signal: AbortSignal) {
        // The engine may end the first, as when it reads its settings again.
        if (streams++ === 0) return;
        yield await emitted.promise;
        await new Promise((_, fail) => signal.addEventListener("abort", fail));
      },
    },
  } as unknown as EngineClient;

  const request = (id: string, permission: string, sessionID = "a", patterns = ["*"]) => ({
    ...{ kind: "permission" as const, id, sessionID, permission, patterns },
    ...{ always: patterns, metadata: undefined },
  });
  return {
    ...{ answers, client, replied, waiting, emit: emitted.resolve, request },
    answer: (...args: Parameters<typeof request>) =>
      answers.answerIfDecided(client, request(...args)),
    // Takes both steps that replyFor asks of its caller: get the body, then call onTaken once the
    // engine has it. With isTaken false the second is left out. Returns the word for the engine,
    // which can differ from the member's.
    async reply(id: string, word: string, message?: string, isTaken = true) {
      const sent = Buffer.from(JSON.stringify({ reply: word, message }));
      const { body, onTaken } = await answers.replyFor(client, id, sent);
      if (isTaken) await onTaken?.();
      return JSON.parse(Buffer.from(body).toString()).reply;
    },
  };
}

test("always holds for what was asked, in its folder and with this engine", async (t) => {
  const { answers, client, request, answer, reply, replied } = playEngine(t);
  assert.equal(await answer("1", "web", "a", ["x/*"]), false);
  assert.equal(await reply("1", "always"), "once");
  // Request 2 fits from another chat of the same folder. In 3 nothing covers y, and one open
  // pattern leaves the whole request open. 4 is in another folder, 5 needs another permission and
  // 6 comes from another engine address.
  const covered = [
    await answer("2", "web", "b", ["x/1"]),
    await answer("3", "web", "b", ["x/1", "y"]),
    await answer("4", "web", "c", ["x/1"]),
    await answer("5", "read", "b", ["x/1"]),
    await answers.answerIfDecided(
      { ...client, baseUrl: "http://127.0.0.1:2" },
      request("6", "web", "a", ["x/1"]),
    ),
  ];
  assert.deepEqual([covered, replied], [[true, false, false, false, false], ["2 once /project"]]);
  assert.equal(await reply("3", "reject"), "reject");
  assert.equal(await reply("never heard of", "always"), "once");
});

test("always also holds for what was asked while nobody listened, and answers what else waits", async (t) => {
  const { request, answer, reply, replied, waiting } = playEngine(t);
  // None of these was heard before, so replyFor has to find request 1 in the engine's list. Once
  // its reply is taken the rest of the list is judged: 2 is covered, 3 needs read and stays open.
  waiting.push(request("1", "web"), request("2", "web", "b"), request("3", "read", "b"));
  assert.equal(await reply("1", "always"), "once");
  assert.deepEqual(replied, ["2 once /project"]);
  assert.equal(await answer("4", "web"), true);
  assert.equal(await answer("gone", "web"), false, "the member still sees what got no answer");
});

test("a refusal allows nothing, whatever the member writes to the agent", async (t) => {
  const { answer, reply } = playEngine(t);
  await answer("1", "web");
  // The message is set aside before the reply's words are looked at, so an always in it counts for
  // nothing.
  assert.equal(await reply("1", "reject", "always"), "reject");
  assert.equal(await answer("2", "web"), false);
});

test("an always that comes after Stop, or after another window's no, allows nothing", async (t) => {
  const { answer, reply } = playEngine(t);
  await answer("1", "web");
  assert.equal(await reply("1", "always", undefined, false), "once");
  assert.equal(await answer("2", "web"), false);
});

test("a yes to what the organisation has switched off since is a refusal", async (t) => {
  const { answers, client, answer, reply, waiting, request } = playEngine(t);
  await answer("1", "bash");
  assert.equal(await reply("1", "once"), "reject");
  waiting.push(request("2", "bash"));
  assert.equal(await reply("2", "always"), "reject");
  assert.equal(await answer("3", "bash"), false);
  // This body calls its field response, not reply. The word is swapped by its value, so the field
  // keeps its name and the reason is added as message.
  const ofOlderRoute = Buffer.from('{"response":"once"}');
  const { body } = await answers.replyFor(client, "3", ofOlderRoute);
  const message = "Shell commands are off.";
  assert.deepEqual(JSON.parse(Buffer.from(body).toString()), { response: "reject", message });
});

test("a request is answered also when no window listens", async (t) => {
  for (const permission of ["web", "docs_set"]) {
    const { answers, client, answer, reply, replied, emit } = playEngine(t);
    if (permission === "docs_set") {
      answers.goBySettings(client);
    } else {
      await answer("1", permission);
      await reply("1", "always");
    }
    const properties = { id: "2", sessionID: "b", permission, patterns: ["*"], always: [] };
    emit({ type: "permission.asked", properties });
    // The event comes only after the loop's pause, so this gives way to the event loop until a
    // reply is there.
    while (replied.length === 0) await new Promise(setImmediate);
    assert.deepEqual(replied, ["2 once /project"]);
  }
});

test("always ends for the permissions that are forgotten, and never begins for an ambiguous one", async (t) => {
  const { answers, answer, reply } = playEngine(t);
  for (const [id, tool] of [
    ["1", "docs_read"],
    ["2", "web"],
    ["5", "docs_twin"],
  ] as const) {
    await answer(id, tool);
    await reply(id, "always");
  }
  // Only the rules for docs_read go, and web stays in the same folder. docs_twin never had a rule,
  // since an ambiguous permission gets no onTaken.
  answers.forget((permission) => permission === "docs_read");
  const covered = [
    await answer("3", "docs_read"),
    await answer("4", "web"),
    await answer("6", "docs_twin"),
  ];
  assert.deepEqual(covered, [false, true, false]);
});

test("the settings answer in every folder of the app's own engine, and never against a run's rules", async (t) => {
  const { answers, client, answer, request, replied } = playEngine(t);
  answers.goBySettings(client);
  // The address is the same, so isOwnEngine alone decides that request 4 stays open.
  const elsewhere = { ...client, isOwnEngine: false };
  const answered = [
    await answer("1", "docs_set"),
    await answer("2", "docs_set", "c"),
    await answer("3", "docs_read"),
    await answers.answerIfDecided(elsewhere, request("4", "docs_set")),
  ];
  assert.deepEqual(answered, [true, true, false, false]);
  // A run's rules replace the folder's, and a deny is settled before the settings are asked. So
  // docs_set, allowed for request 1, is rejected in chat b.
  answers.beginRun("b", [{ permission: "docs_set", pattern: "*", action: "deny" }]);
  await answer("5", "docs_set", "b");
  assert.equal(replied.at(-1), "5 reject /project");
});

test("nothing stays allowed in a folder that was left, and what is allowed there later holds", async (t) => {
  const { answers, client, answer, reply } = playEngine(t);
  await answer("1", "web");
  await reply("1", "always");
  answers.forgetFolder(client, "/elsewhere");
  assert.equal(await answer("2", "web"), true);
  // Drops the folder's rules but keeps the engine's entry, so the later always is added to the
  // same map.
  answers.forgetFolder(client, "/project");
  assert.equal(await answer("3", "web"), false);
  await reply("3", "always");
  await new Promise(setImmediate); // the former listening has ended
  assert.equal(await answer("4", "web"), true);
});

test("the window sees the other events as they came, whole or cut", async (t) => {
  const { answers, client, answer, reply, request } = playEngine(t);
  await answer("1", "web");
  await reply("1", "always");
  const event = (type: string, properties: object) =>
    `data: ${JSON.stringify({ payload: { type, properties } })}\n\n`;
  const asked = (id: string, permission: string) =>
    event("permission.asked", request(id, permission));
  // The cut at 60 falls after the event's type, inside its properties. The first part is therefore
  // examined but isn't whole JSON, and the second passes untouched, so request 4 is still shown
  // although web is allowed. The accented text shows that bytes survive the splitting.
  const chunks = [
    event("a", { text: "tëa ✓" }) + asked("2", "web") + asked("3", "read") + event("b", {}),
    asked("4", "web").slice(0, 60),
    asked("4", "web").slice(60),
  ];
  const shown = answers.hideAnswered(client);
  for (const chunk of chunks) shown.write(Buffer.from(chunk));
  shown.end();
  const text = Buffer.concat(await shown.toArray()).toString();
  assert.equal(text, chunks.join("").replace(asked("2", "web"), ""));
});
