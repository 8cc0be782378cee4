/*
 * Runs the lookups and the stop across several projects' engines against small servers that give
 * fixed answers by route and keep the requests they got. The tests check both the results and,
 * where it matters, which requests were sent and in what order. An engine that is stopped or never
 * answers plays the part of a project that can't be reached.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { until } from "../../testing/until.ts";
import { engineChatOf, runningSessions, stopRunningSessions } from "./chats-of-projects.ts";
import { configOf, project } from "./testing/projects.ts";
import { startRecordingEngine } from "./testing/recording-engine.ts";

test("A chat is found at the engine that has it, with its author's rules", async (t) => {
  const rules = [{ permission: "bash", pattern: "*", action: "ask" }];
  const first = await startRecordingEngine(t);
  const second = await startRecordingEngine(t, {
    "GET /session/ses_1": { id: "ses_1", directory: "/projects/site" },
    "GET /session/ses_1/message/msg_1": { info: { role: "assistant", agent: "ombrelay" } },
    "GET /session/ses_1/message/msg_2": { info: { role: "user", agent: "ombrelay" } },
    "GET /agent": [{ name: "other" }, { name: "ombrelay", permission: rules }],
  });
  // The first engine has no answers for the chat, so the search must go on to the second.
  const config = configOf(project(first.baseUrl), project(second.baseUrl));
  const place = { directory: "/projects/site", topChat: "ses_1" };
  assert.deepEqual(await engineChatOf(config, "ses_1", "msg_1"), { ...place, rules });
  // The first request looks up the chat. Its answer holds the folder that this second one names,
  // percent-encoded, in the header.
  const { request, headers } = second.asked[1]!;
  assert.equal(request, "GET /session/ses_1/message/msg_1");
  assert.equal(headers["x-opencode-directory"], "%2Fprojects%2Fsite", "the chat's own folder");
  // The message names the same agent, but a user wrote it, so there are no rules.
  assert.deepEqual(await engineChatOf(config, "ses_1", "msg_2"), { ...place, rules: undefined });
  assert.equal(await engineChatOf(config, "ses_2"), undefined);
});

test("A sub-agent's chat has a place only when the topmost chat above it is known", async (t) => {
  const engine = await startRecordingEngine(t, {
    "GET /session/top": { id: "top" },
    "GET /session/child": { id: "child", parentID: "top" },
    "GET /session/grandchild": { id: "grandchild", parentID: "child" },
    "GET /session/orphan": { id: "orphan", parentID: "gone" },
    "GET /session/loop": { id: "loop", parentID: "loop" },
  });
  const config = configOf(project(engine.baseUrl));
  // The way up takes two steps, from grandchild to child to top. A missing parent or a chat that
  // is its own parent must end in undefined, not in a guess or an endless walk.
  assert.equal((await engineChatOf(config, "grandchild"))?.topChat, "top");
  assert.equal(await engineChatOf(config, "orphan"), undefined);
  assert.equal(await engineChatOf(config, "loop"), undefined);
});

test("Busy chats are known only when every local engine answers", async (t) => {
  const statuses = { ses_1: { type: "busy" }, ses_2: { type: "idle" }, ses_3: { type: "retry" } };
  const engine = await startRecordingEngine(t, { "GET /session/status": statuses });
  const quiet = await startRecordingEngine(t, { "GET /session/status": {} });
  const away = project("http://127.0.0.1:1", { workspaceType: "remote" });
  const config = configOf(project(engine.baseUrl), project(quiet.baseUrl), away);
  // A chat that retries counts as busy and an idle one doesn't. The remote project is left out, so
  // its dead address does no harm.
  assert.deepEqual(await runningSessions(config), new Set(["ses_1", "ses_3"]));
  quiet.stop();
  // Undefined differs from an empty set, which would claim that no chat is busy.
  assert.equal(await runningSessions(config), undefined);
});

test("The chats that were busy when the stop was asked for are stopped, also beside a project that hangs", async (t) => {
  const statuses: Record<string, object> = { ses_1: { type: "busy" }, ses_2: { type: "idle" } };
  const engine = await startRecordingEngine(t, { "GET /session/status": statuses });
  const hanging = await startRecordingEngine(t, { "GET /session/status": () => {} });
  const before = Promise.withResolvers<void>();
  const config = configOf(project(hanging.baseUrl), project(engine.baseUrl));
  const stopped = stopRunningSessions(config, before.promise);
  await until(() => engine.asked.length > 0);
  // This chat becomes busy only after the engine was asked for its statuses, so it must not be
  // stopped.
  statuses["ses_2"] = { type: "busy" };
  before.resolve();
  // The abort has to arrive while the other engine still hangs; that one is stopped only
  // afterwards.
  await until(() => engine.asked.length > 1);
  hanging.stop();
  await stopped;
  // The exact list shows that ses_2 got no abort and that the statuses were asked for once.
  assert.deepEqual(
    engine.asked.map(({ request }) => request.split("?")[0]),
    ["GET /session/status", "POST /session/ses_1/abort"],
  );
});
