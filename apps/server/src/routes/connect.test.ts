import assert from "node:assert/strict";
import { test } from "node:test";
import { runServer } from "../testing/running-server.ts";

test("the switch is told with the workspace that is asked about", async (t) => {
  const { ask, config, site } = await runServer(t);
  const set = (body: unknown) => ask("PUT /experimental/connect/state", { as: "host", body });
  for (const body of [{ connectEnabled: "true" }, { connectEnabled: true, extra: 1 }, []]) {
    const refused = await set(body);
    assert.deepEqual([refused.status, refused.body["code"]], [400, "invalid_payload"]);
  }
  const { body: state } = await set({ connectEnabled: true });
  const id = config.workspaces[0]?.id;
  assert.partialDeepStrictEqual(state, {
    ok: true,
    schemaVersion: 1,
    connectEnabled: true,
    workspace: { resolution: "resolved", id, directory: site },
  });
  assert.partialDeepStrictEqual((await ask("GET /experimental/connect/state")).body, {
    connectEnabled: true,
    cloudMcpPresent: false,
    cloudHealth: { phase: "missing_desired", delivery: { state: "not_desired" } },
  });

  for (const { query, resolution } of [
    { query: `workspaceId=%20&workspace=${id}`, resolution: "resolved" },
    { query: "workspace=other", resolution: "unknown" },
    { query: `worktree=${encodeURIComponent(`${site}/`)}`, resolution: "resolved" },
    { query: "directory=/other", resolution: "unknown" },
  ]) {
    const { body } = await ask(`GET /experimental/connect/state?${query}`);
    assert.partialDeepStrictEqual(body, { connectEnabled: true, workspace: { resolution } }, query);
  }
});
