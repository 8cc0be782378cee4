// The rows of the workspace list. An entry read from the file stays as it was stored, so any of its
// fields may be missing.
import { pathTextOf } from "@ombrelay/foundation/values/texts";
import { defaultWorkspaceName } from "@ombrelay/foundation/workspaces/folder-record";
import { workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import type { WorkspaceEntry, WorkspaceList } from "@ombrelay/types/desktop/workspaces";
import { normalizeWorkspacePathKey } from "./paths.ts";

/** An entry with all of its fields and no others. */
export function buildEntry(fields: { id: string } & Record<string, unknown>): WorkspaceEntry {
  const text = (name: keyof WorkspaceEntry) => {
    const value = fields[name];
    return value === undefined || value === null ? null : String(value);
  };
  const { remoteType } = fields;
  return {
    id: fields.id,
    name: text("name") ?? "Workspace",
    path: text("path") ?? "",
    preset: text("preset") ?? "starter",
    workspaceType: fields.workspaceType === "remote" ? "remote" : "local",
    remoteType: remoteType === "opencode" || remoteType === "ombrelay" ? remoteType : null,
    baseUrl: text("baseUrl"),
    directory: text("directory"),
    displayName: text("displayName"),
    ombrelayHostUrl: text("ombrelayHostUrl"),
    ombrelayToken: text("ombrelayToken"),
    ombrelayClientToken: text("ombrelayClientToken"),
    ombrelayHostToken: text("ombrelayHostToken"),
    ombrelayWorkspaceId: text("ombrelayWorkspaceId"),
    ombrelayWorkspaceName: text("ombrelayWorkspaceName"),
    sandboxBackend: text("sandboxBackend"),
    sandboxRunId: text("sandboxRunId"),
    sandboxContainerName: text("sandboxContainerName"),
  };
}

/** The entry of a project in the folder, called after the folder unless a name is given. */
export function projectEntry(path: string, given: { name?: unknown; preset?: unknown } = {}) {
  const name = given.name ?? defaultWorkspaceName(path);
  const { preset } = given;
  return buildEntry({ id: workspaceIdForPath(path), name, displayName: name, path, preset });
}

/** A project's folder; empty for a remote workspace. */
export const projectPathOf = (entry: WorkspaceEntry): string =>
  entry.workspaceType === "remote" ? "" : (pathTextOf(entry.path) ?? "");

export const localPathsOf = ({ workspaces }: WorkspaceList): string[] =>
  workspaces.map(projectPathOf).filter(Boolean);

export const isSameFolder = (a: string, b: string): boolean =>
  normalizeWorkspacePathKey(a) === normalizeWorkspacePathKey(b);

/** Empty for a remote workspace: the same path on another computer is another folder. */
const folderKeyOf = (entry: WorkspaceEntry) => normalizeWorkspacePathKey(projectPathOf(entry));

/** Whether the two entries have one id or name one folder of this computer. */
export function isSameWorkspace(a: WorkspaceEntry, b: WorkspaceEntry): boolean {
  const folder = folderKeyOf(a);
  return a.id === b.id || (folder !== "" && folder === folderKeyOf(b));
}

/** The entries that are neither known nor a repeat of an earlier one. */
export function newEntries(
  entries: readonly WorkspaceEntry[],
  known: readonly WorkspaceEntry[] = [],
): WorkspaceEntry[] {
  const ids = new Set(known.map(({ id }) => id));
  const folders = new Set(known.map(folderKeyOf).filter(Boolean));
  return entries.filter((entry) => {
    const folder = folderKeyOf(entry);
    if (ids.has(entry.id) || folders.has(folder)) return false;
    ids.add(entry.id);
    if (folder) folders.add(folder);
    return true;
  });
}
