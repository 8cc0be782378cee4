/*
 * Runs the whole probe against a fake `fetch`, so that guards, exchange and failure codes are
 * tested together through the one method that callers use. A test starts from sound input and
 * sound replies, replaces a single part, and compares the code that comes back. The fake picks its
 * reply by the JSON-RPC method in the request body and records the request options, which shows
 * what was sent and whether anything was. Each `setUp` has its own count of running probes, so
 * tests don't use up each other's slots. The last test only checks the texts of the advice.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { CATALOG_ADVICE } from "../checks/cloud-catalog.ts";
import { isAgentContextDiagnosticTextSafe } from "../safe-text.ts";
import { createCloudCatalogProbe, type ProbeInput } from "./probe.ts";

/**
 * `X-Other` is here to show that it stays behind: the guard takes only the authorization from
 * these headers.
 */
const ENTRY = {
  type: "remote",
  enabled: true,
  url: "https://rail.example/v1/mcp/agent",
  headers: { Authorization: "Bearer abc", "X-Other": "1" },
};
const INPUT: ProbeInput = {
  workspaceType: "local",
  runtimeConfigAvailable: true,
  config: ENTRY,
  toolPolicyStatus: "available",
  toolPolicyProvenance: "authoritative-effective-engine",
  registrationStatus: "connected",
  requestId: "run-1",
  // Vouches for the rail's own host only, so an entry with another host has to pass one of the
  // other tests of trust.
  isVouched: (address) => address.startsWith("https://rail.example/"),
};
/**
 * Listed in the opposite order to the expected `toolIds`, which shows that the order of the answer
 * doesn't matter.
 */
const tools = [{ name: "execute_capability" }, { name: "search_capabilities" }];

type Reply = (id: string) => Response | Promise<Response>;
/**
 * Takes the id when the request arrives, because an answer with any other id is refused.
 */
const result =
  (value: object, headers = {}): Reply =>
  (id) =>
    Response.json({ jsonrpc: "2.0", id, result: value }, { headers });
/** An event stream in which "@" stands for a sound list of tools. */
const stream =
  (text: string): Reply =>
  (id) =>
    new Response(text.replaceAll("@", JSON.stringify({ jsonrpc: "2.0", id, result: { tools } })), {
      headers: { "content-type": "text/event-stream" },
    });
const status =
  (code: number): Reply =>
  () =>
    new Response(null, { status: code });

/**
 * Replies passed in replace the sound ones method by method, and the rest of the exchange stays
 * sound.
 */
function setUp(replies: Record<string, Reply> = {}) {
  const sent: RequestInit[] = [];
  const all: Record<string, Reply> = {
    initialize: result({}, { "mcp-session-id": "s1" }),
    "notifications/initialized": status(202),
    "tools/list": result({ tools }),
    ...replies,
  };
  const { probeOmbrelayCloudCatalog } = createCloudCatalogProbe({
    async fetch(_address, options) {
      sent.push(options);
      const { method, id } = JSON.parse(String(options.body));
      return all[method]!(id);
    },
  });
  return {
    sent,
    probe: (change: Partial<ProbeInput> = {}) => probeOmbrelayCloudCatalog({ ...INPUT, ...change }),
  };
}

test("a sound rail is observed with the token and the session, and no other header of the entry", async () => {
  const { sent, probe } = setUp();
  const { code, toolIds, httpStatus } = await probe();
  assert.deepEqual(
    [code, toolIds, httpStatus],
    ["catalog_observed", ["search_capabilities", "execute_capability"], 200],
  );
  // With `manual`, a redirect comes back as a response that the probe can refuse, and isn't
  // followed.
  assert.deepEqual(
    sent.map(({ redirect }) => redirect),
    ["manual", "manual", "manual"],
  );
  // The third request is tools/list. Its session id was copied from the first reply, which had no
  // `mcp-protocol-version`, so none is sent.
  assert.deepEqual(sent[2]?.headers, {
    accept: "application/json, text/event-stream",
    "content-type": "application/json",
    authorization: "Bearer abc",
    "mcp-session-id": "s1",
  });
});

test("nothing is sent while a guard holds", async () => {
  const entry = (change: object) => ({ config: { ...ENTRY, ...change } });
  const { sent, probe } = setUp();
  for (const [change, code] of [
    [{ signal: AbortSignal.abort() }, "timeout"],
    [{ config: null }, "cloud_mcp_missing"],
    [entry({ enabled: undefined }), "cloud_mcp_disabled"],
    [{ toolPolicyStatus: "denied" }, "cloud_tool_policy_denied"],
    [{ toolPolicyProvenance: "passive-static-subset" }, "cloud_tool_policy_unavailable"],
    [entry({ url: "http://rail.example/mcp/agent" }), "invalid_endpoint"],
    [entry({ url: "https://a:b@rail.example/mcp/agent" }), "invalid_endpoint"],
    [entry({ url: "https://Rail.example:443/mcp/agent" }), "invalid_endpoint"],
    [entry({ url: "https://rail.example/mcp/agent?" }), "invalid_endpoint"],
    [entry({ url: "https://rail.example/mcp/agent/" }), "invalid_endpoint"],
    [entry({ url: "https://rail.localhost/mcp/agent" }), "untrusted_endpoint"],
    [
      entry({ headers: { Authorization: "Bearer a", authorization: "Bearer a" } }),
      "duplicate_authorization",
    ],
    [entry({ headers: { Authorization: "Bearer a b" } }), "credential_missing"],
    [{ registrationStatus: "needs-auth" }, "registration_needs_auth"],
  ] as const) {
    assert.partialDeepStrictEqual(await probe(change), { code, performed: false }, code);
  }
  // One `sent` list serves the whole loop, so this covers every case above.
  assert.deepEqual(sent, []);
});

test("an administrator can trust another origin, written exactly as one", async (t) => {
  // The variable belongs to the process and would otherwise still be set for later tests.
  t.after(() => delete process.env["OMBRELAY_AGENT_DIAGNOSTICS_TRUSTED_ORIGINS"]);
  // The first list matches after trimming and removal of the trailing slash, and its `x` is passed
  // over. The second has a path, so it equals no origin.
  for (const [listed, code] of [
    ["x, https://rail.example/", "catalog_observed"],
    ["https://rail.example/v1", "untrusted_endpoint"],
  ]) {
    process.env["OMBRELAY_AGENT_DIAGNOSTICS_TRUSTED_ORIGINS"] = listed;
    assert.equal((await setUp().probe({ isVouched: () => false })).code, code);
  }
});

test("each kind of answer to tools/list has its code", async () => {
  const failing = (error: Error) => () => Promise.reject(error);
  // The first stream mixes CR, LF and CRLF, and holds a comment and a ping without data. Its last
  // event counts although no blank line follows it.
  for (const [reply, code, httpStatus] of [
    [stream(": hi\revent: ping\r\rid: 1\r\nevent: message\r\ndata: @"), "catalog_observed", 200],
    [result({ tools, nextCursor: null }), "catalog_observed", 200],
    [stream("data: @\n\ndata: @\n\n"), "invalid_response", 200],
    [stream("event: other\ndata: @\n\n"), "invalid_response", 200],
    [() => result({ tools })("another id"), "invalid_response", 200],
    [() => new Response("<html>"), "invalid_content_type", 200],
    [(id: string) => Response.json({ jsonrpc: "2.0", id, error: null }), "jsonrpc_error", 200],
    [result({ tools, nextCursor: "" }), "pagination_unsupported", 200],
    [result({ tools: [...tools, { name: "abc" }] }), "invalid_catalog", 200],
    [result({ tools: [tools[0], tools[0]] }), "invalid_catalog", 200],
    [status(302), "redirect_rejected", 302],
    [status(401), "unauthorized", 401],
    [status(202), "http_error", 202],
    [failing(new TypeError("fetch failed", { cause: { code: "ENOTFOUND" } })), "dns_error", null],
    [failing(new Error("net::ERR_CERT_AUTHORITY_INVALID")), "tls_error", null],
    [failing(new Error("Bearer abc")), "network_error", null],
  ] as const) {
    // The flag is true even for rejected fetches, since it is set before the request. Their status
    // is null because the earlier one was cleared.
    assert.partialDeepStrictEqual(await setUp({ "tools/list": reply }).probe(), {
      code,
      httpStatus,
      toolsListPerformed: true,
    });
  }
});

test("the three answers share one budget of bytes and one deadline", async () => {
  // One such answer fits into 65,536 bytes, and two need over 80,000.
  const large = result({ tools, padding: "x".repeat(40_000) });
  assert.equal((await setUp({ initialize: large }).probe()).code, "catalog_observed");
  assert.equal(
    (await setUp({ initialize: large, "tools/list": large }).probe()).code,
    "response_too_large",
  );

  // The headers arrive and the body never does, so the status is 200 but the handshake never
  // finishes.
  const endless = () =>
    new Response(new ReadableStream(), { headers: { "content-type": "application/json" } });
  assert.partialDeepStrictEqual(await setUp({ initialize: endless }).probe({ timeoutMs: 20 }), {
    code: "timeout",
    httpStatus: 200,
    toolsListPerformed: false,
  });
});

test("a seventeenth probe isn't started, and an abort frees the others", async () => {
  const { sent, probe } = setUp({ initialize: () => new Promise(() => {}) });
  const caller = new AbortController();
  const running = Array.from({ length: 16 }, () => probe({ signal: caller.signal }));
  // The sixteen are still waiting for their first reply, and the extra probe is refused before it
  // sends anything.
  assert.deepEqual([(await probe()).code, sent.length], ["probe_busy", 16]);
  caller.abort();
  await Promise.all(running);
  // `timeout` and not `probe_busy` proves that the slots were given back. A limit of 0 is raised
  // to 1 ms, and the reply never comes.
  assert.equal((await probe({ timeoutMs: 0 })).code, "timeout");
});

test("the advice for every code may stand in a report", () => {
  for (const [code, { message, action }] of Object.entries(CATALOG_ADVICE)) {
    for (const text of [code, message, action])
      assert.ok(isAgentContextDiagnosticTextSafe(text), text);
  }
});
