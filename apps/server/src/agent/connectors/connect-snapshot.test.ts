import assert from "node:assert/strict";
import { test } from "node:test";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { getConnectSnapshot } from "./connect-snapshot.ts";
import { writeConnectState } from "./connect-state.ts";

const workspace = (id: string, path: string): WorkspaceInfo => {
  return { id, path, name: id, preset: "", workspaceType: "local" };
};
const [one, two] = [workspace("one", "/projects/a"), workspace("two", "/projects/b")];
const unknown = { resolution: "unknown", id: null, directory: null };

for (const { workspaces, asked = {}, answer } of [
  { workspaces: [one], answer: { resolution: "resolved", id: "one", directory: "/projects/a" } },
  {
    workspaces: [one, two],
    asked: { directory: " /projects/b// " },
    answer: { resolution: "resolved", id: "two", directory: "/projects/b" },
  },
  {
    workspaces: [one, two],
    answer: {
      ...unknown,
      reason: "Workspace id or exact directory is required when multiple workspaces are configured",
    },
  },
  {
    workspaces: [one],
    asked: { workspaceId: "two", directory: "/projects/a" },
    answer: { ...unknown, directory: "/projects/a", reason: "Workspace two was not found" },
  },
  {
    workspaces: [one],
    asked: { directory: "/projects/A" },
    answer: {
      ...unknown,
      directory: "/projects/A",
      reason: "No workspace has this exact OpenCode directory",
    },
  },
  {
    workspaces: [one, { ...two, path: "/projects/a" }],
    asked: { directory: "/projects/a" },
    answer: {
      ...unknown,
      resolution: "ambiguous",
      directory: "/projects/a",
      reason: "Multiple workspaces have this exact OpenCode directory",
    },
  },
]) {
  const asks = JSON.stringify(asked);
  test(`${asks} among ${workspaces.length} is ${answer.resolution}`, async (t) => {
    const { config } = await temporaryServer(t, { workspaces });
    await writeConnectState(config, { connectEnabled: true });
    const readHealth = async () => ({ usable: true, phase: "ready" });
    const isResolved = answer.resolution === "resolved";
    assert.deepEqual(await getConnectSnapshot(config, { ...asked, readHealth }), {
      connectEnabled: true,
      connectCatalogEnabled: true,
      cloudMcpPresent: isResolved,
      cloudHealth: isResolved ? await readHealth() : null,
      workspace: answer,
    });
  });
}
