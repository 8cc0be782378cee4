/*
 * Tests the client from its public methods down to the request that leaves it, with a scripted
 * fetch in place of the network. Each test hands `clientWith` the responses to give in turn and
 * the options to change, then compares what was sent, what came back or which error was thrown.
 * Only the connection test at the end also makes real requests, to the local listener that the
 * client opens.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { referenceOf } from "@ombrelay/telemetry";
import { getAccessToken, json, type Scripted, scriptedFetch } from "../testing/scripted-fetch.ts";
import { consoleRequestFromRenderer } from "./console-request.ts";
import { createVantorClient, type VantorClient, type VantorOptions } from "./vantor-client.ts";

const BASE = "https://cloud.example/api/vantor";
const [SENT_TRACE, NAMED_TRACE] = ["a".repeat(32), "b".repeat(32)];

function clientWith(responses: Scripted[] = [], more: Partial<VantorOptions> = {}) {
  const { sent, fetchImpl } = scriptedFetch(responses);
  const opened: string[] = [];
  const client = createVantorClient({
    fetchImpl,
    getAccessToken,
    // The two sources differ so that the header shows which one a method used; the spaces show
    // that the remembered value is trimmed.
    getOrgId: () => " remembered ",
    getFreshOrgId: () => "fresh",
    // The address has a closing slash and no path, while `BASE` has "/api/vantor": the client must
    // join them without a double slash.
    getBaseUrl: () => "https://cloud.example/",
    getConsoleUrl: () => "https://console.example",
    getDesktopInstanceId: async () => "instance-1",
    getAppLabel: () => "normal/1.2.3 linux",
    // `push` returns the new length, at least 1, so each opening is recorded and reported as
    // successful.
    openExternal: async (url) => ({ ok: opened.push(url) > 0 }),
    startCall: () => ({ headers: { traceparent: `00-${SENT_TRACE}-01-01` }, end() {} }),
    referenceOf,
    ...more,
  });
  return { client, sent, opened };
}

const unattended = { allowEverything: false, capabilities: ["mail"] };

// The expected text is method, path, organisation and body joined by spaces. A part that is absent
// drops out, as the organisation does for `endSessions`, which is sent with the token it was
// given.
for (const [call, expected] of [
  [(c) => c.getDesktopConfig(), "GET /v1/me/desktop-config fresh"],
  [(c) => c.getMarketplaceResolved("m 1/2"), "GET /v1/marketplaces/m%201%2F2/resolved remembered"],
  [
    (c) => c.mintMcpToken({ unattended }),
    `POST /v1/mcp/token fresh {"scopes":["mcp:read"],"unattended":${JSON.stringify(unattended)}}`,
  ],
  [
    (c) => c.approveMcpCapability({ capability: "mail", body: {} }),
    'POST /v1/mcp/approvals fresh {"capability":"mail","body":{}}',
  ],
  [(c) => c.publishArtifact({}, { move: true }), "POST /v1/artifacts?for=move remembered {}"],
  [(c) => c.publishArtifact({}, { organisation: "given" }), "POST /v1/artifacts given {}"],
  [(c) => c.withdrawArtifact("a"), 'DELETE /v1/artifacts/a remembered {"via":"member"}'],
  [(c) => c.findArtifactByPath("a/../b"), "GET /v1/artifacts?pathKey=a%2F..%2Fb remembered"],
  [
    (c) => c.endSessions("last"),
    'POST /v1/console/sessions/end {"desktopInstanceId":"instance-1"}',
  ],
] as [(client: VantorClient) => Promise<unknown>, string][]) {
  test(`on the wire: ${expected}`, async () => {
    const { client, sent } = clientWith();
    await call(client);
    const { method, url, headers, body } = sent[0]!;
    const parts = [method, url.replace(BASE, ""), headers["x-ombrelay-org-id"], body];
    assert.equal(parts.filter(Boolean).join(" "), expected);
  });
}

test("the tessel-api switch changes the address and the organisation's header", async () => {
  const { client, sent } = clientWith([], { getTesselApiUrl: () => "https://tessel.example/" });
  await client.getResources();
  // With the switch on, console calls go to the console's own address, and this one must carry the
  // token it was handed, not the current one.
  await client.refreshSessions("handed");
  assert.equal(sent[0]?.url, "https://tessel.example/v1/resources");
  assert.deepEqual(sent[0]?.headers, {
    accept: "application/json",
    authorization: "Bearer current",
    "x-brivane-org": "remembered",
    "x-brivane-app": "normal/1.2.3 linux",
    traceparent: `00-${SENT_TRACE}-01-01`,
  });
  assert.equal(sent[1]?.url, "https://console.example/v1/console/sessions/refresh");
  assert.equal(sent[1]?.headers["authorization"], "Bearer handed");
});

for (const path of [
  undefined,
  "v1/x",
  "/v2/x",
  "/v1/marketplaces//resolved",
  "/v1/a/../b",
  "/v1/../../secret",
  "/v1/%2e%2e/x",
  "/v1/%252E%252E/x",
  "/v1/a%5C..%5Cb",
  "/v1/a%252F..%252Fb",
  "/v1/a\\b",
  "/v1/.\t./x",
  "/v1/.. ",
  "/v1/a%25252541",
]) {
  // The forms include a tab that address parsing drops, turning ".\t." into "..", and separators
  // that appear only after decoding. The last path hides no dots: it is refused because
  // "%25252541" still changes at the fourth decoding, from "%41" to "A".
  test(`the path ${JSON.stringify(path)} is refused before a token is asked for`, async () => {
    // Asking for a token would make the call fail with another code, so the expected code also
    // proves the order of the steps.
    const { client } = clientWith([], { getAccessToken: () => assert.fail("asked for a token") });
    await assert.rejects(client.request({ path }), { code: "invalid_vantor_path", status: 400 });
  });
}

test("a 401 is tried once more with a renewed token, and any other status is the answer", async () => {
  const { client, sent } = clientWith([json(401), json(404)]);
  // This path passes the guard: "%2541" becomes "%41", then "A", and the third decoding changes
  // nothing.
  const answer = await client.request({ path: "/v1/a%2541" });
  // The response names no reference of its own, so the trace id that was sent stands in for it.
  assert.deepEqual(answer, { status: 404, json: {}, reference: SENT_TRACE });
  const tokens = sent.map(({ headers }) => headers["authorization"]);
  assert.deepEqual(tokens, ["Bearer current", "Bearer renewed"]);
});

const OUTAGE = { code: "vantor_unavailable", status: 503 };
const hanging: Scripted = ({ signal }) =>
  new Promise((_resolve, reject) => {
    // A pending promise does not keep Node running, so without this interval the process could end
    // before the timeout aborts the call.
    const keepAlive = setInterval(() => {}, 1000);
    signal?.addEventListener("abort", () => {
      clearInterval(keepAlive);
      reject(signal.reason);
    });
  });

// `assert.rejects` compares only the properties listed, so a row names just what matters to it. A
// second 401 counts as an outage, not as being signed out, and a reference in the response wins
// over the one sent. Rows without responses fail before anything is sent.
for (const [trouble, responses, expected, more] of [
  [
    "two 401s",
    [json(401), json(401, { reference: NAMED_TRACE })],
    { ...OUTAGE, reference: NAMED_TRACE },
  ],
  ["no answer in time", [hanging], { ...OUTAGE, reference: SENT_TRACE }, { timeoutMs: 1 }],
  [
    "a proxy's page",
    [new Response("<html>", { status: 502 })],
    { ...OUTAGE, status: 502, message: "vantor-api request failed with 502." },
  ],
  [
    "the account service being down",
    [json(500, { error: "brivane_unavailable", message: "Down." })],
    { code: "brivane_unavailable", status: 500, message: "Down." },
  ],
  ["a refusal", [json(403, { error: "no_seat" })], { code: "no_seat", status: 403 }],
  ["a refusal without a code", [json(404)], { code: "request_failed", status: 404 }],
  ["a failed renewal", [], OUTAGE, { getAccessToken: () => Promise.reject(new Error()) }],
  ["a base that is no address", [], OUTAGE, { getBaseUrl: () => "cloud" }],
  ["being signed out", [], { code: "not_signed_in" }, { getAccessToken: async () => null }],
  ["no bound organisation", [], { code: "missing_org" }, { getFreshOrgId: () => null }],
] as [string, Scripted[], object, Partial<VantorOptions>?][]) {
  test(`a typed call tells ${trouble} by its code`, () =>
    assert.rejects(clientWith(responses, more).client.getDesktopConfig(), expected));
}

test("a web page in place of a success is an outage, also for calls that return any status", async () => {
  const { client } = clientWith([new Response("<html>"), new Response("")]);
  await assert.rejects(client.getArtifactCapabilities(), OUTAGE);
  // The status is the answer here, so an empty body is no failure and becomes null.
  assert.deepEqual(await client.withdrawArtifact("a"), { status: 200, json: null });
});

test("a mint asks for 20 minutes of the access token, and names the bound organisation", async (t) => {
  const reader = t.mock.fn(getAccessToken);
  const { client } = clientWith([json(200, { token: "t" })], { getAccessToken: reader });
  assert.deepEqual(await client.mintMcpToken(), { token: "t", brivaneOrgId: "fresh" });
  // 20 × 60,000 ms is 1,200,000. The first attempt does not force a renewal; it only asks for a
  // token that lives long enough.
  assert.deepEqual(reader.mock.calls[0]?.arguments, [
    { forceRefresh: false, minValidityMs: 1_200_000 },
  ]);
});

test("bytes and page texts arrive as they were sent", async () => {
  // 255 and 128 are not valid UTF-8 here, so a detour through text would change them.
  const bytes = new Uint8Array([0, 255, 128]);
  const { client } = clientWith([new Response(bytes), new Response("<p>"), json(403)]);
  assert.deepEqual(await client.readPluginFileBytes("p", "o"), bytes);
  assert.deepEqual(await client.readArtifactContent("a"), { status: 200, text: "<p>" });
  await assert.rejects(client.readPluginFileBytes("p", "o"), { status: 403 });
});

test("the app version is read signed out, for the app's own edition", async () => {
  const { client, sent } = clientWith([], {
    getAccessToken: async () => null,
    // A base that already ends in the API's path, in whatever case, must not get it a second time.
    getBaseUrl: () => "https://cloud.example/API/VANTOR",
    appVersionApp: "beta",
  });
  await client.getAppVersion();
  assert.equal(sent[0]?.url, "https://cloud.example/API/VANTOR/v1/app-version?app=beta");
  // Neither an authorization nor an organisation header may appear, since nobody is signed in.
  assert.deepEqual(Object.keys(sent[0].headers), ["accept", "x-brivane-app", "traceparent"]);
});

const handoff = (url: string) => [json(200, { url })];

// A text as the expected value is an error code; an object is the handoff's body without the
// instance id. In the fourth row the blank connection id counts as absent, so the trimmed server
// address names the subject, with null for the missing name.
for (const [input, expected] of [
  [["artifact"], { destination: "dashboard" }],
  [{ destination: "settings", artifactId: "a" }, { destination: "dashboard" }],
  [
    { destination: "artifact", artifactId: "a_1" },
    { destination: "artifact", artifactId: "a_1" },
  ],
  [
    { destination: "mcp-connection", mcpConnectionId: " ", mcpServerUrl: " https://m.example " },
    { destination: "mcp-connection", mcpServerName: null, mcpServerUrl: "https://m.example" },
  ],
  [{ destination: "artifact", artifactId: "a/b" }, "invalid_artifact_id"],
  [{ destination: "mcp-connection" }, "missing_mcp_connection_id"],
] as const) {
  test(`the console for ${JSON.stringify(input)} gives ${JSON.stringify(expected)}`, async () => {
    const { client, sent, opened } = clientWith(handoff("https://console.example/in?code=c"));
    const opening = client.openConsole(consoleRequestFromRenderer(input));
    if (typeof expected === "string") return await assert.rejects(opening, { code: expected });
    assert.deepEqual(
      [await opening, opened],
      [{ opened: true }, ["https://console.example/in?code=c"]],
    );
    assert.deepEqual(JSON.parse(String(sent[0]?.body)), {
      ...expected,
      desktopInstanceId: "instance-1",
    });
  });
}

test("only a web address reaches the browser, and only the console's code is redeemed", async () => {
  const invalid = { code: "invalid_console_url" };
  const { client, opened } = clientWith(handoff("file:///etc/passwd"));
  await assert.rejects(client.openConsole(), invalid);
  // The refusal must come before the opening, so the list of opened addresses stays empty.
  assert.deepEqual(opened, []);
  const entryOf = (url: string) => clientWith(handoff(url)).client.mintConsoleEntry();
  // This address would do for the browser, but a code is only taken from the console's own origin.
  await assert.rejects(entryOf("https://other.example/in?code=c"), invalid);
  await assert.rejects(entryOf("https://console.example/in"), invalid);
  const entry = await entryOf("https://console.example/in?code=c");
  assert.deepEqual(entry, { origin: "https://console.example", code: "c" });
});

test("a connection's return is redeemed once, and a start without a sign-in leaves no listener", async () => {
  const needsAuth = () => json(200, { status: "needs_auth" });
  // In order, these answer the first start, the redemption of its nonce and the second start.
  const { client, sent } = clientWith([needsAuth(), new Response("<html>"), json(409)]);
  const returnTo = () => new URL(sent.at(-1)!.url).searchParams.get("returnTo")!;
  await client.startMcpConnect("mail", { language: "de" });
  const address = returnTo();
  assert.match(address, /^http:\/\/127\.0\.0\.1:\d+\/mcp-connect\/[\w-]{22}\?lang=en$/);
  // A missing nonce, another method and a wrong path each get a 404 without using up the listener,
  // so the proper return below still works.
  assert.equal((await fetch(address)).status, 404);
  assert.equal((await fetch(`${address}&nonce=n`, { method: "POST" })).status, 404);
  assert.equal((await fetch(new URL("/mcp-connect/guess?nonce=n", address))).status, 404);
  // The scripted web page is no valid answer to the redemption, so the member is told that the
  // connection failed.
  assert.match(await (await fetch(`${address}&nonce=n`)).text(), /<h1>Not connected/);
  // The listener may already be closed, so a failed fetch is accepted; what counts is that "m" is
  // never sent on.
  await fetch(`${address}&nonce=m`).catch(() => {});
  assert.deepEqual([sent.length, sent[1]?.body], [2, '{"nonce":"n"}']);

  assert.equal((await client.startMcpConnect("mail")).status, 409);
  // The 409 means that no sign-in follows, so the listener must be gone and the connection itself
  // fails.
  await assert.rejects(fetch(`${returnTo()}&nonce=n`));
});
