import assert from "node:assert/strict";
import { test } from "node:test";
import { holdSteadyClock } from "@ombrelay/foundation/testing/steady-clock";
import type { ServerConfig } from "../../core/config/server-config.ts";
import {
  engineMcpSyncStateInState,
  inspectEngineMcpRegistrationInState,
  recordEngineMcpSyncResult,
  refreshEngineMcpRegistrationFromLiveStatus,
} from "./mcp-evidence.ts";
import {
  beginEngineMcpServerState,
  clearTrustedOpencodeProcess,
  engineMcpConnection,
  invalidateEngineMcpServerState,
  registerTrustedOpencodeProcess,
  trustedOpencodeProcessIdentity,
} from "./mcp-server-state.ts";

const baseUrl = "http://127.0.0.1:4096";
const project = { id: "ws_1", name: "Site", path: "/site", preset: "", workspaceType: "local" };
const entry = { type: "remote", url: "https://tools.example/mcp", headers: { a: "1", b: "2" } };
const NOT_RECORDED = { status: "not-recorded", source: null, recordAgeMs: null };

/** A server whose engine listed "tools" as connected. */
function serverWithEvidence() {
  const config = { opencodeBaseUrl: baseUrl } as ServerConfig;
  const state = beginEngineMcpServerState(config);
  const trust = (identity: string, isAlive = () => true) =>
    registerTrustedOpencodeProcess(config, { baseUrl, identity, isAlive });
  trust("first");
  const list = (settings: unknown = entry, workspace = project) => {
    const said = [workspace, "tools", settings, "connected"] as const;
    return refreshEngineMcpRegistrationFromLiveStatus(config, ...said);
  };
  assert.equal(list(), true);
  const inspect = (settings: unknown = entry) =>
    inspectEngineMcpRegistrationInState(config, state, project, "tools", settings);
  return { config, state, trust, list, inspect, status: () => inspect().status };
}

test("a status counts for the settings it was given with, in whatever order", () => {
  const { inspect, status } = serverWithEvidence();
  const { headers, ...rest } = entry;
  assert.equal(inspect({ headers: { b: "2", a: "1" }, ...rest }).status, "connected");
  assert.deepEqual(inspect({ ...rest, headers: { ...headers, a: "3" } }), NOT_RECORDED);
  assert.equal(status(), "not-recorded");
});

const MINUTE = 60_000;
for (const { setting, longestMs } of [
  { setting: "60000", longestMs: MINUTE },
  { setting: "3600000", longestMs: 15 * MINUTE },
  { setting: "0", longestMs: 15 * MINUTE },
  { setting: "soon", longestMs: 15 * MINUTE },
]) {
  test(`with "${setting}" as its longest age, a status counts for ${longestMs} ms`, (t) => {
    process.env.OMBRELAY_MCP_REGISTRATION_MAX_AGE_MS = setting;
    const moveClock = holdSteadyClock(t);
    const { inspect } = serverWithEvidence();
    moveClock(longestMs);
    const held = { status: "connected", source: "engine_status", recordAgeMs: longestMs };
    assert.deepEqual(inspect(), held);
    moveClock(1);
    assert.deepEqual(inspect(), NOT_RECORDED);
  });
}

test("a status goes with the engine process, its connection and the server's run", () => {
  for (const end of [
    ({ trust }) => trust("second"),
    ({ trust }) => trust("first", () => false),
    ({ config }) => clearTrustedOpencodeProcess(config, "first"),
    ({ config }) => Object.assign(config, { opencodePassword: "new" }),
    ({ config, state }) => invalidateEngineMcpServerState(config, state),
    ({ config }) => beginEngineMcpServerState(config),
  ] satisfies ((server: ReturnType<typeof serverWithEvidence>) => unknown)[]) {
    const server = serverWithEvidence();
    end(server);
    assert.equal(server.status(), "not-recorded", String(end));
  }
  const { config, trust, status } = serverWithEvidence();
  trust("first");
  clearTrustedOpencodeProcess(config, "an older one");
  assert.equal(status(), "connected");
});

test("of an engine that the server didn't start, or that was replaced, only the sync is known", () => {
  const { config, state, trust, inspect, list } = serverWithEvidence();
  const own = { ...project, id: "ws_2", baseUrl: "http://127.0.0.1:5000" };
  assert.equal(list(entry, own), false);

  const processIdentity = trustedOpencodeProcessIdentity(config, project);
  trust("second");
  recordEngineMcpSyncResult(config, state, project, {
    connectionIdentity: engineMcpConnection(config, project)?.identity ?? "",
    processIdentity,
    entries: { tools: entry },
    registrations: [{ name: "tools", status: "connected", source: "engine_status" }],
    replace: true,
  });
  assert.equal(engineMcpSyncStateInState(config, state, project)?.status, "ok");
  assert.deepEqual(inspect(), NOT_RECORDED);
});

test("settings too large to be compared have no status", () => {
  const { list } = serverWithEvidence();
  const nested = (levels: number): object => (levels === 0 ? {} : { in: nested(levels - 1) });
  const shared = {};
  assert.equal(list(nested(32)), true);
  assert.equal(list(nested(33)), false);
  assert.equal(list(Array(9_999).fill(0)), true);
  assert.equal(list(Array(10_000).fill(0)), false);
  assert.equal(list([shared, shared]), false);
});
