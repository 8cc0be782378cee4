// Which folders belong to a project, and the file that tells the engine's plugins.
import { dirname, join, resolve } from "node:path";
import { exists } from "@ombrelay/foundation/files/look-up";
import { pathKeyOf } from "@ombrelay/foundation/files/paths";
import { homeFolder } from "@ombrelay/foundation/process/home-folder";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { isProject, type WorkspaceInfo } from "../config/workspace-info.ts";

/** The one form in which two folders are compared. */
export const projectFolderKey = pathKeyOf;

type Project = Pick<WorkspaceInfo, "path" | "workspaceType"> & {
  /** Any value: a person may edit the file it comes from. */
  extraFolders?: unknown;
};

/** A project's other folders as stored: each once, and never the project's own. */
export function extraFoldersOf({ workspaceType, path, extraFolders }: Project): string[] {
  if (workspaceType === "remote" || !Array.isArray(extraFolders)) return [];
  const taken = new Set(path.trim() ? [projectFolderKey(path)] : []);
  return extraFolders.filter((folder: unknown): folder is string => {
    if (typeof folder !== "string" || !folder.trim()) return false;
    const key = projectFolderKey(folder);
    const isNew = !taken.has(key);
    taken.add(key);
    return isNew;
  });
}

/** The file's text: every project here by its folder's key, with its other folders. */
export function projectFoldersDocument(workspaces: readonly Project[]): string {
  const projects = workspaces
    .filter(isProject)
    .map((project) => [projectFolderKey(project.path), extraFoldersOf(project)] as const)
    .sort(([a], [b]) => a.localeCompare(b));
  return jsonText(Object.fromEntries(projects));
}

export type LargerRepository = {
  root: string;
  /** The home or a drive's root, which is too large to propose as a project's folder. */
  homeOrDriveRoot: boolean;
};

/**
 * The git repository that a folder lies in without being its root. The engine serves the nearest
 * folder that holds ".git", so it counts everything there as inside.
 */
export async function largerRepositoryOf(
  folder: string,
  home = homeFolder(),
): Promise<LargerRepository | undefined> {
  const start = resolve(folder);
  for (let current = start; ; current = dirname(current)) {
    const isTop = dirname(current) === current;
    if (await exists(join(current, ".git"))) {
      if (current === start) return undefined;
      const isHome = projectFolderKey(current) === projectFolderKey(home);
      return { root: current, homeOrDriveRoot: isTop || isHome };
    }
    if (isTop) return undefined;
  }
}
