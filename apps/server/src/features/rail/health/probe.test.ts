/*
 * Drives readDirectCloudTools through a replaced fetch that plays the rail. The probe helper hands
 * out three scripted responses in the order of the handshake: greeting, notice, tool list. Most
 * tests vary the last one and compare the failure made from it, while the final test rejects the
 * very first request. Requests are recorded, so headers and redirect handling can be checked as
 * well.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { readDirectCloudTools } from "./probe.ts";

const ENTRY = {
  url: "https://cloud.example/mcp/agent",
  headers: { Authorization: "Bearer s3cret" },
};
const listOf = (...names: string[]) => ({
  id: 2,
  result: { tools: names.map((name) => ({ name })) },
});
const BOTH = listOf("search_capabilities", "execute_capability");

/** Probes a rail that greets well, fails the notice, and lists its tools with the given response. */
async function probe(listed: () => Response) {
  const requests: RequestInit[] = [];
  const responses = [
    () => Response.json({ id: 1, result: {} }, { headers: { "mcp-session-id": "s1" } }),
    () => new Response("", { status: 500 }),
    listed,
  ];
  const result = await readDirectCloudTools(ENTRY, async (_address, request) => {
    // The push returns the new length, so the first request takes response 0 and the third takes
    // the list. A fourth request would find no response and throw.
    return responses[requests.push(request) - 1]!();
  });
  return { result, requests };
}

test("the session goes back to the rail, and no redirect is followed", async () => {
  // Packs several oddities into one body: a comment block, mixed line endings, a batch array and
  // no closing blank line. No event-stream content type is set, so the data line itself must give
  // the stream away.
  const stream = `: hello\n\nevent: message\r\ndata: ${JSON.stringify([BOTH])}`;
  const { result, requests } = await probe(() => new Response(stream));
  assert.deepEqual([result.failure, result.missing], [undefined, []]);
  // The refused notice is recorded as a failed step, yet the list is still asked for.
  assert.deepEqual(
    result.trace?.steps.map(({ ok }) => ok),
    [true, false, true],
  );
  assert.partialDeepStrictEqual(requests[2], {
    redirect: "manual",
    headers: { "mcp-session-id": "s1", authorization: "Bearer s3cret" },
  });
});

/**
 * The headers arrive with status 200 and the body never yields, so the time limit has to cover
 * reading the body too.
 */
const neverEnding = () => new Response(new ReadableStream({ pull: () => new Promise(() => {}) }));

// Each failure is matched in part. The 502 row also shows an id being found by its key:
// "X-Request-Id" loses its hyphens and then matches as a request id.
for (const [what, listed, failure] of [
  [
    "one tool",
    () => Response.json(listOf("search_capabilities")),
    { details: { missing: ["execute_capability"] } },
  ],
  ["a web page", () => new Response("<html>"), { code: "cloud_tools_missing", retryable: false }],
  ["a redirect", () => Response.redirect("https://other.example"), { details: { status: 302 } }],
  ["a 403", () => new Response("Bearer s3cret", { status: 403 }), { code: "wrong_mcp_resource" }],
  [
    "a 502",
    () => Response.json({ "X-Request-Id": "r-1" }, { status: 502 }),
    { retryable: true, requestId: "r-1" },
  ],
  ["a body that stalls", neverEnding, { code: "probe_unreachable" }],
] as const) {
  test(`${what} in place of the tools is a failure`, async () => {
    process.env.OMBRELAY_CLOUD_MCP_PROBE_TIMEOUT_MS = listed === neverEnding ? "50" : "";
    const { result } = await probe(listed);
    assert.partialDeepStrictEqual(result.failure, failure);
    // The 403 row echoes the token in its body, which is copied into the failure's details, so
    // this holds only if those are sanitized.
    assert.doesNotMatch(JSON.stringify(result), /s3cret/);
  });
}

test("the cause of a failed connection is kept for support", async () => {
  const cause = Object.assign(new Error("refused"), { code: "ECONNREFUSED", syscall: "connect" });
  const result = await readDirectCloudTools(ENTRY, () =>
    Promise.reject(new TypeError("failed", { cause })),
  );
  assert.partialDeepStrictEqual(result, {
    checked: false,
    trace: {
      steps: [{ ok: false, error: { causes: [{ code: "ECONNREFUSED", syscall: "connect" }] } }],
    },
  });
});
