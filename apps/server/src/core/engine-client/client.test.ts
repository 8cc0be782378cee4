import assert from "node:assert/strict";
import type { ServerResponse } from "node:http";
import { test } from "node:test";
import { until } from "../../testing/until.ts";
import type { ServerConfig } from "../config/server-config.ts";
import type { WorkspaceInfo } from "../config/workspace-info.ts";
import { ABOUT_GARBAGE, aboutSilence } from "./advice.ts";
import {
  createChatReader,
  createWorkspaceOpencodeClient,
  engineChatOf,
  runningSessions,
  stopRunningSessions,
  unwrapOpencodeResult,
} from "./client.ts";
import { createEngineInstances } from "./instances.ts";
import { startRecordingEngine } from "./testing/recording-engine.ts";

const project = (baseUrl: string, more: Partial<WorkspaceInfo> = {}): WorkspaceInfo => ({
  id: "ws_1",
  name: "Site",
  path: "/projects/50%25 off",
  preset: "starter",
  workspaceType: "local",
  baseUrl,
  opencodeUsername: "me",
  opencodePassword: "secret",
  ...more,
});
const configOf = (...workspaces: WorkspaceInfo[]) =>
  ({ workspaces, engineInstances: createEngineInstances() }) as ServerConfig;
const clientOf = (workspace: WorkspaceInfo) =>
  createWorkspaceOpencodeClient(configOf(workspace), workspace);

test("A call carries the engine's credentials and the workspace's folder, encoded once", async (t) => {
  const engine = await startRecordingEngine(t, { "GET /session": [] });
  await clientOf(project(`${engine.baseUrl}/old/path/`)).session.list({ limit: 5 });
  const remote = project(engine.baseUrl, { workspaceType: "remote" });
  await clientOf(remote).session.create({ title: "Hi" });

  const [list, create] = engine.asked;
  assert.equal(list?.request, "GET /session?limit=5");
  assert.equal(list?.headers.authorization, `Basic ${btoa("me:secret")}`);
  assert.equal(
    decodeURIComponent(String(list?.headers["x-opencode-directory"])),
    "/projects/50%25 off",
  );
  assert.equal(create?.body, '{"title":"Hi"}');
  assert.equal(create?.headers["x-opencode-directory"], undefined);
});

test("An engine's answer is its data, or one of three refusals", async (t) => {
  const engine = await startRecordingEngine(t, {
    "POST /session/ses_1/abort": false,
    "GET /config": (response: ServerResponse) => response.end(),
    "GET /agent": (response: ServerResponse) => response.writeHead(500).end(),
  });
  const client = clientOf(project(engine.baseUrl));
  const refusal = async (result: Promise<Awaited<ReturnType<typeof client.call>>>) => {
    try {
      return unwrapOpencodeResult(await result, "/route");
    } catch (error) {
      const { status, code, details } = error as Record<string, unknown>;
      return { status, code, details };
    }
  };

  assert.equal(await refusal(client.session.abort({ sessionID: "ses_1" })), false);
  assert.deepEqual(await refusal(client.config.get()), {
    status: 502,
    code: "opencode_empty_response",
    details: { path: "/route", ...ABOUT_GARBAGE },
  });
  assert.deepEqual(await refusal(client.session.get({ sessionID: "ses_2" })), {
    status: 502,
    code: "opencode_request_failed",
    details: { status: 404, body: { name: "NotFoundError", data: {} }, path: "/route" },
  });
  assert.deepEqual(await refusal(client.app.agents()), {
    status: 502,
    code: "opencode_request_failed",
    details: { status: 500, body: {}, path: "/route", ...ABOUT_GARBAGE },
  });
  engine.stop();
  assert.deepEqual(await refusal(client.config.get()), {
    status: 502,
    code: "opencode_unreachable",
    details: { body: "fetch failed", path: "/route", ...aboutSilence() },
  });
});

test("An engine that fails on a full disk comes with the advice to free space", () => {
  const error = { name: "UnknownError", data: { message: "database or disk is full" } };
  const response = new Response(null, { status: 500 });
  const advice = "The disk is full. Free some space, then try again.";
  assert.throws(() => unwrapOpencodeResult({ error, response }, "/session"), {
    details: { status: 500, body: error, path: "/session", advice },
  });
});

test("A refusal tells what the app's own engine does, and nothing of it for another one", async () => {
  const workspace = project("http://127.0.0.1:1");
  for (const [state, opencodeBaseUrl, told] of [
    ["restarting", workspace.baseUrl, "restarting"],
    ["gave-up", workspace.baseUrl, "gave-up"],
    ["restarting", "http://127.0.0.1:2", undefined],
  ] as const) {
    const managed = { opencodeBaseUrl, managedEngineState: () => state };
    const config = Object.assign(configOf(workspace), managed);
    const silence = await createWorkspaceOpencodeClient(config, workspace).config.get();
    const details = { body: "fetch failed", path: "/config", ...aboutSilence(told) };
    assert.throws(() => unwrapOpencodeResult(silence, "/config"), { details });
  }
});

test("Events arrive one by one, and leaving them closes the connection", async (t) => {
  let stream: ServerResponse | undefined;
  const { promise: closed, resolve: close } = Promise.withResolvers<void>();
  const engine = await startRecordingEngine(t, {
    "GET /event": (response: ServerResponse) => {
      stream = response.on("close", close);
      response.write('data: {"type":"first"}\n\n');
    },
  });
  const leaving = new AbortController();
  const events = clientOf(project(engine.baseUrl)).event.subscribe(leaving.signal);
  assert.deepEqual((await events.next()).value, { type: "first" });
  stream?.write('data: {"type":"second"}\n\n');
  assert.deepEqual((await events.next()).value, { type: "second" });
  leaving.abort();
  await assert.rejects(events.next(), { name: "AbortError" });
  await closed;
});

test("A chat is found at the engine that has it, with its author's rules", async (t) => {
  const rules = [{ permission: "bash", pattern: "*", action: "ask" }];
  const first = await startRecordingEngine(t);
  const second = await startRecordingEngine(t, {
    "GET /session/ses_1": { id: "ses_1", directory: "/projects/site" },
    "GET /session/ses_1/message/msg_1": { info: { role: "assistant", agent: "ombrelay" } },
    "GET /session/ses_1/message/msg_2": { info: { role: "user", agent: "ombrelay" } },
    "GET /agent": [{ name: "other" }, { name: "ombrelay", permission: rules }],
  });
  const config = configOf(project(first.baseUrl), project(second.baseUrl));
  const place = { directory: "/projects/site", topChat: "ses_1" };
  assert.deepEqual(await engineChatOf(config, "ses_1", "msg_1"), { ...place, rules });
  const { request, headers } = second.asked[1]!;
  assert.equal(request, "GET /session/ses_1/message/msg_1");
  assert.equal(headers["x-opencode-directory"], "%2Fprojects%2Fsite", "the chat's own folder");
  assert.deepEqual(await engineChatOf(config, "ses_1", "msg_2"), { ...place, rules: undefined });
  assert.equal(await engineChatOf(config, "ses_2"), undefined);
});

test("A chat is read without a new instance for its folder", async (t) => {
  const { baseUrl, asked } = await startRecordingEngine(t);
  const [used, idle] = ["/used", "/idle"].map((path) => project(baseUrl, { path }));
  const config = Object.assign(configOf(idle!, used!), { opencodeBaseUrl: baseUrl });
  config.engineInstances.begin(baseUrl, "/used");
  await createChatReader(config, idle!).session.messages({ sessionID: "ses_1" });
  assert.equal(asked[0]?.headers["x-opencode-directory"], "%2Fused");
  assert.equal(config.engineInstances.has(idle!), false);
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
  assert.deepEqual(await runningSessions(config), new Set(["ses_1", "ses_3"]));
  quiet.stop();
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
  statuses["ses_2"] = { type: "busy" };
  before.resolve();
  await until(() => engine.asked.length > 1);
  hanging.stop();
  await stopped;
  assert.deepEqual(
    engine.asked.map(({ request }) => request.split("?")[0]),
    ["GET /session/status", "POST /session/ses_1/abort"],
  );
});
