import { emitToEveryProject, type ReloadEventStore } from "../../core/changes/reload-events.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { isProject, type WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { assertDone, createWorkspaceOpencodeClient } from "../../core/engine-client/client.ts";
import {
  forgetMcpToolAllowances,
  readConnectorsMember,
  writeConnectorsMember,
} from "../../core/state/app-rows.ts";
import { readRuntimeOpencodeConfig, runtimeMcpMap } from "../../core/state/engine-record.ts";
import { stopMcpServerEverywhere } from "../hosting/every-project.ts";
import { readMcpSignIns } from "./mcp-sign-ins.ts";

/** Makes the engine forget its sign-in at an MCP server. Having none is not an error. */
export async function signOutOfMcpServer(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  await stopMcpServerEverywhere(config, name);
  const removed = await createWorkspaceOpencodeClient(config, workspace).mcp.removeAuth({ name });
  if (removed.response?.status !== 404) assertDone(removed, `/mcp/${name}/auth`);
}

const reachableProject = ({ workspaces }: ServerConfig) =>
  workspaces.find((one) => isProject(one) && !one.missing);

/** For servers that were removed: the engine would keep the tokens for good. */
export async function endSignInsAt(config: ServerConfig, names: readonly string[]): Promise<void> {
  const workspace = reachableProject(config);
  if (!workspace || names.length === 0) return;
  const held = await readMcpSignIns(config);
  const signedIn = names.filter((name) => Object.hasOwn(held, name));
  await Promise.all(signedIn.map((name) => signOutOfMcpServer(config, workspace, name)));
}

/**
 * Call it with the member who is signed in. Where another one signed in at the connectors, the agent
 * would go on in that member's accounts, so those sign-ins end, and what that member always allowed of
 * the connectors. So do the sign-ins at removed connectors, which remain when the engine hung then, or the
 * member was still in the browser.
 */
export async function endSignInsOfOthers(
  server: {
    config: ServerConfig;
    reloadEvents: Pick<ReloadEventStore, "recordDebounced" | "markChanged">;
  },
  memberId: string,
): Promise<void> {
  const { config } = server;
  const former = await readConnectorsMember(config);
  const isOther = former !== undefined && former !== memberId;
  if (isOther && (await forgetMcpToolAllowances(config)).changed) server.reloadEvents.markChanged();
  const connectors = runtimeMcpMap(await readRuntimeOpencodeConfig(config));
  const names = Object.keys(await readMcpSignIns(config)).filter(
    (name) => isOther || !Object.hasOwn(connectors, name),
  );
  if (names.length > 0) {
    const workspace = reachableProject(config);
    if (!workspace) return;
    await Promise.all(
      names.map(async (name) => {
        await signOutOfMcpServer(config, workspace, name);
        emitToEveryProject(server, "mcp", { type: "mcp", name, action: "updated" });
      }),
    );
  }
  if (former !== memberId) await writeConnectorsMember(config, memberId);
}
