import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { assertDone, createWorkspaceOpencodeClient } from "../../core/engine-client/client.ts";
import { stopMcpServerEverywhere } from "./every-project.ts";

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
