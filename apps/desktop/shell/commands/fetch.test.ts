/*
 * Tests the page's fetch and the probe of an authorize address. `setUp` runs a real local server
 * and records what is handed to `fetch`, for behaviour that depends on the network itself, such as
 * redirects and time limits. `answering` replaces the network with a chosen response, for public
 * addresses and for cases a server could hardly produce. Both build their commands anew, so the
 * recorded calls belong to one test.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { createFetchCommands } from "./fetch.ts";

/**
 * The server never answers "/silent", redirects "/moved", and otherwise returns 418 with the
 * request's own body. Its address is a loopback one, so the commands refuse it unless
 * `allowLoopback` is set.
 */
async function setUp(t: TestContext, allowLoopback = true) {
  const server = createServer(async (request, response) => {
    if (request.url === "/silent") return;
    if (request.url === "/moved") return void response.writeHead(302, { location: "/" }).end();
    response.writeHead(418, "Teapot", { "X-Seen": `${request.method} ${request.headers["x-a"]}` });
    response.end(await text(request));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  // Closing alone would wait for open connections, and the request to "/silent" never completes.
  t.after(() => server.close().closeAllConnections());
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Wraps the real `fetch`, so calls are recorded and still go out.
  const recorded = t.mock.fn(fetch);
  const { __fetch } = createFetchCommands({ fetch: recorded, allowLoopback });
  const get = async (path: string, options?: object) => __fetch(null, origin + path, options);
  return { get, calls: () => recorded.mock.calls.map((call) => call.arguments[1]) };
}

test("the page sets method, headers and body, but never gets the member's cookies", async (t) => {
  const { get, calls } = await setUp(t);
  const options = { method: "PUT", headers: { "x-a": "1" }, body: "tea", credentials: "include" };
  const { headers, ...answer } = await get("/", options);
  assert.deepEqual(answer, { status: 418, statusText: "Teapot", body: "tea" });
  assert.equal(new Map(headers).get("x-seen"), "PUT 1");
  // The page asked for "include"; the recorded call shows what was really passed on.
  assert.equal(calls()[0]?.credentials, "omit");
});

test("a redirect fails, and only a positive time limit ends a fetch", async (t) => {
  const { get } = await setUp(t);
  // The page's "follow" has no effect either, or the redirect to "/" would have ended in a 418.
  await assert.rejects(get("/moved", { redirect: "follow" }), /fetch failed/);
  await assert.rejects(get("/silent", { timeoutMs: 0.5 }), { name: "TimeoutError" });
  // None of these sets a limit that ends the fetch. 1e15 ms is more than a Node timer can hold and
  // must not turn into an immediate timeout.
  for (const timeoutMs of [0, -1, "1", 1e15]) {
    assert.equal((await get("/", { timeoutMs })).status, 418);
  }
});

test("a refused address is not fetched", async (t) => {
  const { get, calls } = await setUp(t, false);
  await assert.rejects(get("/"), /fetches only public https addresses/);
  assert.deepEqual(calls(), []);
});

/** The commands on a network that gives this response. */
function answering(response: () => Response | Promise<Response>) {
  const asked: { url: URL; init: RequestInit }[] = [];
  const fetch = async (url: string, init: RequestInit) => {
    asked.push({ url: new URL(url), init });
    return response();
  };
  return { asked, ...createFetchCommands({ fetch, allowLoopback: false }) };
}

test("only a bare 400 counts as a refused return address", async () => {
  // A 400 counts with a JSON type or none, but not as a web page, and no other status here counts.
  for (const [status, type, isRefused] of [
    [400, "application/json", true],
    [400, undefined, true],
    [400, "text/html; charset=utf-8", false],
    [302, undefined, false],
    [401, "application/json", false],
  ] as const) {
    const headers: Record<string, string> = type ? { "content-type": type } : {};
    const { mcpAuthorizeRefused } = answering(() => new Response(null, { status, headers }));
    assert.equal(await mcpAuthorizeRefused(null, "https://id.example.com/"), isRefused);
  }
});

test("the authorize probe uses a state of its own, no cookies, and only public addresses", async () => {
  const { asked, mcpAuthorizeRefused } = answering(() => Promise.reject(new Error("offline")));
  for (const address of [
    "http://127.0.0.1/",
    "no address",
    "https://id.example.com/?state=s&a=1",
  ]) {
    assert.equal(await mcpAuthorizeRefused(null, address), false);
  }
  // Three addresses were probed but one request went out: the loopback address and the unreadable
  // one were turned away before the network.
  assert.equal(asked.length, 1);
  const { url, init } = asked[0]!;
  // The address's own `state=s` is replaced while `a=1` stays. Unpadded base64url turns 32 bytes
  // into 43 characters, the length expected of both values.
  assert.match(url.search, /^\?state=[\w-]{43}&a=1&code_challenge=[\w-]{43}$/);
  assert.deepEqual([init.credentials, init.redirect], ["omit", "manual"]);
});

test("a diagnostics fetch is bounded in time and size, and passes any status on", async () => {
  const MIB = 1024 * 1024;
  // The deadline is a point in time, not a duration. The default of a minute is far enough off
  // that the size cases cannot end by timeout.
  const bounded = async (response: () => Response | Promise<Response>, inMs = 60_000) =>
    answering(response).__fetch(null, "https://example.com/", {
      agentContextDiagnostics: { deadlineAtMs: Date.now() + inMs },
    });
  // Exactly 1 MiB is still allowed, one byte more is not. The 429 is returned like any other
  // answer.
  const { status, body } = await bounded(() => new Response("x".repeat(MIB), { status: 429 }));
  assert.deepEqual([status, body.length], [429, MIB]);

  // Its stream neither delivers nor closes, so reading the body would never finish.
  const stalled = (headers = {}) => new Response(new ReadableStream(), { headers });
  const tooLarge = { code: "agent_context_diagnostics_response_too_large" };
  await assert.rejects(
    bounded(() => new Response("x".repeat(MIB + 1))),
    tooLarge,
  );
  // With no body ever arriving, only the announced length can cause this error, so it has to be
  // checked before reading.
  await assert.rejects(
    bounded(() => stalled({ "content-length": `${MIB + 1}` })),
    tooLarge,
  );

  const late = {
    name: "AgentContextDiagnosticsFetchError",
    code: "agent_context_diagnostics_request_timed_out",
  };
  // Here the headers arrive and the body stalls; in the next case no response comes at all. The
  // deadline must cover both stages.
  await assert.rejects(bounded(stalled, 20), late);
  await assert.rejects(
    bounded(() => new Promise(() => {}), 20),
    late,
  );
  // A deadline already past, or one that is no number, counts as timed out. `assert.fail` would
  // trip if the network were asked.
  for (const inMs of [-1, Number.NaN]) await assert.rejects(bounded(assert.fail, inMs), late);
});
