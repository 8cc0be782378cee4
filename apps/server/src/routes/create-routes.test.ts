import assert from "node:assert/strict";
import { test } from "node:test";
import { runServer } from "../testing/running-server.ts";
import { listRoutes } from "./create-routes.ts";
import { ROUTE_ROWS, type RouteName } from "./rows.ts";
import { OPEN_TO_VIEWERS, ROUTES_BY_MODE } from "./testing/expected-routes.ts";

const nameOf = (method: string, path: string) => `${method} ${path}` as RouteName;

test("every row has its expected mode and a handler", async (t) => {
  for (const [method, path, auth] of ROUTE_ROWS) {
    const name = nameOf(method, path);
    const fault = `expected-routes.ts doesn't list ${name} under "${auth}"`;
    assert.ok(ROUTES_BY_MODE[auth].includes(name), fault);
  }
  const { config } = await runServer(t);
  const handled = listRoutes(config).map(({ method, path }) => nameOf(method, path));
  const rows = ROUTE_ROWS.map(([method, path]) => nameOf(method, path));
  assert.deepEqual(handled, rows);
});

test("every route refuses whoever its mode leaves out, and every write a viewer", async (t) => {
  const { config, ask } = await runServer(t, { artifactsPort: {} });
  const issue = async (scope: string) =>
    String((await ask("POST /tokens", { as: "host", body: { scope } })).body["token"]);
  const owner = await issue("owner");
  const viewer = await issue("viewer");

  // For each mode: the callers that it rejects, and with which status.
  const leftOut = {
    none: [],
    client: [
      ["nobody", 401],
      ["wrong-token", 401],
    ],
    window: [
      ["nobody", 401],
      [owner, 403],
    ],
    host: [
      ["nobody", 401],
      ["window", 401],
      [viewer, 401],
    ],
    "host-token": [
      ["nobody", 401],
      [owner, 401],
    ],
  } as const;
  const routes = listRoutes(config);
  assert.deepEqual(routes[0], { method: "GET", path: "/health", auth: "none" });

  for (const { method, path, auth } of routes) {
    const ownPath = path.replace("/workspace/:id", `/workspace/${config.workspaces[0]?.id}`);
    const route = `${method} ${ownPath.replaceAll(/:\w+/g, "unknown")}`;
    for (const [as, status] of leftOut[auth]) {
      assert.equal((await ask(route, { as })).status, status, `${route} as ${as}`);
    }
    const isWrite = method !== "GET" && (auth === "client" || auth === "window");
    if (!isWrite || OPEN_TO_VIEWERS.includes(nameOf(method, path))) continue;
    const headers = { "x-brivane-member": "member-key" };
    const { status, body } = await ask(route, { as: viewer, headers, body: {} });
    assert.deepEqual([status, body["code"]], [403, "forbidden"], `${route} as a viewer`);
  }
});
