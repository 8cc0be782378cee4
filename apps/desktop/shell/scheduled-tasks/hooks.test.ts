/*
 * Drives the renewal of a project's connection and the minting of run tokens against a fake local
 * server, and the lookup of the member and organisation at the end. The helper replaces fetch,
 * answers the workspace list and the health reads, and collects each reconcile request, so a test
 * can tell from the collected requests whether, how often and with which token a connection was
 * renewed.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { McpTokenMint } from "@ombrelay/types/desktop/cloud";
import type { ServerInfo } from "../cloud/bound-org.ts";
import { errorFromAnswer, vantorError } from "../cloud/platform/vantor-errors.ts";
import { BrivaneSignInError } from "../sign-in/errors.ts";
import { until } from "../sign-in/testing/fixtures.ts";
import { createMcpRenewals, createScheduledTaskIdentity } from "./hooks.ts";

const allowances = { allowEverything: false, capabilities: ["mail.draft"] };
const desired = {
  present: true,
  config: { url: "https://rail.test/agent" },
  org: { id: "old", name: "Old" },
};
const server = { running: true, baseUrl: "http://server", clientToken: "client" } as ServerInfo;
const SIGNED_OUT = { ok: false, reason: "signed_out" };
const notSignedIn = () => Promise.reject(Object.assign(new Error("x"), { code: "not_signed_in" }));

/**
 * Starts a renewal for project w before it returns, so a test gets the promise already under way.
 * Whatever is passed beyond health, usable and status overrides a dependency of createMcpRenewals.
 */
function renewal(
  t: TestContext,
  { health = desired as object, usable = false, status = 200, ...needs } = {},
) {
  const posted: RequestInit[] = [];
  t.mock.method(console, "warn", () => {});
  t.mock.method(globalThis, "fetch", async (address: string, options: RequestInit) => {
    if (address.endsWith("/workspaces"))
      return Response.json({ items: [{ id: "w" }, { id: "other" }, { id: "unused" }] });
    // Only the project called unused reports that the engine has no connection. For the others
    // this is false, which has no status, so they count as open.
    const engine = address.includes("unused") && { status: "not_checked" };
    if (!options.method) return Response.json({ desired: health, usable, engine });
    posted.push(options);
    // The connection is still unusable after each reconcile. That only leads to a warning, so
    // renewals succeed nonetheless unless the status is a failure.
    return Response.json({ usable: false }, { status });
  });
  const { renewMcpToken, mintUnattendedToken } = createMcpRenewals({
    serverInfo: async () => server,
    getAccessToken: async () => "access",
    readBoundOrg: async () => "org",
    // The token names its purpose: a run's is its capabilities joined, here mail.draft, and the
    // connection's is agent.
    mintMcpToken: async ({ unattended } = {}) =>
      ({ token: unattended?.capabilities.join() ?? "agent", scopes: [""] }) as McpTokenMint,
    app: { version: "1" },
    memberKey: "key",
    ...needs,
  });
  const renewFor = (workspaceId: string) => renewMcpToken({ workspaceId, allowances });
  return { posted, renewFor, mintUnattendedToken, renewed: renewFor("w") };
}

test("the rail's connection gets a new token of the agent's, and the run one of its own", async (t) => {
  const { posted, renewed } = renewal(t);
  assert.deepEqual(await renewed, { ok: true, unattendedToken: "mail.draft" });
  assert.partialDeepStrictEqual(posted[0]?.headers, { "x-brivane-member": "key" });
  // The stored organisation has the id old and the bound one is org, so the stored name isn't sent
  // along and name is null.
  assert.partialDeepStrictEqual(JSON.parse(String(posted[0]?.body)), {
    config: { url: desired.config.url, headers: { Authorization: "Bearer agent" } },
    org: { id: "org", name: null },
    trigger: "scheduled_run",
  });
});

test("tasks of a project that are due together renew its connection once, and each run gets a token", async (t) => {
  const { posted, renewFor, renewed } = renewal(t);
  const expected = { ok: true, unattendedToken: "mail.draft" };
  assert.deepEqual(await Promise.all([renewed, renewFor("w")]), [expected, expected]);
  // The second call finds the first one's reconcile under way and joins it, while each call still
  // mints a run token of its own.
  assert.equal(posted.length, 1);
});

// A connection is left alone only if it is usable and under five minutes old: 4 minutes will do, 6
// won't, and 4 without being usable won't either.
for (const [what, minutes, usable, renewals] of [
  ["was just renewed", 4, true, 0],
  ["is older", 6, true, 1],
  ["doesn't work", 4, false, 1],
] as const) {
  test(`a connection that ${what} is ${renewals ? "renewed" : "left alone"}`, async (t) => {
    // Only the presence of expiresAt counts, not its value.
    const token = { metadata: { expiresAt: "soon" } };
    const health = { ...desired, token, updatedAt: Date.now() - minutes * 60_000 };
    const { posted, renewed } = renewal(t, { health, usable });
    assert.deepEqual(await renewed, { ok: true, unattendedToken: "mail.draft" });
    assert.equal(posted.length, renewals);
  });
}

test("a mint that renews the sign-in renews the connections of all projects, whose tokens it has ended", async (t) => {
  let mints = 0;
  const signIn = {
    getAccessToken: async () => `access ${mints}`,
    async mintMcpToken({ unattended } = {} as { unattended?: object }) {
      // Each run token changes what getAccessToken returns, such as from "access 0" to "access 1".
      // That difference is how the code notices that the sign-in was renewed.
      if (unattended) mints += 1;
      return { token: `made from ${mints}`, scopes: [""] } as McpTokenMint;
    },
  };
  // Fresh and usable, so this connection would be kept if the mint hadn't ended its token.
  const health = { ...desired, token: { metadata: { expiresAt: "soon" } }, updatedAt: Date.now() };
  const { posted, renewed, mintUnattendedToken } = renewal(t, { health, usable: true, ...signIn });
  const renewals = () =>
    posted.map(({ body }) => {
      const { workspaceId, config } = JSON.parse(String(body));
      return `${workspaceId}: ${config.headers.Authorization}`;
    });
  await renewed;
  // The other projects are renewed in the background after the renewal has resolved, so the test
  // has to poll. The project w was done first and is skipped there, and unused isn't open.
  await until(() => posted.length === 2);
  assert.deepEqual(renewals(), ["w: Bearer made from 1", "other: Bearer made from 1"]);
  assert.equal(await mintUnattendedToken(allowances), "made from 2");
  await until(() => posted.length === 4);
  // A token minted outside a renewal has no project to skip, so w is renewed from the list as
  // well.
  assert.deepEqual(renewals().slice(2), ["w: Bearer made from 2", "other: Bearer made from 2"]);
});

test("a renewal that meets no network yet, as after a sleep, tries again for minutes", async (t) => {
  // This clock moves only when getAccessToken fails. Two failures of 80 seconds make 160, which is
  // still within the three minutes for retries, so the third try takes place.
  let now = performance.now();
  t.mock.method(performance, "now", () => now);
  // Taken from the end, so the sign-in error comes first. The two classes are recognised as
  // unreachable in different ways: this one by its cause, the other by its host.
  const failures: Error[] = [
    vantorError("vantor_unavailable", { cause: new Error("offline") }),
    new BrivaneSignInError("connection", "offline", "cloud.test"),
  ];
  async function getAccessToken() {
    const failure = failures.pop();
    if (!failure) return "access";
    now += 80_000;
    throw failure;
  }
  const { renewed } = renewal(t, { getAccessToken } as object);
  assert.deepEqual(await renewed, { ok: true, unattendedToken: "mail.draft" });
});

test("a renewal that the platform answers with a failure isn't tried again", async (t) => {
  const mintMcpToken = t.mock.fn(async () => {
    // An error made from an answer has no cause, so it is thrown on at once instead of being
    // retried.
    throw errorFromAnswer({ status: 503, json: null });
  });
  await assert.rejects(renewal(t, { mintMcpToken } as object).renewed, { status: 503 });
  assert.equal(mintMcpToken.mock.callCount(), 1);
});

// The last three rows expect no unattendedToken, because the renewal returns before it mints one
// for the run.
for (const [what, given, expected] of [
  ["nobody is signed in", { getAccessToken: async () => null }, SIGNED_OUT],
  ["the cloud says that nobody is", { mintMcpToken: notSignedIn }, SIGNED_OUT],
  ["no organisation is bound", { readBoundOrg: async () => null }, { ok: true }],
  ["there is no connection", { health: { present: false } }, { ok: true }],
  [
    "the member turned it off",
    { health: { present: true, config: { enabled: false } } },
    { ok: true },
  ],
] as [string, object, object][]) {
  test(`nothing is renewed when ${what}`, async (t) => {
    const { posted, renewed } = renewal(t, given);
    assert.deepEqual([await renewed, posted], [expected, []]);
  });
}

// The status applies to the reconcile request alone, so the 403 follows a health read that
// succeeded. The last row has no config, and so no url to fall back on.
for (const [given, message] of [
  [{ serverInfo: async () => ({ ...server, running: false }) }, /server is not running/],
  [{ status: 403 }, /answered 403 for \/workspace\/w\/mcp\/brivane-cloud\/reconcile\./],
  [{ health: { present: true } }, /no address to reconcile/],
] as [object, RegExp][]) {
  test(`a renewal fails with ${message.source}`, (t) =>
    assert.rejects(renewal(t, given).renewed, message));
}

test("tasks are in scope only for a signed-in member with an organisation", async () => {
  const identity = (user: { sub: string } | null, readBoundOrg: () => Promise<string | null>) =>
    createScheduledTaskIdentity({ getState: async () => ({ user }), readBoundOrg })();
  const ann = { sub: "ann" };
  assert.deepEqual(await identity(ann, async () => "org"), {
    memberId: "ann",
    organisationId: "org",
  });
  assert.equal(await identity(null, async () => "org"), null);
  // A failed lookup counts as having no organisation and doesn't reject.
  assert.equal(await identity(ann, () => Promise.reject(new Error("down"))), null);
});
