// The state of Connect as reported to clients: its switch, and whether the rail works for a
// workspace.

import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { resolveOpencodeDirectory } from "../../core/engine-client/engine-folder.ts";
import { readConnectState } from "./connect-state.ts";

type WorkspaceResolution = {
  resolution: "resolved" | "unknown" | "ambiguous";
  id: string | null;
  /** The folder that the workspace's engine works in, or the one asked for. */
  directory: string | null;
  /** Why there is no health report. */
  reason?: string;
};

type WorkspaceChoice = { workspaceId?: string | undefined; directory?: string | undefined };

const plain = (folder = ""): string | null => withoutTrailingSlashes(folder.trim()) || null;

/** The workspace that the request refers to, or why it can't be determined. */
function resolveWorkspace(
  { workspaces }: Pick<ServerConfig, "workspaces">,
  { workspaceId, directory }: WorkspaceChoice,
): WorkspaceResolution & { workspace?: WorkspaceInfo } {
  const id = workspaceId?.trim();
  const folder = plain(directory);
  const fits = (workspace: WorkspaceInfo) =>
    id ? workspace.id === id : !folder || plain(resolveOpencodeDirectory(workspace)) === folder;
  const [workspace, ...others] = workspaces.filter(fits);
  if (workspace && others.length === 0) {
    const worksIn = resolveOpencodeDirectory(workspace) ?? null;
    return { workspace, resolution: "resolved", id: workspace.id, directory: worksIn };
  }
  const unknown = { resolution: "unknown" as const, id: null, directory: folder };
  if (id) return { ...unknown, reason: `Workspace ${id} was not found` };
  if (!folder) {
    const reason =
      "Workspace id or exact directory is required when multiple workspaces are configured";
    return { ...unknown, reason };
  }
  if (!workspace) return { ...unknown, reason: "No workspace has this exact OpenCode directory" };
  const reason = "Multiple workspaces have this exact OpenCode directory";
  return { ...unknown, resolution: "ambiguous", reason };
}

/** `readHealth` asks the engine and the rail. */
export async function getConnectSnapshot<Report extends { usable: boolean }>(
  config: ServerConfig,
  {
    readHealth,
    ...choice
  }: WorkspaceChoice & { readHealth(workspace: WorkspaceInfo): Promise<Report> },
) {
  const { connectEnabled } = await readConnectState(config);
  const { workspace, ...resolution } = resolveWorkspace(config, choice);
  const cloudHealth = workspace ? await readHealth(workspace) : null;
  return {
    connectEnabled,
    connectCatalogEnabled: connectEnabled,
    cloudMcpPresent: cloudHealth?.usable === true,
    cloudHealth,
    workspace: resolution,
  };
}
