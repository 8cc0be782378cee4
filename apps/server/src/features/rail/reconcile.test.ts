/*
 * Drives the rail through a real server and engine, mostly over HTTP, while the cloud side is made
 * to fail in chosen ways. All tests share one server and its stored entry, so their order matters:
 * the first needs a server without an entry, and later ones build on the rail that earlier ones
 * connected. Faults are cleared after each test, but entries and the kept catalogue stay. Some
 * tests call the server's own functions directly, to hold a delivery or a stale read that no
 * request could hand them.
 */
import assert from "node:assert/strict";
import { after, afterEach, test } from "node:test";
import type { CloudMcpHealth } from "./health/report.ts";
import { startRailServer, until } from "./testing/rail-server.ts";

const { cloud, server, ask, mint, reconcile, health, stop } = await startRailServer();
after(stop);
// Runs after a failed test too, so a fault left on can't spread to the tests that follow.
afterEach(() => cloud.changeFaults(""));

/**
 * Loaded once the server has started. Static imports would be evaluated before it.
 */
const { readRailCandidates } = await import("../../agent/connectors/rail-address.ts");
const { failure } = await import("./health/failure.ts");
const { ENTRY_FAILURES } = await import("./health/failure-rows.ts");
const { readOmbrelayCloudMcpHealth } = await import("./health/report.ts");
const { createRail } = await import("./rail.ts");
const { reconcileOmbrelayCloudMcp } = await import("./reconcile.ts");

const REFRESH = "POST ~/mcp/brivane-cloud/engine-refresh";
const RECONCILE = "POST ~/mcp/brivane-cloud/reconcile";
type Skills = { skills: { name: string }[]; read: boolean; instruction: string };
const skills = (query = "") => ask<Skills>(`GET /experimental/connect/skills?${query}`);

/**
 * Flipped on each call, first to "sv" and then back to "de", so that every reload follows a real
 * change of a setting. Sending the same value twice would change nothing.
 */
let locale = "de";
async function reloadForChange() {
  locale = locale === "de" ? "sv" : "de";
  await ask("PUT /app/locale", { locale });
  await ask("POST ~/engine/reload");
}

// Has to come first, as the tests below leave an entry behind. The foreign address is refused
// before it is stored, which is why `desired.present` is false afterwards.
test("without an entry there is nothing to refresh or list, and a bad entry isn't stored", async () => {
  const body = await mint();
  const foreign = { ...body.config, url: "https://elsewhere.example/mcp/agent" };
  assert.partialDeepStrictEqual(await reconcile({ ...body, config: foreign }), {
    usable: false,
    firstFailure: { code: "cloud_endpoint_invalid" },
    desired: { present: false },
    delivery: { state: "not_desired" },
  });
  // A blank body is accepted here, whereas the reconcile route in the next test answers an empty
  // one with `invalid_json`.
  assert.partialDeepStrictEqual(await ask(REFRESH, "  "), {
    refresh: { performed: false, reason: "desired_missing" },
    health: { phase: "missing_desired", engine: { status: "not_checked" } },
  });
  assert.partialDeepStrictEqual(await skills(), { read: true, instruction: "" });
});

test("malformed requests are refused", async () => {
  for (const [route, body, code] of [
    [REFRESH, "[]", "invalid_payload"],
    [REFRESH, "{", "invalid_json"],
    [RECONCILE, "", "invalid_json"],
    [RECONCILE, { config: [] }, "invalid_payload"],
    [RECONCILE, { name: "other" }, "invalid_mcp_name"],
    [RECONCILE, { workspaceId: "ws_other" }, "workspace_id_mismatch"],
    [RECONCILE, { context: { provider: "brivane" } }, "invalid_payload"],
    ["GET ~/mcp/brivane-cloud/health?provider=brivane", undefined, "invalid_payload"],
  ] as const) {
    // The message names the route and body, as all cases share this one assertion.
    assert.equal((await ask(route, body)).code, code, `${route} ${JSON.stringify(body)}`);
  }
});

test("a minted token makes the rail ready, and the report doesn't show it", async () => {
  await reloadForChange();
  const body = await mint();
  const report = await reconcile(body);
  assert.partialDeepStrictEqual(report, {
    phase: "ready",
    usable: true,
    usableByCurrentModel: true,
    desired: { config: { url: cloud.rail.url }, org: { id: cloud.organizationId } },
    delivery: { state: "ready", appliedRevision: report.desired.revision },
    tools: { direct: { checked: true, trace: { serverInfo: { name: "stand-in-rail" } } } },
  });
  // Exactly one registration, and an accepted one: a second post for the same entry would make
  // this list longer.
  assert.deepEqual(
    report.delivery.registrations.recent.map(({ accepted }) => accepted),
    [true],
  );
  // Cuts off the seven characters of "Bearer ", so the search is for the bare token and also finds
  // it outside a header.
  assert.ok(!JSON.stringify(report).includes(body.config.headers.Authorization.slice(7)));
  // Without a probe the rail itself isn't asked, even right after a reconcile that did ask it.
  assert.equal((await health()).tools.direct.checked, false);
});

// The phase follows from the failure's stage or code: the token, membership and resource faults
// all count as a need to authenticate, while an answer that isn't JSON is a failed registration.
for (const [fault, code, phase] of [
  ["rail-expired", "invalid_mcp_token", "engine_needs_auth"],
  ["rail-token", "invalid_mcp_token", "engine_needs_auth"],
  ["rail-revoked", "mcp_session_revoked", "engine_needs_auth"],
  ["rail-membership", "mcp_membership_revoked", "engine_needs_auth"],
  ["rail-scope", "insufficient_mcp_scope", "engine_needs_auth"],
  ["rail-forbidden", "wrong_mcp_resource", "engine_needs_auth"],
  ["rail-missing", "wrong_mcp_resource", "engine_needs_auth"],
  ["not-json,only=/api/vantor/mcp", "opencode_mcp_sync_failed", "registration_failed"],
] as const) {
  test(`the fault ${fault} is reported as ${code}, and a refresh fixes it`, async () => {
    cloud.changeFaults(fault);
    assert.partialDeepStrictEqual(await reconcile(), {
      phase,
      firstFailure: { code },
      delivery: { state: "failed", failure: { code } },
    });
    // Cleared before the refresh, which has to connect anew. The steps are checked in order: the
    // engine lets go of the broken connection first, then gets the entry again.
    cloud.changeFaults("");
    assert.partialDeepStrictEqual(await ask(REFRESH), {
      refresh: {
        steps: [
          { step: "engine_disconnect", ok: true },
          { step: "reapply", ok: true },
        ],
      },
      health: { phase: "ready", delivery: { trigger: "engine-refresh" } },
    });
  });
}

// The engine connected before the fault began and goes on reporting that, so a plain report stays
// "ready". The probe makes a request of its own and meets the refusal. "TRUE" and "1" both switch
// it on.
test("only the probe finds a token refused after the engine connected", async () => {
  cloud.changeFaults("rail-expired");
  assert.equal((await health()).phase, "ready");
  assert.equal((await health("probe=TRUE")).firstFailure?.code, "invalid_mcp_token");
  // A rail that this server can't reach may still work for the engine.
  cloud.changeFaults("drop");
  assert.partialDeepStrictEqual(await health("probe=1"), {
    phase: "ready",
    tools: { direct: { checked: false, failure: { code: "probe_unreachable" } } },
  });
});

test("a report right after a reload tells of the rail as it is then", async () => {
  await reconcile();
  await reloadForChange();
  // The trigger shows that the report waited for the reload's own reconcile. An earlier report
  // would still name the one before it.
  assert.partialDeepStrictEqual(await health(), {
    phase: "ready",
    delivery: { state: "ready", trigger: "engine_reload" },
  });
});

test("a rail that works counts as delivered, also after an attempt that failed", async () => {
  const { config } = server;
  // One target serves both reads, because the delivery that is marked failed in between belongs to
  // it.
  const target = createRail(config).targetOf(config.workspaces[0]!);
  const { revision } = (await readOmbrelayCloudMcpHealth(target)).desired;
  // The next read finds the engine checked, no failure and a state other than "ready", so it marks
  // the same revision ready again.
  target.delivery.markFailed(revision!, failure(ENTRY_FAILURES.missing));
  assert.equal((await readOmbrelayCloudMcpHealth(target)).delivery.state, "ready");
});

test("a token of another organisation is still known as such after a reload", async () => {
  assert.equal(
    (await reconcile(await mint("org-other"))).firstFailure?.code,
    "cloud_token_org_mismatch",
  );
  await reloadForChange();
  // The engine connects happily with such a token, so only the comparison of organisations can
  // tell. It outranks what the engine reports.
  assert.partialDeepStrictEqual(await health(), {
    firstFailure: { code: "cloud_token_org_mismatch" },
    engine: { status: "connected" },
  });
});

test("after a reload the engine connects to the rail once, so that no call is cut off", async () => {
  // Counted after the reconcile and before the reload, so the difference is the reload's alone.
  const { posts } = (await reconcile()).delivery.registrations;
  await reloadForChange();
  assert.equal((await health()).delivery.registrations.posts, posts + 1);
});

test("a slow reconcile of the stored entry doesn't bring a replaced token back", async () => {
  const { config } = server;
  // Read before the token is renewed, as a slow reconcile would have done. Passing it in below
  // replays that race without any timing.
  const read = await readRailCandidates(config);
  const renewed = await mint();
  await reconcile(renewed);
  const target = createRail(config).targetOf(config.workspaces[0]!);
  assert.ok((await reconcileOmbrelayCloudMcp(target, { config: read.record }, { read })).usable);
  // The late reconcile succeeds, yet both stored places keep the renewed entry and not the one it
  // was called with.
  assert.deepEqual(await readRailCandidates(config), {
    copy: renewed.config,
    record: renewed.config,
  });
});

// The first fresh look fills the catalogue, and its three skills survive the fault until the next
// fresh one. That look fails, and the failure is kept in turn: clearing the fault isn't enough,
// and only `fresh=1` reads again. The fresh look in the middle goes through another route, which
// shows that both share one catalogue.
test("the catalogue is kept, failures too, until it is asked for afresh", async () => {
  assert.match((await skills("fresh=1")).instruction, /<capability>skill:weekly-report</);
  cloud.changeFaults("rail-missing");
  assert.equal((await skills()).skills.length, 3);
  await ask("GET ~/skills?fresh=1");
  assert.partialDeepStrictEqual(await skills(), { read: false, instruction: "" });
  cloud.changeFaults("");
  assert.equal((await skills()).read, false);
  assert.equal((await skills("fresh=1")).read, true);
});

test("while the rail is away, the agent is told of the same skills", async (t) => {
  const { instruction } = await skills("fresh=1");
  // Taken before the clock is mocked, so the mock doesn't end up calling itself. `bind` keeps the
  // receiver that `now` needs.
  const now = performance.now.bind(performance);
  for (const [fault, laterMs] of [
    ["status=503", 31_000],
    ["status=429", 62_000],
  ] as const) {
    // Each offset counts from the real clock and not from the last mock, so the second look comes
    // about 31 seconds after the first: 62,000 less 31,000.
    t.mock.method(performance, "now", () => now() + laterMs);
    cloud.changeFaults(`${fault},only=/api/vantor/mcp`);
    assert.equal((await skills()).instruction, instruction, fault);
  }
});

test("a working record replaces a Connect copy whose token is refused", async () => {
  const { writeConnectCloudMcp } = await import("../../agent/connectors/connect-state.ts");
  const { record } = await readRailCandidates(server.config);
  await writeConnectCloudMcp(server.config, {
    ...record,
    headers: { Authorization: "Bearer old" },
  });
  assert.equal((await skills()).read, true);
  // Reading the skills was enough to repair the copy. No reconcile was asked for.
  assert.deepEqual((await readRailCandidates(server.config)).copy, record);
});

test("a rail that the member switches off or removes is no longer called", async () => {
  // Asks for a fresh catalogue, as a kept one would answer without a call and prove nothing.
  const reached = async () => {
    const { read, instruction } = await skills("fresh=1");
    const { code } = await ask("POST /app/cloud-capability", { name: "tickets.list" });
    return { read, instruction, code };
  };
  const unreached = { instruction: "", code: "rail_unavailable" };
  await ask("POST ~/mcp/brivane-cloud/enabled", { enabled: false });
  // Switched off, the rail counts as unread. Once removed, there is nothing to read, so `read` is
  // true below with the same empty instruction.
  assert.deepEqual(await reached(), { read: false, ...unreached });
  for (const remove of [
    () => ask("DELETE ~/mcp/brivane-cloud"),
    () => ask("PATCH ~/config", { opencode: { mcp: {} } }),
  ]) {
    await remove();
    assert.deepEqual(await reached(), { read: true, ...unreached });
    // Puts the entry back, so that the second way of removing has something to remove and the last
    // test has a rail to wait for.
    assert.ok((await reconcile()).usable);
  }
});

test("the rail comes back by itself after the engine is killed", async () => {
  process.kill(server.managedOpencode!.pid!, "SIGKILL");
  // Being usable isn't enough, as a report from before the kill was noticed could say so too. The
  // trigger shows that a new engine has started.
  const isBack = ({ usable, delivery }: CloudMcpHealth) => usable && delivery.trigger === "startup";
  await until(async () => isBack(await health()));
});
