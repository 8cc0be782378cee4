import assert from "node:assert/strict";
import { test } from "node:test";
import { runServer } from "../testing/running-server.ts";

test("a token works from its issue to its revocation, and is shown only once", async (t) => {
  const { ask } = await runServer(t);
  const asked = { scope: " viewer ", label: " Phone " };
  const issued = await ask("POST /tokens", { as: "host", body: asked });
  const { id, token, createdAt } = issued.body;
  assert.equal(issued.status, 201);
  const { body: listed } = await ask("GET /tokens", { as: "host" });
  assert.deepEqual(listed, { items: [{ id, scope: "viewer", createdAt, label: "Phone" }] });

  const as = String(token);
  assert.partialDeepStrictEqual((await ask("GET /whoami", { as })).body, {
    actor: { scope: "viewer" },
  });
  assert.deepEqual((await ask(`DELETE /tokens/${id}`, { as: "host" })).body, { ok: true });
  assert.equal((await ask("GET /whoami", { as })).status, 401);
  const again = await ask(`DELETE /tokens/${id}`, { as: "host" });
  assert.deepEqual([again.status, again.body["code"]], [404, "token_not_found"]);
});

test("a scope that doesn't exist is refused, and a read-only server issues nothing", async (t) => {
  const { ask, config } = await runServer(t);
  const issue = async (scope: unknown) =>
    (await ask("POST /tokens", { as: "host", body: { scope } })).body["code"];
  assert.equal(await issue("admin"), "invalid_scope");
  config.readOnly = true;
  assert.equal(await issue("viewer"), "read_only");
});
