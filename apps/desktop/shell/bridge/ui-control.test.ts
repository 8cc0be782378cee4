import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { runInNewContext } from "node:vm";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import type { ControlSurface, UiControlDiscovery } from "@ombrelay/types/desktop/ui-control";
import { createUiControlServer } from "./ui-control.ts";

async function setUp(t: TestContext, __ombrelayControl?: Partial<ControlSurface>) {
  const discoveryFile = join(await temporaryFolder(t), "control.json");
  const env: Record<string, string> = {};
  const executeJavaScript = async (code: string) => runInNewContext(code, { __ombrelayControl });
  const bridge = createUiControlServer({
    appName: "Plenvo",
    appIdentifier: "app.id",
    platform: "linux",
    discoveryFile,
    env,
    getWindow: () => ({ webContents: { executeJavaScript } }),
  });
  await bridge.start();
  t.after(bridge.stop);
  const discover = async (): Promise<UiControlDiscovery> =>
    JSON.parse(await readFile(discoveryFile, "utf8"));
  async function call(route: string, body?: string, otherToken?: string) {
    const { baseUrl, token } = await discover();
    const [method, path] = route.split(" ");
    const headers = { Authorization: `Bearer ${otherToken ?? token}` };
    const response = await fetch(baseUrl + path, { method, body, headers });
    return [response.status, await response.json()];
  }
  return { bridge, call, discover, discoveryFile, env };
}

const refused = (status: number, error: string) => [status, { ok: false, error }];

test("only the health check is open, and the token is asked for before the route", async (t) => {
  const { call } = await setUp(t);
  const health = { ok: true, app: "Plenvo", version: 2 };
  assert.deepEqual(await call("GET /health?x", undefined, "wrong"), [200, health]);
  for (const route of ["GET /snapshot", "GET /other", "POST /health"]) {
    assert.deepEqual(await call(route, undefined, "wrong"), refused(401, "Unauthorized"));
  }
  assert.deepEqual(await call("POST /snapshot"), refused(404, "Not found"));
  assert.deepEqual(
    await call("POST /query"),
    refused(200, "Brivane Plenvo control surface is not available yet."),
  );
});

test("each route reaches the page's surface, and a body never runs as code", async (t) => {
  let enabled = 0;
  const { call } = await setUp(t, {
    setEnabled: () => enabled++,
    snapshot: async () => ({ route: "/chat" }),
    listActions: () => ["new-chat"],
    context: () => "settings",
    query: (request) => request,
    command: () => Promise.reject(new Error("The page is busy.")),
    execute: (actionId, args) => ({ actionId, args }),
  });
  const hostile = { id: '"); throw 1; ("`; throw 2; `\\\u2028', more: [1] };
  for (const [route, body, expected] of [
    ["GET /snapshot", undefined, [200, { ok: true, route: "/chat" }]],
    ["GET /actions", undefined, [200, { ok: true, actions: ["new-chat"] }]],
    ["GET /context", undefined, [200, { ok: true, context: "settings" }]],
    ["POST /query", JSON.stringify(hostile), [200, hostile]],
    ["POST /query", " ", refused(200, "Missing Brivane Plenvo affordance id.")],
    ["POST /command", '{"id":"x"}', refused(500, "The page is busy.")],
    ["POST /command", "{", refused(500, "Request body must be JSON")],
    ["POST /execute", '{"actionId":" go"}', [200, { actionId: " go", args: {} }]],
    ["POST /execute", '{"actionId":" "}', refused(200, "Missing Brivane Plenvo actionId.")],
  ] as const) {
    assert.deepEqual(await call(route, body), expected, route);
  }
  assert.equal(enabled, 3);
});

test("a body is limited by its characters, and a longer one gets no answer", async (t) => {
  const { call } = await setUp(t, { query: ({ id }) => id.length });
  const body = (characters: number) => `{"id":"${"é".repeat(characters - 9)}"}`;
  assert.deepEqual(await call("POST /query", body(128_000)), [200, 127_991]);
  await assert.rejects(call("POST /query", body(128_001)), /fetch failed/);
});

test("a stop ends a waiting request and removes the file; a new start keeps the token", async (t) => {
  const asked = Promise.withResolvers<void>();
  const { bridge, call, discover, discoveryFile, env } = await setUp(t, {
    context: () => new Promise(() => asked.resolve()),
  });
  assert.equal(env["OMBRELAY_UI_CONTROL_DISCOVERY"], discoveryFile);
  if (process.platform !== "win32") assert.equal((await stat(discoveryFile)).mode & 0o777, 0o600);
  const { token } = await discover();

  const cutOff = assert.rejects(call("GET /context"), /fetch failed/);
  await asked.promise;
  await Promise.all([bridge.stop(), cutOff]);
  assert.equal(existsSync(discoveryFile), false);

  await bridge.start();
  assert.equal((await call("GET /other", undefined, token))[0], 404);
});
