// The workspaces a running server serves, the active one first: which folders answer, and who hears
// of a change.
import { type FolderProbe, isReachableFolder } from "@ombrelay/foundation/files/reachable-folder";
import type { ServerConfig } from "../config/server-config.ts";
import { isProject, type WorkspaceInfo } from "../config/workspace-info.ts";
import { persistServerWorkspaceState } from "./server-file.ts";

/** Must not throw, and does slow work in the background. */
type ChangeListener = (config: ServerConfig) => void;

const listeners = new Set<ChangeListener>();

/** Calls the listener after each change of a server's list; answers the way to stop it. */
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

/** Marks the projects whose folder doesn't answer, and takes the mark from those that do again. */
export async function markMissingWorkspaces(
  workspaces: readonly WorkspaceInfo[],
  probe?: FolderProbe,
  timeoutMs?: number,
): Promise<void> {
  await Promise.all(
    workspaces.filter(isProject).map(async (workspace) => {
      if (await isReachableFolder(workspace.path, probe, timeoutMs)) delete workspace.missing;
      else workspace.missing = true;
    }),
  );
}

/** Lets the projects' buttons follow a renamed skill; answers whether `server.json` was rewritten. */
export async function renameSkillButtons(
  config: ServerConfig,
  name: string,
  newName: string,
): Promise<boolean> {
  const holders = config.workspaces.filter(({ skillButtons }) => skillButtons?.includes(name));
  if (holders.length === 0) return false;
  for (const holder of holders) {
    const renamed = holder.skillButtons?.map((button) => (button === name ? newName : button));
    holder.skillButtons = [...new Set(renamed)];
  }
  return persistServerWorkspaceState(config);
}
