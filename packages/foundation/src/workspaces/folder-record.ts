// The record that the app keeps for a project folder, outside that folder.
import { basename, join, resolve } from "node:path";
import { digestOf } from "../values/secrets.ts";

/** Named by the path as it is written: a link to a folder has a record of its own. */
export const folderRecordFile = (roots: { workspaceConfigs: string }, folder: string): string =>
  join(roots.workspaceConfigs, `${digestOf(resolve(folder)).slice(0, 32)}.json`);

/** What a project is called until the member names it. */
export const defaultWorkspaceName = (folder: string): string => basename(folder) || "Workspace";

/** The record of a folder that has just become a project. */
export const defaultWorkspaceOmbrelayConfig = (folder: string, preset: string | null = null) => ({
  version: 1,
  workspace: folder ? { name: defaultWorkspaceName(folder), createdAt: Date.now(), preset } : null,
  authorizedRoots: folder ? [folder] : [],
  reload: null,
});
