/*
 * Puts requests through the pipeline without a listening server and checks the answer, the log
 * line and what is noted on the `call` object. The fixture joins real services to a few routes
 * that fail in chosen ways, and gathers log lines in an array. A table covers how paths, hosts and
 * tokens are sorted out; the tests after it cover failures, which must reach the client without
 * their cause unless the member can mend them. Each test makes a fixture of its own, so the log
 * lines it compares are its own.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createApprovalService } from "../core/changes/approvals.ts";
import { createReloadEventStore } from "../core/changes/reload-events.ts";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { ApiError, jsonResponse, type RequestCall } from "../core/http/errors.ts";
import { addRoute, type Route } from "../core/http/routing.ts";
import { createServerLogger } from "../core/http/server-log.ts";
import { createTokenService } from "../core/http/tokens.ts";
import { createWorkspaceResolver } from "../core/workspaces/resolve.ts";
import { createPermissionAnswers } from "../engine/proxy/permission-answers.ts";
import { createWaitingMessages } from "../engine/proxy/waiting-messages.ts";
import { resolveServerConfig } from "./configuration.ts";
import { createPipeline } from "./pipeline.ts";

/** A pipeline with routes of its own and a model API that nobody reaches, nor the engine by default. */
async function createFixture(opencodeBaseUrl = "http://127.0.0.1:1") {
  // The "*" among the CORS origins is what the table below expects back in the header of each
  // answer, refusals included.
  const config = await resolveServerConfig(
    { workspaces: ["/"], token: "T", opencodeBaseUrl, corsOrigins: ["*"] },
    { OMBRELAY_MACHINE_ROOT: "/nowhere" },
  );
  const routes: Route[] = [];
  addRoute(routes, "GET", "/workspace/:id/plugins", "client", ({ params }) => jsonResponse(params));
  addRoute(routes, "GET", "/broken", "none", () => {
    throw new Error("the cause");
  });
  // The third argument is the message and the second the code. A code with spaces in it stands for
  // the free text that another service may send.
  addRoute(routes, "GET", "/refused", "none", () => {
    throw new ApiError(502, "no model for Ada", "a service's own words");
  });
  addRoute(routes, "GET", "/damaged", "none", () => {
    throw Object.assign(new Error("database disk image is malformed"), { errcode: 267 });
  });
  // The path is in the error's text so that the last test can show that it doesn't reach the
  // client.
  addRoute(routes, "PUT", "/full", "none", () => {
    throw Object.assign(new Error("no space left on device, open '/private'"), { code: "ENOSPC" });
  });
  const lines: string[] = [];
  const answer = createPipeline({
    config,
    routes,
    tokens: createTokenService(config),
    approvals: createApprovalService(config.approval),
    reloadEvents: createReloadEventStore(),
    resolveWorkspace: createWorkspaceResolver(),
    waitingMessages: createWaitingMessages({
      config,
      async getReadyForMessage() {},
    }),
    messages: {
      // Throws before anything is sent to the engine, which gives the engine's mount an unexpected
      // failure of its own. The path comes without the mount's prefix: "/opencode/broken" arrives
      // as "/broken".
      async watch({ path }, proxy) {
        if (path === "/broken") throw new Error("the cause");
        return proxy();
      },
    },
    modelProxy: async () => jsonResponse({}),
    permissions: createPermissionAnswers(async () => false),
    logger: createServerLogger(config, (line) => lines.push(line.replace(/\d+ms/, "in time"))),
  });
  const ask = async (asked: string, headers: Record<string, string>, signal?: AbortSignal) => {
    const [method, path] = asked.split(" ");
    const request = new Request(`http://127.0.0.1${path}`, { method, headers, signal });
    // The pipeline writes the route and the error type into this object while it answers, so it is
    // handed back beside the answer.
    const call: RequestCall = {};
    return { call, answer: await answer(request, call) };
  };
  return { ask, lines };
}

const host = "127.0.0.1:8787";
const client = { host, authorization: "Bearer T" };

// A case without `headers` is sent with a valid token, one without `code` leaves the body
// unchecked, and `line` is what the log adds after the time. The two "/opencode/path" cases show
// the order of steps: without a token only the engine's address has been noted, which logs
// "(proxy)"; with one, the request gets as far as naming the service, which logs "(opencode)", and
// then fails because nobody listens.
for (const { asked, headers = client, status, code, line } of [
  { asked: "OPTIONS /any", headers: { host }, status: 204, line: "" },
  { asked: "OPTIONS /any", headers: { host: "evil.example" }, status: 400, code: "invalid_host" },
  { asked: "GET /w/a/workspace/a/plugins", status: 200 },
  // Refused before any token is looked at.
  { asked: "GET /w/a/workspace/b/plugins", headers: { host }, status: 404, code: "not_found" },
  { asked: "GET /w/%ff/opencode/session", status: 404, code: "not_found" },
  { asked: "POST /workspace/a/plugins", status: 404, code: "not_found" },
  { asked: "GET /workspace/unknown/opencode", status: 404, code: "workspace_not_found" },
  { asked: "GET /brivane/v1/models", status: 200, line: " (proxy)" },
  { asked: "GET /opencode/path", headers: { host }, status: 401, line: " (proxy)" },
  { asked: "GET /opencode/path", status: 500, code: "internal_error", line: " (opencode)" },
]) {
  test(`${asked} to ${headers.host} is answered ${status} ${code ?? ""}`, async () => {
    const { ask, lines } = await createFixture();
    const { answer } = await ask(asked, headers);
    assert.equal(answer.status, status);
    if (code) assert.partialDeepStrictEqual(await answer.json(), { code });
    assert.equal(answer.headers.get("access-control-allow-origin"), "*");
    assert.deepEqual(lines, [`${asked} ${status} in time${line ?? ""}`]);
  });
}

test("the cause of an unexpected failure stays on this computer", async (t) => {
  const { ask } = await createFixture();
  const errors = t.mock.method(console, "error", () => {});
  // One path fails in a route's handler and the other on the way to an engine. Both have to give
  // the same answer, though they are caught in different places.
  for (const [path, route] of [
    ["/broken", "/broken"],
    ["/opencode/broken", "/opencode/*"],
  ]) {
    const { answer, call } = await ask(`GET ${path}`, client);
    const message = "Unexpected server error";
    assert.deepEqual(await answer.json(), { code: "internal_error", message });
    assert.deepEqual(call, { route, errorType: "internal_error" });
    // The second argument of the log call is the error itself, so the cause that the client didn't
    // get can still be found here.
    assert.match(String(errors.mock.calls.at(-1)?.arguments[1]), /the cause/);
  }

  // An unreachable engine is an expected failure, and the span gets a more specific error type.
  assert.equal((await ask("GET /opencode/path", client)).call.errorType, "engine_unreachable");
  // The two calls are those of the loop. The unreachable engine added none, since its error type
  // was already set when the failure was caught.
  assert.equal(errors.mock.callCount(), 2);
  // A service's own code may be any text, and so isn't an error type.
  assert.equal((await ask("GET /refused", client)).call.errorType, undefined);
});

test("a client that leaves before its answer is no failure of the server", async (t) => {
  const leaving = new AbortController();
  // The engine itself makes the client leave once the request has arrived, so the abort falls
  // between sending and answering without any timing.
  const engine = await startRecordingEngine(t, { "GET /slow": () => leaving.abort() });
  const { ask, lines } = await createFixture(engine.baseUrl);
  await ask("GET /opencode/slow", client, leaving.signal);
  // Nobody receives the 499; it shows in the log that the client ended the request, where a 500
  // would blame the server.
  assert.deepEqual(lines, ["GET /opencode/slow 499 in time (opencode)"]);
});

test("a database that turns out to be damaged is named, with what to do", async (t) => {
  const { ask } = await createFixture();
  // The failure is still logged as unhandled, although its message reaches the client; this keeps
  // it out of the test's output.
  t.mock.method(console, "error", () => {});
  const { answer } = await ask("GET /damaged", client);
  const told = JSON.stringify(await answer.json());
  assert.match(told, /"database_unusable".*runtime\.sqlite\. The file is damaged: restore it/);
});

test("a full disk is reported as that, without the path that failed", async (t) => {
  const { ask } = await createFixture();
  t.mock.method(console, "error", () => {});
  const { answer } = await ask("PUT /full", client);
  const message = "The disk is full. Free some space, then try again.";
  // Compares the whole body, so that any further field or a trace of "/private" would fail the
  // test.
  assert.deepEqual([answer.status, await answer.json()], [500, { code: "disk_full", message }]);
});
