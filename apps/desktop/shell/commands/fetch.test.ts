import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { createFetchCommands } from "./fetch.ts";

async function setUp(t: TestContext, allowLoopback = true) {
  const server = createServer(async (request, response) => {
    if (request.url === "/silent") return;
    if (request.url === "/moved") return void response.writeHead(302, { location: "/" }).end();
    response.writeHead(418, "Teapot", { "X-Seen": `${request.method} ${request.headers["x-a"]}` });
    response.end(await text(request));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  t.after(() => server.close().closeAllConnections());
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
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
  assert.equal(calls()[0]?.credentials, "omit");
});

test("a redirect fails, and only a positive time limit ends a fetch", async (t) => {
  const { get } = await setUp(t);
  await assert.rejects(get("/moved", { redirect: "follow" }), /fetch failed/);
  await assert.rejects(get("/silent", { timeoutMs: 0.5 }), { name: "TimeoutError" });
  for (const timeoutMs of [0, -1, "1", 1e15]) {
    assert.equal((await get("/", { timeoutMs })).status, 418);
  }
});

test("a refused address is not fetched", async (t) => {
  const { get, calls } = await setUp(t, false);
  await assert.rejects(get("/"), /fetches only public https addresses/);
  assert.deepEqual(calls(), []);
});
