// The workspaces of a running server, the active one first: which folders are reachable, and the
// listeners for changes of the list.
import { type FolderProbe, isReachableFolder } from "@ombrelay/foundation/files/reachable-folder";
import type { ServerConfig } from "../config/server-config.ts";
import { isProject, type WorkspaceInfo } from "../config/workspace-info.ts";
import { persistServerWorkspaceState } from "./server-file.ts";

/** Must not throw, and does slow work in the background. */
type ChangeListener = (config: ServerConfig) => void;

const listeners = new Set<ChangeListener>();

/** Calls the listener after each change of a server's list. Returns a function that removes it. */
export function onWorkspaceListChange(listener: ChangeListener): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

export function emitWorkspaceListChange(config: ServerConfig): void {
  for (const listener of listeners) listener(config);
}

/** The workspace whose folder the managed engine starts in. */
export const findManagedEngineWorkspace = (workspaces: readonly WorkspaceInfo[]) =>
  workspaces.find((workspace) => isProject(workspace) && !workspace.missing);

/** Marks the projects whose folder is unreachable, and unmarks those that are back. */
export async function markMissingWorkspaces(
  workspaces: readonly WorkspaceInfo[],
  probe?: FolderProbe,
  timeoutMs?: number,
): Promise<void> {
  // A slow drive doesn't answer for all of them in time, and only an answer brings one back.
  const missingFirst = workspaces
    .filter(isProject)
    .sort((a, b) => Number(b.missing === true) - Number(a.missing === true));
  await Promise.all(
    missingFirst.map(async (workspace) => {
      if (await isReachableFolder(workspace.path, probe, timeoutMs)) delete workspace.missing;
      else workspace.missing = true;
    }),
  );
}

/** Updates the projects' buttons for a renamed skill. Returns whether `server.json` was rewritten. */
export async function renameSkillButtons(
  config: ServerConfig,
  name: string,
  newName: string,
): Promise<boolean> {
  if (!config.workspaces.some(({ skillButtons }) => skillButtons?.includes(name))) return false;
  const renamed = (workspace: WorkspaceInfo): WorkspaceInfo => {
    const { skillButtons } = workspace;
    if (!skillButtons?.includes(name)) return workspace;
    const buttons = skillButtons.map((button) => (button === name ? newName : button));
    return { ...workspace, skillButtons: [...new Set(buttons)] };
  };
  return persistServerWorkspaceState(config, ({ workspaces }) => ({
    workspaces: workspaces.map(renamed),
  }));
}
