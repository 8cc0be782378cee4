import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { EngineClient } from "../../core/engine-client/client.ts";
import { createPermissionAnswers } from "./permission-answers.ts";

/** The project's engine, whose chats a and b run in it and c elsewhere. */
function playEngine(t: TestContext, baseUrl = "http://127.0.0.1:1") {
  const answers = createPermissionAnswers();
  t.after(answers.close);
  const replied: string[] = [];
  const emitted = Promise.withResolvers<object>();
  const client = {
    baseUrl,
    session: {
      get: async ({ sessionID }: { sessionID: string }) => ({
        data: { directory: sessionID === "c" ? "/elsewhere" : "/project" },
      }),
    },
    permission: {
      reply: async ({ id, reply, directory }: Record<string, string>) =>
        void replied.push(`${id} ${reply} ${directory}`),
    },
    event: {
      async *subscribe(signal: AbortSignal) {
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
    ...{ answers, client, replied, emit: emitted.resolve, request },
    take: (...args: Parameters<typeof request>) => answers.take(client, request(...args)),
    async reply(id: string, word: string) {
      const body = await answers.replyFor(client, id, Buffer.from(JSON.stringify({ reply: word })));
      return JSON.parse(Buffer.from(body).toString()).reply;
    },
  };
}

test("always holds for what was asked, in its folder and with this engine", async (t) => {
  const { answers, client, request, take, reply, replied } = playEngine(t);
  assert.equal(await take("1", "web", "a", ["x/*"]), false);
  assert.equal(await reply("1", "always"), "once");
  const covered = [
    await take("2", "web", "b", ["x/1"]),
    await take("3", "web", "b", ["x/1", "y"]),
    await take("4", "web", "c", ["x/1"]),
    await take("5", "read", "b", ["x/1"]),
    await answers.take(
      { ...client, baseUrl: "http://127.0.0.1:2" },
      request("6", "web", "a", ["x/1"]),
    ),
  ];
  assert.deepEqual([covered, replied], [[true, false, false, false, false], ["2 once /project"]]);
  assert.equal(await reply("3", "reject"), "reject");
  assert.equal(await reply("never heard of", "always"), "once");
});

test("a request is answered also when no window listens", async (t) => {
  const { take, reply, replied, emit } = playEngine(t);
  await take("1", "web");
  await reply("1", "always");
  const properties = { id: "2", sessionID: "b", permission: "web", patterns: ["*"], always: [] };
  emit({ type: "permission.asked", properties });
  while (replied.length === 0) await new Promise(setImmediate);
  assert.deepEqual(replied, ["2 once /project"]);
});

test("a removed connector takes what it was always allowed with it", async (t) => {
  const { answers, take, reply } = playEngine(t);
  for (const [id, tool] of [
    ["1", "docs_read"],
    ["2", "web"],
  ] as const) {
    await take(id, tool);
    await reply(id, "always");
  }
  answers.forgetConnector("docs");
  assert.deepEqual([await take("3", "docs_read"), await take("4", "web")], [false, true]);
});

test("the window sees the other events as they came, whole or cut", async (t) => {
  const { answers, client, take, reply, request } = playEngine(t);
  await take("1", "web");
  await reply("1", "always");
  const event = (type: string, properties: object) =>
    `data: ${JSON.stringify({ payload: { type, properties } })}\n\n`;
  const asked = (id: string, permission: string) =>
    event("permission.asked", request(id, permission));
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
