// The files that were handed over to the member in a workspace's chats.
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { pathOnDisk } from "@ombrelay/foundation/files/look-up";
import { byCodeUnits } from "@ombrelay/foundation/values/texts";
import { findProjectOfFolder, normalizeWorkspacePath } from "@ombrelay/foundation/workspaces/ids";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { isProject, type WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { ApiError } from "../../core/http/errors.ts";
import { publishedFieldsByPath } from "../../core/state/published-artifacts.ts";
import { listArtifacts } from "../../core/state/workspace-artifacts.ts";

/** The engine knows a workspace only by its folder, which it may name through a link. */
export async function projectInFolder(config: ServerConfig, directory: string) {
  const project = await findProjectOfFolder(config.workspaces.filter(isProject), directory);
  if (project) return project;
  throw new ApiError(404, "workspace_not_found", "No workspace has that directory");
}

/** Newest first, each with whether it is still there and what was published from it. */
export async function listPresented(config: ServerConfig, workspace: WorkspaceInfo) {
  const rows = await listArtifacts(config, workspace.id);
  const published = await publishedFieldsByPath(
    config,
    await normalizeWorkspacePath(workspace.path),
  );
  const listed = new Set(rows.map(({ path }) => path));
  // A published path has no row when writing it failed, or when an older version published it.
  const unlisted = [...published]
    .filter(([path]) => !listed.has(path))
    .map(([path, { at }]) => ({
      path,
      title: null,
      firstPresentedAt: at,
      lastPresentedAt: at,
      lastSessionId: "",
      count: 0,
      kind: null,
    }));
  const all = [...rows, ...unlisted];
  if (unlisted.length > 0)
    all.sort((a, b) => b.lastPresentedAt - a.lastPresentedAt || byCodeUnits(a.path, b.path));

  return mapBounded(all, async ({ kind, ...row }) => {
    const item = { ...row, ...published.get(row.path)?.fields };
    const entry = await stat(await pathOnDisk(join(workspace.path, row.path))).catch(
      () => undefined,
    );
    const hasFolder = entry?.isDirectory() === true;
    const isFolderRow = kind === null ? hasFolder : kind === "folder";
    if (isFolderRow) return { ...item, exists: hasFolder, kind: "folder" };
    return { ...item, exists: entry?.isFile() === true };
  });
}
