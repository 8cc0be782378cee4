import { ApiError } from "../../http/errors.ts";
import type { ServerConfig } from "../../start/server-config.ts";
import type { WorkspaceInfo } from "../../workspaces/workspace-info.ts";
import { createWorkspaceOpencodeClient, unwrapOpencodeResult } from "../api/client.ts";
import { disconnectMcpFromOpencodeEngine } from "./mcp-registration.ts";
import { managedEngineStateAfterNoAnswer, refuseUnlessRunning } from "./reload.ts";

/** Has the engine forget its sign-in at an MCP server. One that has none is fine too. */
export async function signOutOfMcpServer(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  await disconnectMcpFromOpencodeEngine(config, workspace, name).catch(() => {});
  const removed = await createWorkspaceOpencodeClient(config, workspace).mcp.removeAuth({ name });
  if (removed.response?.status === 404) return;
  if (!removed.response && workspace.workspaceType !== "remote") {
    refuseUnlessRunning(await managedEngineStateAfterNoAnswer(config));
  }
  const answer = unwrapOpencodeResult(removed, `/mcp/${name}/auth`);
  if (typeof answer !== "string") return;
  // Something else answers at the engine's address, such as a web page.
  const message = `OpenCode did not say whether it logged out of ${name}. Reload the engine and try again.`;
  throw new ApiError(502, "opencode_invalid_response", message);
}
