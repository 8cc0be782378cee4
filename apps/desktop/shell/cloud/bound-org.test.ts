/*
 * Checks how the reader waits for the local server, remembers an organisation and shares reads.
 * Scripted responses are used up in order, and sleeping only advances a manual clock, so the waits
 * cost no real time and come out exact. The last test uses a real listener that never answers.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { listenOnLoopback } from "../sign-in/browser/loopback-server.ts";
import { manualClock } from "../sign-in/testing/fixtures.ts";
import { createBoundOrgReader } from "./bound-org.ts";
import { json, type Scripted, scriptedFetch } from "./testing/scripted-fetch.ts";

const SERVER = { running: true, baseUrl: "http://server", ownerToken: "", clientToken: "client" };
const boundTo = (brivaneOrgId: string) => json(200, { ombrelay: { brivaneOrgId } });

function readerWith(responses: Scripted[], startsAfterMs = 0) {
  const { sent, fetchImpl } = scriptedFetch(responses);
  const clock = manualClock();
  const started = clock.now();
  const elapsed = () => clock.now() - started;
  const reader = createBoundOrgReader({
    serverInfo: async () => ({ ...SERVER, running: elapsed() >= startsAfterMs }),
    fetchImpl,
    now: clock.now,
    sleep: async (ms) => clock.advance(ms),
  });
  return { reader, sent, clock, elapsed };
}

// Each row ends with the expected organisation and the time spent. A start at 2000 ms takes twenty
// sleeps of 100 ms, a refused connection takes one, and an error status ends the read at once,
// since only a server that cannot be reached is asked again.
for (const [server, responses, startsAfterMs, expected] of [
  ["that is still starting is waited for", [boundTo(" a ")], 2000, ["a", 2000]],
  [
    "that refuses the connection is asked again",
    [() => Promise.reject(), boundTo("a")],
    0,
    ["a", 100],
  ],
  ["that never runs is given up", [], Number.POSITIVE_INFINITY, [null, 15_000]],
  ["that answers an error has spoken", [json(500)], 0, [null, 0]],
] as [string, Scripted[], number, unknown][]) {
  test(`a server ${server}`, async () => {
    const { reader, elapsed } = readerWith(responses, startsAfterMs);
    assert.deepEqual([await reader.read(), elapsed()], expected);
  });
}

test("only a found organisation is remembered, for five seconds, and reads are shared", async () => {
  // The blank organisation counts as none and is not remembered, so the next call asks again. `a`
  // still serves at an age of 4999 ms; at 5000 the age is no longer below the limit.
  const { reader, clock } = readerWith([boundTo(" "), boundTo("a"), boundTo("b")]);
  assert.equal(await reader.cached(), null);
  assert.deepEqual(await Promise.all([reader.cached(), reader.cached()]), ["a", "a"]);
  clock.advance(4999);
  assert.equal(await reader.cached(), "a");
  clock.advance(1);
  assert.equal(await reader.cached(), "b");
});

test("a read begun before a change does not bring the former organisation back", async () => {
  const slow = Promise.withResolvers<Response>();
  const { reader } = readerWith([slow.promise, boundTo("new")]);
  const early = reader.cached();
  reader.invalidate();
  // The invalidated read must not be joined by this call, nor overwrite the memory when it ends
  // later; its own caller still gets `old`.
  assert.equal(await reader.cached(), "new");
  slow.resolve(boundTo("old"));
  assert.deepEqual([await early, await reader.cached()], ["old", "new"]);
});

test("a server that hangs holds no call for ever", async (t) => {
  const { port, close } = await listenOnLoopback(0, () => {});
  t.after(close);
  const serverInfo = async () => ({ ...SERVER, baseUrl: `http://127.0.0.1:${port}` });
  // The request's limit is the larger of the 10 ms left and the 100 ms poll interval. It aborts
  // after the deadline has passed, so no second request follows.
  assert.equal(await createBoundOrgReader({ serverInfo, waitForServerMs: 10 }).read(), null);
});
