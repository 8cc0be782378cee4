// The folders and files that the app derives from a project's folder. None of them is inside that
// folder.
import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import {
  entriesIfPresent,
  exists,
  readIfPresent,
  unlessMissing,
} from "@ombrelay/foundation/files/look-up";
import { lookPatiently } from "@ombrelay/foundation/files/patient-looks";
import { moveRetrying } from "@ombrelay/foundation/files/private-files";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { folderRecordFile } from "@ombrelay/foundation/workspaces/folder-record";
import { workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import { isProject, type WorkspaceInfo } from "../config/workspace-info.ts";
import { ApiError } from "../http/errors.ts";

const folderInRoot = (root: string, folder: string) => join(root, workspaceIdForPath(folder));

const foldersInRoot = (root: string | undefined, workspaces: readonly WorkspaceInfo[]) =>
  root ? workspaces.filter(isProject).map(({ path }) => folderInRoot(root, path)) : [];

/** Where the agent keeps the intermediate files of the project's chats. */
export const scratchDirForWorkspace = folderInRoot;
export const scratchDirsFor = foldersInRoot;

/** Where the attachments of the project's chats are kept. */
export const inboxDirForWorkspace = folderInRoot;
export const inboxDirsFor = foldersInRoot;

/** Makes the projects' scratch folders. One whose project isn't listed stays: a list can be lost. */
export async function makeScratchDirs(
  root: string,
  workspaces: readonly WorkspaceInfo[],
): Promise<void> {
  const folders = scratchDirsFor(root, workspaces);
  await Promise.all(folders.map((folder) => mkdir(folder, { recursive: true })));
}

/** Begins the name of a scratch folder that is being deleted. */
const REMOVED = "removed-";

/**
 * For a project that the member removed. The folder is gone at once, also for a project that is
 * added again right away; deleting what it holds can take longer.
 */
export async function removeScratchDir(root: string, folder: string): Promise<void> {
  const removed = join(root, REMOVED + randomUUID());
  const found = await moveRetrying(scratchDirForWorkspace(root, folder), removed).then(
    () => true,
    unlessMissing,
  );
  if (found) deleteInBackground(removed);
}

/** Deletes what an earlier run didn't get to. */
export async function finishRemovals(root: string): Promise<void> {
  for (const { name } of await entriesIfPresent(root)) {
    if (name.startsWith(REMOVED)) deleteInBackground(join(root, name));
  }
}

function deleteInBackground(folder: string): void {
  removeRetrying(folder).catch((error: unknown) => {
    console.warn("[scratch] could not delete the files of a removed project", error);
  });
}

/** The path of a folder's engine configuration file: the one that exists, else the default name. */
export async function opencodeConfigPath(folder: string): Promise<string> {
  const own = join(folder, "opencode.jsonc");
  const others = ["opencode.json", ".opencode/opencode.jsonc", ".opencode/opencode.json"];
  return lookPatiently(folder, async () => {
    for (const path of [own, ...others.map((name) => join(folder, name))]) {
      if (await exists(path)) return path;
    }
    return own;
  }).catch(() => own);
}

/** The file's text; null when there is no file. */
export async function readRawOpencodeConfig(path: string) {
  const content = (await readIfPresent(path)) ?? null;
  return { exists: content !== null, content };
}

/** Throws for a folder that can't become a project. Nothing is written into it. */
export async function ensureWorkspaceFiles(folder: string): Promise<void> {
  if (!folder.trim()) {
    throw new ApiError(400, "invalid_workspace_path", "workspace path is required");
  }
  await readRawOpencodeConfig(await opencodeConfigPath(folder));
}

/** Where the desktop keeps the folder's record. The server only names the file. */
export const ombrelayConfigPath = (folder: string): string =>
  folderRecordFile(serverRoots(), folder);

// Shared by every project.
export const projectSkillsDir = (): string => serverRoots().member.skills;
export const projectCommandsDir = (): string => serverRoots().member.commands;
export const projectPluginsDir = (): string => join(serverRoots().agent.plugins, "plugins");
