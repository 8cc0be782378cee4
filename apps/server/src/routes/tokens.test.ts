/*
 * Follows client tokens from issue to revocation, and checks which of them may answer what the
 * agent asks. Tokens are issued as the host, then used by passing the token itself as `as` or in
 * an authorization header. Where the engine takes part, a recording engine with a prepared answer
 * stands behind "/opencode", so a 200 there means that the server let the request through.
 */
import assert from "node:assert/strict";
import type { ServerResponse } from "node:http";
import { test } from "node:test";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { runServer } from "../testing/running-server.ts";

test("a token works from its issue to its revocation, and is shown only once", async (t) => {
  const { ask } = await runServer(t);
  // The spaces are part of the test: the list below must show "viewer" and "Phone" without them.
  const asked = { scope: " viewer ", label: " Phone " };
  const issued = await ask("POST /tokens", { as: "host", body: asked });
  const { id, token, createdAt } = issued.body;
  assert.equal(issued.status, 201);
  const { body: listed } = await ask("GET /tokens", { as: "host" });
  // Compared in full, so a listing that also held the token would fail.
  assert.deepEqual(listed, { items: [{ id, scope: "viewer", createdAt, label: "Phone" }] });

  const as = String(token);
  assert.partialDeepStrictEqual((await ask("GET /whoami", { as })).body, {
    actor: { scope: "viewer" },
  });
  assert.deepEqual((await ask(`DELETE /tokens/${id}`, { as: "host" })).body, { ok: true });
  assert.equal((await ask("GET /whoami", { as })).status, 401);
  // Revoking twice isn't treated as a success, so the caller learns that the id is no longer
  // known.
  const again = await ask(`DELETE /tokens/${id}`, { as: "host" });
  assert.deepEqual([again.status, again.body["code"]], [404, "token_not_found"]);
});

test("a revoked token's event stream ends, and the others go on", async (t) => {
  // Flushing the headers lets `fetch` resolve before there is a body. The engine never ends this
  // response, so an end can't come from its handler.
  const engine = await startRecordingEngine(t, {
    "GET /event": (response: ServerResponse) =>
      response.writeHead(200, { "content-type": "text/event-stream" }).flushHeaders(),
  });
  const options = { opencodeBaseUrl: engine.baseUrl };
  const { ask, address } = await runServer(t, { options });
  const follow = async () => {
    const { body } = await ask("POST /tokens", { as: "host", body: { scope: "viewer" } });
    const headers = { authorization: `Bearer ${body["token"]}` };
    const stream = await fetch(`${address}/opencode/event`, { headers });
    // `text()` settles when the stream is over: a regular end gives the body's text, a broken
    // connection "cut off". The test expects the latter.
    const ended = stream.text().then(String, () => "cut off");
    return { id: body["id"], ended };
  };
  const [lost, kept] = [await follow(), await follow()];
  await ask(`DELETE /tokens/${lost.id}`, { as: "host" });
  // Both streams run in the race, so if the kept one ended first, "the wrong one" would win.
  assert.equal(await Promise.race([lost.ended, kept.ended.then(() => "the wrong one")]), "cut off");
});

test("an owner answers what the agent asks where there is no desktop whose window could", async (t) => {
  // Without an artifacts port there is no desktop, and the owner's reply passes. With one, even an
  // empty one, the owner gets a 403 like the collaborator, who is refused in both cases.
  for (const [desktop, owner] of [
    [undefined, 200],
    [{}, 403],
  ] as const) {
    const engine = await startRecordingEngine(t, { "POST /permission/per_1/reply": true });
    const options = { opencodeBaseUrl: engine.baseUrl };
    const { ask } = await runServer(t, { options, artifactsPort: desktop });
    const replyAs = async (scope: string) => {
      const { body } = await ask("POST /tokens", { as: "host", body: { scope } });
      const reply = { as: String(body["token"]), body: { reply: "once" } };
      return (await ask("POST /opencode/permission/per_1/reply", reply)).status;
    };
    assert.deepEqual([await replyAs("owner"), await replyAs("collaborator")], [owner, 403]);
  }
});

test("a colleague's token answers the agent's question, and the token that the agent holds doesn't", async (t) => {
  const engine = await startRecordingEngine(t, { "POST /question/que_1/reply": true });
  const options = { opencodeBaseUrl: engine.baseUrl };
  const { ask } = await runServer(t, { options, artifactsPort: {} });
  const issue = { as: "host", body: { scope: "collaborator" } };
  const colleague = String((await ask("POST /tokens", issue)).body["token"]);
  // Here a collaborator's token is enough, on the same kind of server that refuses even an owner's
  // reply to a permission.
  for (const [as, status] of [
    [colleague, 200],
    ["window", 200],
    ["client", 403],
  ] as const) {
    const answer = await ask("POST /opencode/question/que_1/reply", { as, body: {} });
    assert.equal(answer.status, status, as);
  }
});

test("a scope that doesn't exist is refused, and a read-only server issues nothing", async (t) => {
  const { ask, config } = await runServer(t);
  const issue = async (scope: unknown) =>
    (await ask("POST /tokens", { as: "host", body: { scope } })).body["code"];
  assert.equal(await issue("admin"), "invalid_scope");
  // Switched on the running server. "viewer" is a scope that exists, so the refusal can only come
  // from the read-only state.
  config.readOnly = true;
  assert.equal(await issue("viewer"), "read_only");
});
