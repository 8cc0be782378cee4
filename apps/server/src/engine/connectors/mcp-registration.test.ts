/*
 * Checks how MCP servers are registered with an engine that accepts, refuses, is busy or stays
 * silent. Each test gets a temporary server from `serverWith`, whose stored record names the MCP
 * servers, and points it with `useEngine` at an engine before the first sync. It then looks at
 * what the engine was asked, what the sync returned or what was recorded as evidence. The evidence
 * belongs to one state per server, so a later sync in the same test builds on what an earlier one
 * left. Tests about long waits replace timers or limits, and so have to move the time themselves.
 */
import assert from "node:assert/strict";
import type { ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { type TestContext, test } from "node:test";
import { setImmediate as settled } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { createWorkspaceOpencodeClient } from "../../core/engine-client/client.ts";
import { startRecordingEngine } from "../../core/engine-client/testing/recording-engine.ts";
import { writeStoredOrgControls } from "../../core/state/app-rows.ts";
import { writeRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { until } from "../../testing/until.ts";
import { createEnginePlace } from "../hosting/testing/stand-in-engine.ts";
import { engineMcpSyncStateInState, inspectEngineMcpRegistrationInState } from "./mcp-evidence.ts";
import {
  connectMcpServers,
  disconnectMcpFromOpencodeEngine,
  syncRuntimeMcpToEngineAtStartup,
  syncRuntimeMcpToOpencodeEngine,
} from "./mcp-registration.ts";
import {
  beginEngineMcpServerState,
  invalidateEngineMcpServerState,
  registerTrustedOpencodeProcess,
} from "./mcp-server-state.ts";

// The variable is read at each retry and not at import, so setting it after the imports still
// takes effect.
process.env.OMBRELAY_MCP_SYNC_RETRY_DELAY_MS = "";

const project = {
  id: "ws_1",
  name: "Site",
  path: tmpdir(),
  preset: "starter",
  workspaceType: "local",
};
/**
 * By default the address is a loopback port on which no server is expected, so an engine that
 * really tries to connect reports a failure. The first test relies on this for `gone`.
 */
const remote = (url = "http://127.0.0.1:1/mcp") => ({ type: "remote", url });

/** A server with these MCP servers and, at `baseUrl`, an engine of its own. */
async function serverWith(
  t: TestContext,
  mcp: Record<string, unknown>,
  settings: Partial<ServerConfig> = {},
) {
  const { config } = await temporaryServer(t, { workspaces: [project], ...settings });
  await writeRuntimeOpencodeConfig(config, (record) => ({ ...record, mcp }));
  // The syncs below are passed no state and look up the active one, while `inspect` and `lastSync`
  // read this one. It therefore has to begin before the first sync.
  const state = beginEngineMcpServerState(config);
  t.after(() => invalidateEngineMcpServerState(config, state));
  // Setting the address isn't enough: `connectMcpServers` returns at once unless the engine's
  // process is registered as trusted. The identity contains the address, so engines at different
  // addresses count as different processes.
  const useEngine = (baseUrl: string, isAlive = () => true) => {
    config.opencodeBaseUrl = baseUrl;
    registerTrustedOpencodeProcess(config, { baseUrl, identity: `engine at ${baseUrl}`, isAlive });
  };
  return {
    config,
    useEngine,
    // Compares against the entry as it is stored, because a sync records the stored entries and
    // not the altered ones that it posts. Without evidence the source is null, which reads as
    // "not-recorded by null".
    inspect(name: string) {
      const found = inspectEngineMcpRegistrationInState(config, state, project, name, mcp[name]);
      return `${found.status} by ${found.source}`;
    },
    lastSync: () => engineMcpSyncStateInState(config, state, project),
  };
}

test("an engine is given the servers, and what it said of them goes with its process", async (t) => {
  const program = fileURLToPath(
    new URL("../../../../../stand-ins/engine/src/mcp/fixture-program.ts", import.meta.url),
  );
  const own = { type: "local", command: [process.execPath, program] };
  const { config, useEngine, inspect, lastSync } = await serverWith(t, { own, gone: remote() });
  const place = await createEnginePlace(t);
  const start = async () => {
    const engine = await place.start();
    config.opencodeUsername = engine.username;
    config.opencodePassword = engine.password;
    useEngine(engine.url, engine.isAlive);
    return engine;
  };

  const first = await start();
  await syncRuntimeMcpToEngineAtStartup(config, project);
  await until(() => inspect("own") === "connected by engine_status");
  await until(() => inspect("gone") === "failed by engine_status");
  // The promise is awaited only after the two checks, so they run while the engine is still
  // closing. What it said must be gone by then, not just once it has closed.
  const closed = first.close();
  assert.equal(inspect("own"), "not-recorded by null");
  assert.equal(lastSync(), null);
  await closed;

  await start();
  await syncRuntimeMcpToEngineAtStartup(config, project);
  await until(() => inspect("own") === "connected by engine_status");
  await disconnectMcpFromOpencodeEngine(config, project, "own");
  // Asks the engine itself instead of the recorded evidence, since only its own list proves that
  // the tools were stopped.
  const { data } = await createWorkspaceOpencodeClient(config, project).mcp.status();
  assert.deepEqual((data as Record<string, unknown>).own, { status: "disabled" });
});

test("a message waits while the window renews the rail's expired token", async (t) => {
  const url = "https://console.example/api/vantor/mcp/agent";
  // The origin of the rail's address has to be vouched for, or the entry would be left out before
  // anything is posted.
  const settings = { tesselApiOrigins: () => ["https://console.example"] };
  const { config, useEngine } = await serverWith(t, { "brivane-cloud": remote(url) }, settings);
  // Each GET takes the next status. "failed" and "connecting" make `readStates` look again after
  // 100 ms, and "connected" ends the loop, well within the 3000 ms for a renewal. Three looks
  // leave just the last text, so a fourth would show.
  const told = ["failed", "connecting", "connected", "asked too often"];
  const answer = (status?: string) => (response: ServerResponse) =>
    void response
      .writeHead(200, { "content-type": "application/json" })
      .end(JSON.stringify({ "brivane-cloud": { status: status ?? told.shift() } }));
  const engine = await startRecordingEngine(t, {
    "POST /mcp": answer("failed"),
    "GET /mcp": answer(),
  });
  useEngine(engine.baseUrl);
  await connectMcpServers(config, project);
  assert.deepEqual(told, ["asked too often"]);
});

test("the engine is told of the servers as its configuration file has them", async (t) => {
  const rail = "https://console.example";
  let vouched = [rail];
  const mcp = {
    "computer-use": remote(),
    local: { type: "local", command: ["mine"], environment: { OMBRELAY_TOKEN: "my own" } },
    "brivane-cloud": remote(`${rail}/mcp`),
  };
  const { config, useEngine } = await serverWith(t, mcp, { tesselApiOrigins: () => vouched });
  await writeStoredOrgControls(config, { allowComputerUse: false });
  const engine = await startRecordingEngine(t, { "POST /mcp": {} });
  useEngine(engine.baseUrl);
  // `tesselApiOrigins` reads the variable at each call, so emptying it now withdraws the rail's
  // origin after the record was written. The sync must then leave out "brivane-cloud".
  vouched = [];

  const { syncedNames } = await syncRuntimeMcpToOpencodeEngine(config, project);
  // A server that is switched off still counts as synced: it is posted with `enabled: false`, so
  // that a running engine turns it off too.
  assert.deepEqual(syncedNames, ["computer-use", "local"]);
  const [computerUse, local] = engine.asked.map(({ body }) => JSON.parse(body));
  assert.deepEqual(computerUse.config, { ...remote(), enabled: false });
  const { OMBRELAY_TOKEN, OMBRELAY_SERVER_TOKEN } = local.config.environment;
  // A variable that the entry sets keeps its own value, and one that it lacks is added.
  assert.deepEqual([OMBRELAY_TOKEN, OMBRELAY_SERVER_TOKEN], ["my own", ""]);
});

type Answer = object | ((response: ServerResponse) => unknown);

/** An engine that responds to each registration with the next of these. */
function engineAnswering(t: TestContext, answers: Answer[]) {
  // A copy, because `shift` empties the list and the callers still compare the number of requests
  // with `answers.length`.
  const waiting = [...answers];
  return startRecordingEngine(t, {
    "POST /mcp"(response: ServerResponse) {
      // Once the list is used up, an empty object is sent: the registration is accepted, but no
      // status is reported. A function has to end or destroy the response itself.
      const answer = waiting.shift() ?? {};
      if (typeof answer === "function") answer(response);
      else response.end(JSON.stringify(answer));
    },
  });
}

const answersWith = (status: number) => (response: ServerResponse) =>
  response.writeHead(status).end();
const cutsOff = (response: ServerResponse) => response.destroy();
const connected = { one: { status: "connected" } };
const rejected = "OpenCode rejected the MCP registration request";
const unanswered = "OpenCode MCP registration request failed";

// A success whose status can't be read is still a success, only with nothing recorded. In "too
// much" the filler alone has 65,536 characters, which is the whole limit of 64 * 1024 bytes, so
// the "connected" beside it isn't used. A 400 is final, while a 503 or a broken connection gets a
// second attempt.
for (const { title, answers, failure, recorded = "not-recorded by null" } of [
  {
    title: "what the server needs",
    answers: [{ one: { status: "needs_auth" } }],
    recorded: "needs-auth by engine_status",
  },
  { title: "an empty success", answers: [answersWith(200)] },
  { title: "another server's status", answers: [{ two: { status: "connected" } }] },
  { title: "too much", answers: [{ ...connected, more: "x".repeat(65_536) }] },
  {
    title: "success at the second try",
    answers: [answersWith(503), connected],
    recorded: "connected by engine_status",
  },
  {
    title: "a refusal, and isn't asked again",
    answers: [answersWith(400)],
    failure: { status: 400, message: rejected },
    recorded: "failed by transport_failure",
  },
  {
    title: "that it is busy, twice",
    answers: [answersWith(503), answersWith(503)],
    failure: { status: 503, message: rejected },
    recorded: "failed by transport_failure",
  },
  {
    title: "nothing, twice",
    answers: [cutsOff, cutsOff],
    failure: { message: unanswered },
    recorded: "failed by transport_failure",
  },
] as { title: string; answers: Answer[]; failure?: object; recorded?: string }[]) {
  test(`an engine may answer a registration with ${title}`, async (t) => {
    const { config, useEngine, inspect } = await serverWith(t, { one: remote() });
    const engine = await engineAnswering(t, answers);
    useEngine(engine.baseUrl);
    const result = await syncRuntimeMcpToOpencodeEngine(config, project, { throwOnFailure: false });
    // A request without a response has no `status` key at all, and the strict comparison would
    // notice one that is undefined.
    const failures = failure ? [{ name: "one", registrationStatus: "failed", ...failure }] : [];
    const status = failure ? "failed" : "ok";
    assert.deepEqual(result, { status, syncedNames: ["one"], failures });
    assert.equal(engine.asked.length, answers.length);
    assert.equal(inspect("one"), recorded);
  });
}

test("a refused server keeps no other back, and is shown as failed until it is taken", async (t) => {
  const mcp = { one: remote(), two: remote(), three: remote() };
  const { config, useEngine, lastSync } = await serverWith(t, mcp);
  const engine = await engineAnswering(t, [answersWith(400)]);
  useEngine(engine.baseUrl);
  await assert.rejects(syncRuntimeMcpToOpencodeEngine(config, project), {
    status: 502,
    code: "opencode_mcp_sync_failed",
    message: "Failed to register MCPs with the engine: one",
  });
  // One request for each server: the 400 isn't repeated, and the error is thrown only after the
  // other two were posted.
  assert.equal(engine.asked.length, 3);
  // A sync with `onlyNames` adds to the last result instead of replacing it, so the failure of
  // "one" outlasts the success of "two" and goes only when "one" itself is accepted.
  await syncRuntimeMcpToOpencodeEngine(config, project, { onlyNames: ["two"] });
  assert.deepEqual(
    lastSync()?.failures.map(({ name }) => name),
    ["one"],
  );
  await syncRuntimeMcpToOpencodeEngine(config, project, { onlyNames: ["one"] });
  assert.equal(lastSync()?.status, "ok");
});

test("a server that keeps the engine waiting holds up no other", async (t) => {
  const { config, useEngine } = await serverWith(t, { one: remote(), two: remote() });
  const waiting: ServerResponse[] = [];
  const engine = await startRecordingEngine(t, {
    "POST /mcp"(response: ServerResponse) {
      // `push` returns the new length, so neither request is answered until both have arrived.
      // Posts made side by side release each other without using up their patience.
      if (waiting.push(response) === 2) for (const held of waiting) held.end("{}");
    },
  });
  useEngine(engine.baseUrl);
  const { syncedNames } = await syncRuntimeMcpToOpencodeEngine(config, project);
  assert.deepEqual(syncedNames, ["one", "two"]);
});

test("a silent server is waited for once, until it has connected, and its late answer counts", async (t) => {
  const { config, useEngine, inspect } = await serverWith(t, { one: remote() });
  let now = 0;
  t.mock.method(performance, "now", () => now);
  t.mock.timers.enable({ apis: ["setTimeout"] });
  // The engine's answer is to resolve a promise with the open response, so the test decides when,
  // or whether, it is ended.
  const held = [Promise.withResolvers<ServerResponse>(), Promise.withResolvers<ServerResponse>()];
  const answers = held.map(({ resolve }) => resolve);
  const engine = await engineAnswering(t, [{}, ...answers]);
  useEngine(engine.baseUrl);
  const sync = () => syncRuntimeMcpToOpencodeEngine(config, project);
  await sync();
  now += 60_000;

  let hasWaited = false;
  const first = sync().finally(() => (hasWaited = true));
  // The timer for the patience is set right after the post is sent, so the arrival of the request
  // shows that there is a timer to move.
  await held[0]?.promise;
  t.mock.timers.tick(4999);
  await settled();
  assert.equal(hasWaited, false);
  now += 5000;
  // The patience is 5000 ms here: at 4999 the sync still waits, and this last millisecond ends it.
  // The silent server counts as taken, hence "ok".
  t.mock.timers.tick(1);
  assert.equal((await first).status, "ok");

  const second = sync();
  const late = await held[1]!.promise;
  // No time passes, yet the second sync ends: the patience was used up by the first.
  t.mock.timers.tick(0);
  assert.equal((await second).status, "ok");
  assert.equal(inspect("one"), "not-recorded by null");
  late.end(JSON.stringify(connected));
  // `setImmediate` isn't mocked, so the late answer can come in while the mocked time stands
  // still.
  while (inspect("one") !== "connected by engine_status") await settled();
});

test("a program that takes a while to start isn't started anew, while a remote server is asked again", async (t) => {
  const engine = await startRecordingEngine(t, { "POST /mcp": {} });
  const program = { type: "local", command: ["npx", "notes"] };
  const { config, useEngine } = await serverWith(t, { program, service: remote() });
  useEngine(engine.baseUrl);
  // As if each answer came after twenty seconds.
  t.mock.method(AbortSignal, "timeout", (ms: number) =>
    ms > 20_000 ? new AbortController().signal : AbortSignal.abort(),
  );
  // The local program may take 15,000 + 60,000 = 75,000 ms, which is above the 20,000, so its
  // request goes on. The remote server has only 15,000 ms, so both of its attempts are aborted and
  // it alone fails.
  const { failures } = await syncRuntimeMcpToOpencodeEngine(config, project, {
    throwOnFailure: false,
  });
  assert.deepEqual(
    failures.map(({ name }) => name),
    ["service"],
  );
});

test("a busy engine is asked once more after a while, unless another sync came first", async (t) => {
  const { config, useEngine, lastSync } = await serverWith(t, { one: remote() });
  const busy = answersWith(503);
  const { promise: askedAgain, resolve } = Promise.withResolvers<void>();
  const last = (response: ServerResponse) => response.end("{}", resolve);
  // The first sync uses two answers, the second one, the third two, and the deferred retry gets
  // the last.
  const engine = await engineAnswering(t, [busy, busy, connected, busy, busy, last]);
  useEngine(engine.baseUrl);
  const sync = () => syncRuntimeMcpToOpencodeEngine(config, project, { throwOnFailure: false });
  t.mock.timers.enable({ apis: ["setTimeout"] });

  await sync();
  await sync();
  // The first sync had planned a retry for this moment, but the second cancelled it. Had it run,
  // it would have taken answers meant for the third sync, and the count of 2 + 1 + 2 = 5 below
  // would be off.
  t.mock.timers.tick(12_000);
  assert.equal(lastSync()?.status, "ok");
  await sync();
  assert.equal(engine.asked.length, 5);
  t.mock.timers.tick(12_000);
  // The tick only starts the retry, whose request arrives later, so the test waits until that has
  // been answered.
  await askedAgain;
});
