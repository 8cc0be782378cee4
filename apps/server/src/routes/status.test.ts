/*
 * Starts servers through `runServer` and holds the plain routes against their "/w/ID" twins. The
 * first test uses an id that no workspace has, the second a server with two workspaces, so that an
 * answer about the wrong one shows.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { runServer } from "../testing/running-server.ts";

test("the server tells its health to anyone and its state to its clients", async (t) => {
  const { ask, config, site } = await runServer(t);
  // Nobody has a workspace called "anything": health and capabilities don't look the id up,
  // whereas the status of an unknown workspace is a 404.
  const { body: health } = await ask("GET /w/anything/health", { as: "nobody" });
  assert.deepEqual([health["ok"], health["opencodeVersion"]], [true, "1.19.0"]);

  const { body: status } = await ask("GET /status");
  // The uptime is taken from the answer itself, since it has grown since `health` was read.
  assert.partialDeepStrictEqual(status, {
    ...health,
    uptimeMs: status["uptimeMs"],
    workspaceCount: 1,
    workspace: { path: site },
    server: { port: config.port },
    tokenSource: { client: "cli", host: "cli" },
  });
  const { body: me } = await ask("GET /whoami", { headers: { "x-ombrelay-client-id": "desk" } });
  const actor = { type: "remote", clientId: "desk", scope: "collaborator" };
  assert.partialDeepStrictEqual(me, { ok: true, actor });
  const { body: offered } = await ask("GET /w/anything/capabilities");
  assert.deepEqual(offered, (await ask("GET /capabilities")).body);
});

test("below a workspace's address the server speaks of that one alone", async (t) => {
  const folder = import.meta.dirname;
  const { ask, config } = await runServer(t, {
    options: { workspaces: [folder, join(folder, "..")] },
  });
  // The second entry is asked for on purpose. A route that ignored the id would name the first one
  // as active.
  const id = config.workspaces[1]?.id;
  assert.equal((await ask("GET /status")).body["workspaceCount"], 2);
  const { body: status } = await ask(`GET /w/${id}/status`);
  assert.deepEqual([status["workspaceCount"], status["activeWorkspaceId"]], [1, id]);
  const { body: list } = await ask(`GET /w/${id}/workspaces`);
  assert.partialDeepStrictEqual(list, { items: [{ id }], activeId: id });
  assert.equal((await ask("GET /w/unknown/status")).status, 404);
});
