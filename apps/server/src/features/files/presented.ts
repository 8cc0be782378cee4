// The files that were handed over to the member in a workspace's chats.
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { normalizeWorkspacePath } from "@ombrelay/foundation/workspaces/ids";
import { mapBounded } from "@ombrelay/skills/map-bounded";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { isProject, type WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { ApiError } from "../../core/http/errors.ts";
import { listArtifacts } from "../../core/state/workspace-artifacts.ts";

/** The engine knows a workspace only by its folder, which it may name through a link. */
export async function projectInFolder(config: ServerConfig, directory: string) {
  const folder = await normalizeWorkspacePath(directory);
  for (const project of folder ? config.workspaces.filter(isProject) : []) {
    if ((await normalizeWorkspacePath(project.path)) === folder) return project;
  }
  throw new ApiError(404, "workspace_not_found", "No workspace has that directory");
}

/** Newest first, each with whether it is still there. */
export async function listPresented(config: ServerConfig, workspace: WorkspaceInfo) {
  return mapBounded(await listArtifacts(config, workspace.id), async ({ kind, ...row }) => {
    const entry = await stat(join(workspace.path, row.path)).catch(() => undefined);
    const hasFolder = entry?.isDirectory() === true;
    const isFolderRow = kind === null ? hasFolder : kind === "folder";
    if (isFolderRow) return { ...row, exists: hasFolder, kind: "folder" };
    return { ...row, exists: entry?.isFile() === true };
  });
}
