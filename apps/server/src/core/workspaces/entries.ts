// A workspace as `server.json` keeps it, and the registry's record made from it.

import { basename, resolve, win32 } from "node:path";
import { pathTextOf, textOf } from "@ombrelay/foundation/values/texts";
import {
  normalizeWorkspacePath,
  workspaceIdForOmbrelay,
  workspaceIdForPath,
  workspaceIdForRemote,
} from "@ombrelay/foundation/workspaces/ids";
import { extraFoldersOf } from "../added-folders/project-folders.ts";
import type { WorkspaceInfo } from "../config/workspace-info.ts";

/**
 * A workspace as the configuration names it. It may be hand-written, so any field may hold any
 * value.
 */
export type WorkspaceEntry = { readonly [Field in keyof WorkspaceInfo]?: unknown };

/** The registry's records, in order. Relative paths are read against `folder`. */
export const buildWorkspaceInfos = (
  entries: readonly WorkspaceEntry[],
  folder: string,
): Promise<WorkspaceInfo[]> =>
  Promise.all(
    entries.map(async (entry) => {
      const path = pathTextOf(entry.path) ?? "";
      // A remote workspace's folder is on another machine, so it is not resolved on this disk.
      const isRemote = entry.workspaceType === "remote";
      return workspaceInfoOf(entry, isRemote ? path : await folderOf(entry, path, folder));
    }),
  );

/**
 * A project keeps the path that its id was made from, even when the folder has moved since and a
 * link stands in its place: its chats and files are kept under that path.
 */
async function folderOf({ id }: WorkspaceEntry, path: string, base: string): Promise<string> {
  const full = resolve(base, path);
  return path && id === workspaceIdForPath(full) ? full : normalizeWorkspacePath(path, base);
}

const firstNamed = (...values: unknown[]) =>
  values.map((value) => textOf(value)?.trim()).find(Boolean);

const COPIED_FIELDS = [
  "remoteType",
  "baseUrl",
  "directory",
  "displayName",
  "ombrelayHostUrl",
  "ombrelayToken",
  "ombrelayWorkspaceId",
  "ombrelayWorkspaceName",
  "sandboxBackend",
  "sandboxRunId",
  "sandboxContainerName",
  "opencodeUsername",
  "opencodePassword",
] as const satisfies readonly (keyof WorkspaceInfo)[];

function workspaceInfoOf(entry: WorkspaceEntry, path: string): WorkspaceInfo {
  const workspaceType = textOf(entry.workspaceType) ?? "local";
  const isRemote = workspaceType === "remote";
  const copied: Partial<Record<(typeof COPIED_FIELDS)[number], string>> = {};
  for (const field of COPIED_FIELDS) {
    const text = textOf(entry[field]);
    if (text !== undefined) copied[field] = text;
  }

  const { baseUrl = "", directory = "" } = copied;
  const idOfPlace = () => {
    if (!isRemote) return workspaceIdForPath(path);
    if (copied.remoteType !== "ombrelay") return workspaceIdForRemote(baseUrl, directory);
    return workspaceIdForOmbrelay(copied.ombrelayHostUrl ?? baseUrl, copied.ombrelayWorkspaceId);
  };
  // Another machine's path may have either separator.
  const lastSegment = isRemote ? win32.basename : basename;
  const nameOfPlace = () =>
    firstNamed(...[path, directory.trim(), baseUrl.trim()].map((place) => lastSegment(place)));

  const extraFolders = extraFoldersOf({ workspaceType, path, extraFolders: entry.extraFolders });
  const { skillButtons } = entry;
  return {
    id: firstNamed(entry.id) ?? idOfPlace(),
    name:
      firstNamed(entry.name, copied.displayName, copied.ombrelayWorkspaceName) ??
      nameOfPlace() ??
      "Workspace",
    path,
    ...(extraFolders.length > 0 && { extraFolders }),
    ...(Array.isArray(skillButtons) && skillButtons.length > 0 && { skillButtons }),
    ...(entry.repositoryNoteDismissed === true && { repositoryNoteDismissed: true }),
    preset: firstNamed(entry.preset) ?? (isRemote ? "remote" : "starter"),
    workspaceType,
    ...copied,
  };
}

/** The entry that `server.json` keeps. A project's engine is worked out anew at each start. */
export function serializeWorkspaceConfigEntry(workspace: WorkspaceInfo): WorkspaceEntry {
  const { id, path, name, preset, workspaceType } = workspace;
  const ifRemote = (value?: string) => (workspaceType === "remote" ? value : undefined);
  const optional: WorkspaceEntry = {
    remoteType: workspace.remoteType,
    baseUrl: ifRemote(workspace.baseUrl),
    directory: ifRemote(workspace.directory),
    displayName: workspace.displayName,
    extraFolders: extraFoldersOf(workspace),
    skillButtons: workspace.skillButtons,
    repositoryNoteDismissed: workspace.repositoryNoteDismissed,
    ombrelayHostUrl: workspace.ombrelayHostUrl,
    ombrelayToken: workspace.ombrelayToken,
    ombrelayWorkspaceId: workspace.ombrelayWorkspaceId,
    ombrelayWorkspaceName: workspace.ombrelayWorkspaceName,
    sandboxBackend: workspace.sandboxBackend,
    sandboxRunId: workspace.sandboxRunId,
    sandboxContainerName: workspace.sandboxContainerName,
    opencodeUsername: ifRemote(workspace.opencodeUsername),
    opencodePassword: ifRemote(workspace.opencodePassword),
  };
  const given = Object.entries(optional).filter(([, value]) =>
    Array.isArray(value) ? value.length > 0 : value,
  );
  return { id, path, name, preset, workspaceType, ...Object.fromEntries(given) };
}
