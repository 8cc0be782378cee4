/*
 * Runs the account API on responses listed in advance, with a clock and a log that the tests hold.
 * A table covers the failures as the page receives them, through `invokeBrivaneApi`. The other
 * tests call the API directly, for how long memberships are kept, which overtaken answers are
 * dropped, which files go unsent, and how a file travels as form data.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { GetAccessToken } from "../sign-in/access-tokens.ts";
import { BrivaneSignInError } from "../sign-in/errors.ts";
import { manualClock, recordingLog } from "../sign-in/testing/fixtures.ts";
import { createBrivaneApi } from "./account-api.ts";
import { invokeBrivaneApi } from "./channels.ts";
import { getAccessToken, json, type Scripted, scriptedFetch } from "./testing/scripted-fetch.ts";

function apiWith(responses: Scripted[], tokens: GetAccessToken = getAccessToken) {
  const { sent, fetchImpl } = scriptedFetch(responses);
  const [clock, log] = [manualClock(), recordingLog()];
  const options = { baseUrl: "https://api.example", getAccessToken: tokens, now: clock.now };
  return { api: createBrivaneApi({ ...options, fetchImpl, log }), sent, clock, log };
}

/**
 * The second entry has no id and must be left out of the list that callers get.
 */
const memberOf = (id: string) => json(200, { orgs: [{ id }, { name: "No id" }] });
/**
 * Failures on the way to the API share this shape. A status is added only by the row whose answer
 * had an error status.
 */
const onTheWay = (kind: string, code: string) => ({
  message: `Brivane could not be reached: api.example: ${kind} (${code}).`,
  network: { host: "api.example", kind },
});
/**
 * The kind of error with which `AbortSignal.timeout` ends a request. It serves both a fetch that
 * rejects and a body that breaks off while it is read.
 */
const timedOut = new DOMException("", "TimeoutError");

// Each row gives the trouble, the responses in order, the expected error fields and, if needed, a
// token source of its own.
for (const [trouble, responses, expected, tokens] of [
  [
    "a renewed token that is refused",
    [json(401), json(401, { error: { message: "No.", code: "bad" } })],
    { message: "brivaneai: No.", status: 401, code: "bad", kind: "auth-after-refresh" },
  ],
  [
    "a renewal that signs out",
    [json(401)],
    { message: "Not signed in to Brivane.", status: 401, code: "not_signed_in" },
    async (options) => (options?.forceRefresh ? null : "current"),
  ],
  [
    "a renewal that cannot reach the provider",
    [],
    { message: "No proxy.", network: { host: "id.example", kind: "proxy" } },
    () => Promise.reject(new BrivaneSignInError("proxy", "No proxy.", "id.example")),
  ],
  [
    "the API's own error",
    [json(500, { error: {} })],
    { message: "brivaneai request failed with 500.", status: 500 },
  ],
  [
    "a proxy's error page",
    [new Response("<html>", { status: 502 })],
    { ...onTheWay("server-answer", "HTTP 502"), status: 502 },
  ],
  ["a portal's page", [new Response("<html>")], onTheWay("server-answer", "unreadable answer")],
  ["no answer in time", [() => Promise.reject(timedOut)], onTheWay("connection", "timed out")],
  [
    "a body that stalls",
    [new Response(new ReadableStream({ pull: (stream) => stream.error(timedOut) }))],
    onTheWay("connection", "timed out"),
  ],
  ["no list", [json(200)], { message: "brivaneai returned no membership list.", status: 502 }],
] as [string, Scripted[], object, GetAccessToken?][]) {
  test(`the page is told of ${trouble}`, async () => {
    const result = await invokeBrivaneApi(apiWith(responses, tokens).api.memberships);
    // The row's fields are spread last, so a kind named there, such as "auth-after-refresh",
    // replaces "unavailable".
    assert.deepEqual(result, { ok: false, error: { kind: "unavailable", ...expected } });
  });
}

test("memberships are kept for a minute", async () => {
  const { api, clock } = apiWith([memberOf("a"), memberOf("b")]);
  const first = { sub: null, orgs: [{ id: "a", role: "member", name: "" }], asOf: null };
  assert.deepEqual(await api.memberships(), first);
  clock.advance(59_999);
  assert.deepEqual(await api.memberships(), first);
  // At exactly 60,000 ms the kept list is too old, because its age must be below the limit, and
  // the second response is fetched.
  clock.advance(1);
  assert.equal((await api.memberships()).orgs[0]?.id, "b");
});

for (const event of ["a forced call", "a sign-out"]) {
  test(`an answer overtaken by ${event} reaches its caller and is not kept`, async () => {
    const slow = Promise.withResolvers<Response>();
    const { api } = apiWith([slow.promise, memberOf("new")]);
    const overtaken = api.memberships();
    // The slow call is number 1. Signing out raises `kept` to 1, and a forced call is number 2 and
    // raises it to 2. Either way 1 is no longer above `kept`, so the late answer is not stored.
    if (event === "a sign-out") api.clear();
    else await api.memberships({ force: true });
    slow.resolve(memberOf("old"));
    assert.equal((await overtaken).orgs[0]?.id, "old");
    // After the sign-out this call fetches the second response. After the forced call it finds
    // that response in the cache.
    assert.equal((await api.memberships()).orgs[0]?.id, "new");
  });
}

const file = (type: string, size = 1) => ({ name: "file", type, data: new ArrayBuffer(size) });
const taken = () => json(201, { id: "f" });

test("files beyond the limits and files that fail are unsent, and the others still go", async () => {
  const { api, log } = apiWith([json(500, { error: {} }), ...Array.from({ length: 5 }, taken)]);
  const { unsent } = await api.bugReportAttachments("org", "r", [
    file("video/mp4"),
    file("video/webm"),
    file("image/png", 10_485_761),
    file("image/svg+xml"),
    { ...file("image/png"), data: "text" },
    file("image/png", 10_485_760),
    ...Array.from({ length: 5 }, () => file("image/gif")),
  ]);
  // The numbers are places in the list as given, counted from 0, so 10 is the last of the eleven
  // files. The first upload gets the 500 and the other five are taken.
  assert.deepEqual(unsent, [0, 1, 2, 3, 4, 10]);
  // Only the upload that failed is logged. Files that were never admitted leave no line.
  assert.equal(log.lines.length, 1);
});

test("a file is one form part whatever its name, and goes again after a 401", async () => {
  const { api, sent } = apiWith([json(401), taken()]);
  // The quote and line break in the name could end its header early, and the data has bytes that
  // aren't text. Both must come back unchanged.
  const [name, data] = ['skärm"\r\nContent-Type: text/html.png', new Uint8Array([13, 10, 45, 255])];
  await api.bugReportAttachments("org", "r/1", [{ name, type: "image/png", data }]);
  // The second request is the one after the 401, so it also shows that the body can be sent twice.
  const { url, headers, body } = sent[1]!;
  // The slash in the report's id is escaped, or it would add a segment to the path.
  assert.equal(url, "https://api.example/v1/bug-reports/r%2F1/attachments");
  assert.equal(headers["x-brivane-org"], "org");
  const part = (await new Response(body, { headers }).formData()).get("file") as File;
  assert.deepEqual([part.name, part.type, await part.bytes()], [name, "image/png", data]);
});
