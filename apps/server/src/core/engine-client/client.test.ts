/*
 * Runs the engine client against a local HTTP server that records each request and plays prepared
 * answers. The tests follow a call both ways: the address, headers and body that go out, then the
 * result that `unwrapOpencodeResult` turns into data or an error. Others cover the event stream,
 * which has to be left by its abort signal, and the choice of folder when a chat is read.
 * `configOf` also supplies the instance record that this choice depends on.
 */
import assert from "node:assert/strict";
import type { ServerResponse } from "node:http";
import { test } from "node:test";
import type { WorkspaceInfo } from "../config/workspace-info.ts";
import { ABOUT_GARBAGE, aboutSilence } from "./advice.ts";
import { createChatReader, createWorkspaceOpencodeClient, unwrapOpencodeResult } from "./client.ts";
import { configOf, project } from "./testing/projects.ts";
import { startRecordingEngine } from "./testing/recording-engine.ts";

const clientOf = (workspace: WorkspaceInfo) =>
  createWorkspaceOpencodeClient(configOf(workspace), workspace);

test("A call carries the engine's credentials and the workspace's folder, encoded once", async (t) => {
  const engine = await startRecordingEngine(t, { "GET /session": [] });
  await clientOf(project(`${engine.baseUrl}/old/path/`)).session.list({ limit: 5 });
  const remote = project(engine.baseUrl, { workspaceType: "remote" });
  await clientOf(remote).session.create({ title: "Hi" });

  // The path in the first client's base address is gone from the request, which starts at the
  // root.
  const [list, create] = engine.asked;
  assert.equal(list?.request, "GET /session?limit=5");
  assert.equal(list?.headers.authorization, `Basic ${btoa("me:secret")}`);
  // Decoding once must give back the folder's text, `%25` included. Had the client encoded it
  // twice, `%2525` would be left here.
  assert.equal(
    decodeURIComponent(String(list?.headers["x-opencode-directory"])),
    "/projects/50%25 off",
  );
  assert.equal(create?.body, '{"title":"Hi"}');
  // A remote workspace that names no folder sends no header, so its engine isn't pointed at a path
  // of this computer.
  assert.equal(create?.headers["x-opencode-directory"], undefined);
});

test("An engine's answer is its data, or one of three refusals", async (t) => {
  // No route is given for `ses_2`, so asking for it yields the 404 below.
  const engine = await startRecordingEngine(t, {
    "POST /session/ses_1/abort": false,
    "GET /config": (response: ServerResponse) => response.end(),
    "GET /agent": (response: ServerResponse) => response.writeHead(500).end(),
  });
  const client = clientOf(project(engine.baseUrl));
  // Gives either the data or the error's fields, so that both outcomes can be compared as plain
  // values.
  const refusal = async (result: Promise<Awaited<ReturnType<typeof client.call>>>) => {
    try {
      return unwrapOpencodeResult(await result, "/route");
    } catch (error) {
      const { status, code, details } = error as Record<string, unknown>;
      return { status, code, details };
    }
  };

  // False is data: only undefined and null count as an empty response.
  assert.equal(await refusal(client.session.abort({ sessionID: "ses_1" })), false);
  assert.deepEqual(await refusal(client.config.get()), {
    status: 502,
    code: "opencode_empty_response",
    details: { path: "/route", ...ABOUT_GARBAGE },
  });
  // The engine's own error body is passed on, and a status below 500 adds no advice.
  assert.deepEqual(await refusal(client.session.get({ sessionID: "ses_2" })), {
    status: 502,
    code: "opencode_request_failed",
    details: { status: 404, body: { name: "NotFoundError", data: {} }, path: "/route" },
  });
  // The blank error body becomes `{}`. Left undefined, it would be reported as an empty response
  // instead of a failed request.
  assert.deepEqual(await refusal(client.app.agents()), {
    status: 502,
    code: "opencode_request_failed",
    details: { status: 500, body: {}, path: "/route", ...ABOUT_GARBAGE },
  });
  // From here on there is no response at all, which is what tells an unreachable engine from a
  // failed request.
  engine.stop();
  assert.deepEqual(await refusal(client.config.get()), {
    status: 502,
    code: "opencode_unreachable",
    details: { body: "fetch failed", path: "/route", ...aboutSilence() },
  });
});

test("An engine that fails on a full disk comes with the advice to free space", () => {
  const error = { name: "UnknownError", data: { message: "database or disk is full" } };
  // Unwrapping reads just the status from the response; the error body is handed over already
  // parsed.
  const response = new Response(null, { status: 500 });
  const advice = "The disk is full. Free some space, then try again.";
  assert.throws(() => unwrapOpencodeResult({ error, response }, "/session"), {
    details: { status: 500, body: error, path: "/session", advice },
  });
});

test("A refusal tells what the app's own engine does, and nothing of it for another one", async () => {
  const workspace = project("http://127.0.0.1:1");
  // In the last row the app's engine has another address than the workspace's, so the managed
  // state isn't passed on, although the config could give one.
  for (const [state, opencodeBaseUrl, told] of [
    ["restarting", workspace.baseUrl, "restarting"],
    ["gave-up", workspace.baseUrl, "gave-up"],
    ["restarting", "http://127.0.0.1:2", undefined],
  ] as const) {
    const managed = { opencodeBaseUrl, managedEngineState: () => state };
    const config = Object.assign(configOf(workspace), managed);
    // The failed connection doesn't reject here: `call` returns it as a result, and unwrapping it
    // throws.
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
      // The response is left open, so that the test can write to it later and notice when the
      // client hangs up.
      stream = response.on("close", close);
      response.write('data: {"type":"first"}\n\n');
    },
  });
  const leaving = new AbortController();
  const events = clientOf(project(engine.baseUrl)).event.subscribe(leaving.signal);
  assert.deepEqual((await events.next()).value, { type: "first" });
  // Written once the first event has been read, so a client that waited for the stream's end would
  // never get this far.
  stream?.write('data: {"type":"second"}\n\n');
  assert.deepEqual((await events.next()).value, { type: "second" });
  leaving.abort();
  await assert.rejects(events.next(), { name: "AbortError" });
  // Settles when the server sees the connection close; if the abort left it open, the test
  // couldn't finish.
  await closed;
});

test("A chat is read without a new instance for its folder", async (t) => {
  const { baseUrl, asked } = await startRecordingEngine(t);
  const [used, idle] = ["/used", "/idle"].map((path) => project(baseUrl, { path }));
  // The idle project comes first, so the reader has to pass over it to find the one with an
  // instance.
  const config = Object.assign(configOf(idle!, used!), { opencodeBaseUrl: baseUrl });
  config.engineInstances.begin(baseUrl, "/used");
  await createChatReader(config, idle!).session.messages({ sessionID: "ses_1" });
  assert.equal(asked[0]?.headers["x-opencode-directory"], "%2Fused");
  // The client notes the folder it asks about, so reading through `/used` leaves the idle project
  // without an instance.
  assert.equal(config.engineInstances.has(idle!), false);
});
