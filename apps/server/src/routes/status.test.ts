import assert from "node:assert/strict";
import { mkdir, rename } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { runServer } from "../testing/running-server.ts";

test("the server tells its health to anyone and its state to its clients", async (t) => {
  const { ask, config, site } = await runServer(t);
  const { body: health } = await ask("GET /w/anything/health", { as: "nobody" });
  assert.deepEqual([health["ok"], health["opencodeVersion"]], [true, "1.19.0"]);

  const { body: status } = await ask("GET /status");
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
  const id = config.workspaces[1]?.id;
  assert.equal((await ask("GET /status")).body["workspaceCount"], 2);
  const { body: status } = await ask(`GET /w/${id}/status`);
  assert.deepEqual([status["workspaceCount"], status["activeWorkspaceId"]], [1, id]);
  const { body: list } = await ask(`GET /w/${id}/workspaces`);
  assert.partialDeepStrictEqual(list, { items: [{ id }], activeId: id });
  assert.equal((await ask("GET /w/unknown/status")).status, 404);
});

test("the list hides every secret, but gives the host its engine's credentials", async (t) => {
  const { ask, config, site, folder } = await runServer(t, {
    options: { opencodeUsername: "engine-user", opencodePassword: "engine-secret" },
    config: { scratchRoot: "/scratch" },
  });
  config.workspaces.push({
    id: "rem_1",
    name: "Far",
    path: "/far",
    preset: "remote",
    workspaceType: "remote",
    ombrelayToken: "remote-secret",
  });
  await mkdir(join(folder, ".git"));

  const { body: list } = await ask("GET /workspaces");
  const [project, far] = config.workspaces;
  assert.partialDeepStrictEqual(list, {
    activeId: project?.id,
    items: [
      {
        scratchPath: join("/scratch", String(project?.id)),
        largerRepository: { root: folder, homeOrDriveRoot: false },
        opencode: { directory: site },
      },
      { id: far?.id, path: "/far" },
    ],
  });
  assert.doesNotMatch(JSON.stringify([list, (await ask("GET /status")).body]), /secret/);

  const headers = { "x-ombrelay-host-token": "host-token" };
  const { body: forHost } = await ask("GET /workspaces", { headers });
  const credentials = { username: "engine-user", password: "engine-secret" };
  assert.partialDeepStrictEqual(forHost, { items: [{ opencode: credentials }, {}] });
  assert.doesNotMatch(JSON.stringify(forHost), /remote-secret/);
});

test("a project whose folder is away is listed as missing until it is back", async (t) => {
  const { ask, site, folder } = await runServer(t);
  const isMissing = async () => {
    const { items } = (await ask("GET /workspaces")).body as { items: { missing?: true }[] };
    return items[0]?.missing ?? false;
  };
  await rename(site, join(folder, "away"));
  assert.equal(await isMissing(), true);
  await rename(join(folder, "away"), site);
  assert.equal(await isMissing(), false);
});
