// The folders and files that the app derives from a project's folder. None of them is inside that
// folder.
import { mkdir, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { createJobQueue, type JobQueue } from "@ombrelay/foundation/async/job-queue";
import { firstExisting } from "@ombrelay/foundation/files/first-existing";
import { readIfPresent } from "@ombrelay/foundation/files/look-up";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { folderRecordFile } from "@ombrelay/foundation/workspaces/folder-record";
import { SCRATCH_DIR_NAME, workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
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

type ScratchRoot = { newest: readonly WorkspaceInfo[]; runs: JobQueue };
const scratchRoots = new Map<string, ScratchRoot>();

/**
 * Makes the projects' scratch folders and removes those of projects that are gone, with all they
 * hold. Each run takes the newest list, so that a late one never removes a new project's folder.
 */
export function syncScratchDirs(root: string, workspaces: readonly WorkspaceInfo[]): Promise<void> {
  const known = scratchRoots.get(root) ?? { newest: workspaces, runs: createJobQueue() };
  known.newest = workspaces;
  scratchRoots.set(root, known);
  return known.runs.run(async () => {
    const wanted = scratchDirsFor(root, known.newest);
    await Promise.all(wanted.map((folder) => mkdir(folder, { recursive: true })));
    const left = (await readdir(root))
      .filter((name) => SCRATCH_DIR_NAME.test(name))
      .map((name) => join(root, name))
      .filter((folder) => !wanted.includes(folder));
    await Promise.all(left.map((folder) => rm(folder, { recursive: true, force: true })));
  });
}

/** The path of a folder's engine configuration file: the one that exists, else the default name. */
export function opencodeConfigPath(folder: string): string {
  const own = join(folder, "opencode.jsonc");
  const others = ["opencode.json", ".opencode/opencode.jsonc", ".opencode/opencode.json"];
  return firstExisting([own, ...others.map((name) => join(folder, name))]) ?? own;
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
  await readRawOpencodeConfig(opencodeConfigPath(folder));
}

/** Where the desktop keeps the folder's record. The server only names the file. */
export const ombrelayConfigPath = (folder: string): string =>
  folderRecordFile(serverRoots(), folder);

// Shared by every project.
export const projectSkillsDir = (): string => serverRoots().member.skills;
export const projectCommandsDir = (): string => serverRoots().member.commands;
export const projectPluginsDir = (): string => join(serverRoots().agent.plugins, "plugins");
