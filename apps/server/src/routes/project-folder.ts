// Which folders of this computer a project may have, and the errors for the others.
import { access, constants, mkdir, stat } from "node:fs/promises";
import { resolve } from "node:path";
import { eventualRealPath, givenPath } from "@ombrelay/foundation/files/look-up";
import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { holdsPlenvoFolders, serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { extraFoldersOf, projectFolderKey } from "../core/added-folders/project-folders.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { ApiError } from "../core/http/errors.ts";
import { ensureWorkspaceFiles } from "../core/workspaces/chat-folders.ts";

/** The folder's real path. One that is still to be made gets the path that it will have. */
export async function realFolderPath(folder: string): Promise<string> {
  const path = resolve(folder);
  await assertFolderAnswers(path);
  return eventualRealPath(await givenPath(path));
}

/** Comes before any other look at a project's folder, so that a silent drive fails it at once. */
export const assertFolderAnswers = (folder: string): Promise<void> =>
  assertDriveAnswers(folder).catch((error: unknown) => {
    throw folderAccessError(error);
  });

/** Takes the folder's real path. */
export async function refusePlenvoFolders(
  { configPath }: ServerConfig,
  folder: string,
): Promise<void> {
  if (!(await holdsPlenvoFolders(serverRoots({ configPath }), folder))) return;
  const message = "The folder holds Brivane Plenvo's own folders, so it cannot be a project";
  throw new ApiError(400, "folder_holds_plenvos_folders", message);
}

/** Validates a project's other folders. Those that it already has may be missing on disk. */
export async function otherFoldersOf(
  workspace: WorkspaceInfo,
  asked: readonly string[],
  config: ServerConfig,
): Promise<string[]> {
  const held = [workspace.path, ...extraFoldersOf(workspace)].map((own) => projectFolderKey(own));
  const extraFolders: string[] = [];
  for (const folder of asked) {
    const isHeld = held.includes(projectFolderKey(folder));
    const path = isHeld ? folder : await realFolderPath(folder);
    if (!isHeld) {
      await refusePlenvoFolders(config, path);
      await assertFolder(path);
    }
    extraFolders.push(path);
  }
  return extraFoldersOf({ ...workspace, extraFolders });
}

/** Makes the folder, with its parents, when it is missing. */
export async function prepareProjectFolder(folder: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true }).catch((error) => {
      // A file may be in the way, which the next check reports.
      if (errorCodeOf(error) !== "EEXIST") throw error;
    });
    await assertIsFolder(folder);
    await ensureWorkspaceFiles(folder);
  } catch (error) {
    throw folderAccessError(error);
  }
}

export async function assertFolder(folder: string, { writable = false } = {}): Promise<void> {
  await assertFolderAnswers(folder);
  try {
    await assertIsFolder(folder);
    if (writable) await access(folder, constants.W_OK);
  } catch (error) {
    throw folderAccessError(error);
  }
}

async function assertIsFolder(folder: string) {
  if ((await stat(folder)).isDirectory()) return;
  throw Object.assign(new Error(`${folder} is not a folder`), { code: "ENOTDIR" });
}

const NOT_ALLOWED = [403, "folder_not_allowed", "The folder may not be used"] as const;
// Usually a synced folder that is still being downloaded.
const BUSY = [409, "folder_busy", "The folder is busy or did not answer in time"] as const;
const NOT_FOUND = [404, "folder_not_found", "The folder no longer exists"] as const;

const REFUSALS = new Map<string, readonly [status: number, code: string, message: string]>([
  ["EACCES", NOT_ALLOWED],
  ["EPERM", NOT_ALLOWED],
  ["EROFS", NOT_ALLOWED],
  ["ETIMEDOUT", BUSY],
  ["EBUSY", BUSY],
  ["ENOENT", NOT_FOUND],
  ["ENOTDIR", NOT_FOUND],
  // Names that no folder can have.
  ["ENAMETOOLONG", NOT_FOUND],
  ["ERR_INVALID_ARG_VALUE", NOT_FOUND],
]);

/**
 * Turns a file system error about a folder into a client error. Other errors are returned
 * unchanged.
 */
export function folderAccessError(error: unknown): unknown {
  const errno = errorCodeOf(error) ?? "";
  const refusal = REFUSALS.get(errno);
  return refusal ? new ApiError(...refusal, { errno }, { cause: error }) : error;
}
