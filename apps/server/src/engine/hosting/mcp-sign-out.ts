import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { assertDone, createWorkspaceOpencodeClient } from "../../core/engine-client/client.ts";
import { disconnectMcpFromOpencodeEngine } from "./mcp-registration.ts";

/** Makes the engine forget its sign-in at an MCP server. Having none is not an error. */
export async function signOutOfMcpServer(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  await disconnectMcpFromOpencodeEngine(config, workspace, name).catch(() => {});
  const removed = await createWorkspaceOpencodeClient(config, workspace).mcp.removeAuth({ name });
  if (removed.response?.status !== 404) assertDone(removed, `/mcp/${name}/auth`);
}
