/*
 * Checks the reconcile body and the re-mint lead against small tables of inputs and expected
 * values, with no server or clock involved. The first two tests go through one helper, whose
 * defaults each case can override.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { buildCloudMcpReconcilePayload, cloudMcpRemintLeadMs } from "./cloud-mcp-reconcile.ts";

const build = (resource: string, more: object = {}) =>
  buildCloudMcpReconcilePayload({
    workspaceId: "ws_1",
    token: { token: "t", expiresAt: "", organizationId: "o", scopes: ["a", "b"], resource },
    org: { id: " org ", name: " " },
    ...more,
  });

test("the rail's address comes from the token, else from the fallback", () => {
  // The third row keeps its path because its host lacks "app.". The fourth is no http address, so
  // the fallback is trimmed and used without a further "/agent". The last has neither address, so
  // the whole body is null.
  for (const [resource, fallbackUrl, url] of [
    ["https://c.example/api/vantor/mcp//", "", "https://c.example/api/vantor/mcp/agent"],
    ["https://app.c.example/mcp/", "", "https://app.c.example/api/vantor/mcp/agent"],
    ["https://c.example/mcp", "", "https://c.example/mcp/agent"],
    ["ftp://c.example/mcp", " https://old.example/mcp/agent ", "https://old.example/mcp/agent"],
    ["", " ", undefined],
  ] as const) {
    assert.equal(build(resource, { fallbackUrl })?.config.url, url);
  }
  assert.equal(build("https://c.example/mcp", { workspaceId: " " }), null);
});

test("only what is known is sent", () => {
  const body = build("https://c.example/mcp", { app: { version: "1.2.3", buildSha: "" } });
  assert.deepEqual(body?.org, { id: "org", slug: null, name: null });
  assert.deepEqual([body?.app, body?.buildSha], [{ version: "1.2.3" }, undefined]);
  assert.equal(body?.tokenMetadata.scopes, "a b");
});

test("the next token is minted a fifth of the lifetime early, three minutes at most", () => {
  // A fifth of 600 s is 120 s. A fifth of 3600 s would be 720 s, so the cap of 180 s applies, as
  // it does without a lifetime.
  assert.deepEqual(
    [600, 3600, 0, null].map(cloudMcpRemintLeadMs),
    [120_000, 180_000, 180_000, 180_000],
  );
});
