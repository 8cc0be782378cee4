// A workspace's settings document: the folder's settings, overlaid with the app-wide ones.

import { defaultWorkspaceOmbrelayConfig } from "@ombrelay/foundation/workspaces/folder-record";
import type { ServerConfig } from "../config/server-config.ts";
import { isProject, type WorkspaceInfo } from "../config/workspace-info.ts";
import {
  hasOmbrelayWorkspaceConfig,
  readOmbrelayAppConfig,
  readOmbrelayWorkspaceConfig,
  type SettingsDocument,
  seedOmbrelayWorkspaceConfigIfEmpty,
} from "../state/settings-documents.ts";

type Workspace = Pick<WorkspaceInfo, "id" | "path" | "preset" | "workspaceType">;

export const readOmbrelayConfigForWorkspace = async (
  config: ServerConfig,
  workspace: Workspace,
): Promise<SettingsDocument> => ({
  ...(await readOmbrelayFolderConfig(config, workspace)),
  ...(await readOmbrelayAppConfig(config)),
});

/** What is kept for the folder. A project's first read stores its first document. */
export async function readOmbrelayFolderConfig(
  config: ServerConfig,
  workspace: Workspace,
): Promise<SettingsDocument> {
  const { id, path, preset } = workspace;
  if (!isProject(workspace) || (await hasOmbrelayWorkspaceConfig(config, id))) {
    return readOmbrelayWorkspaceConfig(config, id);
  }
  const first = defaultWorkspaceOmbrelayConfig(path, preset.trim() || "starter");
  return seedOmbrelayWorkspaceConfigIfEmpty(config, id, first);
}
