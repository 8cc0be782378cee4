import assert from "node:assert/strict";
import { test } from "node:test";
import { runServer } from "../testing/running-server.ts";
import { listRoutes } from "./create-routes.ts";

/** Client writes that a viewer may make: they change nothing, or only report. */
const OPEN_TO_VIEWERS = [
  "POST /workspace/:id/extensions/export",
  "POST /workspace/:id/import/preview",
];

test("every route refuses whoever its mode leaves out, and every write a viewer", async (t) => {
  const { config, ask } = await runServer(t, { artifactsPort: {} });
  const issue = async (scope: string) =>
    String((await ask("POST /tokens", { as: "host", body: { scope } })).body["token"]);
  const owner = await issue("owner");
  const viewer = await issue("viewer");

  // Who is left out at each mode's last step, and how.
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
    if (!isWrite || OPEN_TO_VIEWERS.includes(`${method} ${path}`)) continue;
    const headers = { "x-brivane-member": "member-key" };
    const { status, body } = await ask(route, { as: viewer, headers, body: {} });
    assert.deepEqual([status, body["code"]], [403, "forbidden"], `${route} as a viewer`);
  }
});
