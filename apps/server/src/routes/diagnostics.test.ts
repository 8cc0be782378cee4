/*
 * Checks the diagnostics route over HTTP: its report, its refusals and its limits on the body.
 * Requests with a complete body go through the server helper, while those that stop halfway are
 * written straight to a socket request. The tests look at the connection header as well as the
 * code, since a refused body may still be arriving.
 */
import assert from "node:assert/strict";
import { request } from "node:http";
import { json } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { SIGNED_OUT } from "../features/diagnostics/testing/requests.ts";
import { runServer } from "../testing/running-server.ts";

// Without a cooldown the posts below can follow each other at once and meet the refusal that each
// is about.
process.env["OMBRELAY_AGENT_DIAGNOSTICS_COOLDOWN_MS"] = "0";

async function setUp(t: TestContext) {
  const { config, address, ask } = await runServer(t);
  const path = `/workspace/${config.workspaces[0]?.id}/diagnostics/agent-context`;

  /** Sends the start of a body and never its end. */
  const sendUnfinished = (start: string, headers = {}) =>
    new Promise<unknown[]>((resolve, reject) => {
      const options = {
        method: "POST",
        headers: { authorization: `Bearer ${config.token}`, ...headers },
      };
      // The request is written to but never ended, so the server has to answer while the body is
      // still open.
      request(address + path, options, async (response) => {
        const { code } = (await json(response)) as { code: string };
        resolve([response.statusCode, code, response.headers.connection]);
      })
        .on("error", reject)
        .write(start);
    });
  return {
    config,
    ask,
    sendUnfinished,
    post: (body: unknown, as?: string) => ask(`POST ${path}`, { body, as }),
  };
}

test("a server without an engine still reports, and the report isn't cached", async (t) => {
  const { status, headers, body } = await (await setUp(t)).post(SIGNED_OUT);
  assert.deepEqual([status, body["firstFailedCheck"]], [200, "workspace-runtime"]);
  assert.deepEqual(
    [headers.get("cache-control"), headers.get("connection")],
    ["no-store", "keep-alive"],
  );
});

test("every refusal has its code, closes the connection and frees the slot", async (t) => {
  const { config, ask, post } = await setUp(t);
  const viewer = (await ask("POST /tokens", { as: "host", body: { scope: "viewer" } })).body[
    "token"
  ];
  // From the second case on, a slot left taken by an earlier refusal could show up as another
  // code. The blanks come to 307,200 bytes.
  for (const [body, as, code] of [
    [SIGNED_OUT, "nobody", "unauthorized"],
    [SIGNED_OUT, String(viewer), "forbidden"],
    ["{", "client", "invalid_json"],
    [{}, "client", "invalid_agent_diagnostics_request"],
    [" ".repeat(300 * 1024), "client", "agent_diagnostics_request_too_large"],
  ] as const) {
    const answer = await post(body, as);
    assert.deepEqual([answer.body["code"], answer.headers.get("connection")], [code, "close"]);
  }
  // Changes the running server's own config, which the route reads on each request.
  config.workspaces[0]!.workspaceType = "remote";
  assert.equal((await post(SIGNED_OUT)).body["code"], "agent_diagnostics_workspace_unsupported");
});

test("a body that never ends is refused within its limit", async (t) => {
  process.env["OMBRELAY_AGENT_DIAGNOSTICS_BODY_TIMEOUT_MS"] = "50";
  t.after(() => delete process.env["OMBRELAY_AGENT_DIAGNOSTICS_BODY_TIMEOUT_MS"]);
  const { sendUnfinished } = await setUp(t);
  assert.deepEqual(await sendUnfinished("{"), [408, "agent_diagnostics_request_timeout", "close"]);
  // One byte is sent, but 307,200 or 2,097,152 are announced. The answer is 413 and not 408, so
  // the announced length is judged without waiting for the body.
  for (const length of [300 * 1024, 2 * 1024 * 1024]) {
    assert.deepEqual(await sendUnfinished("{", { "content-length": length }), [
      413,
      "agent_diagnostics_request_too_large",
      "close",
    ]);
  }
});
