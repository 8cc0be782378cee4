// A workspace as responses show it: without its secrets, and with the facts derived from its
// folder.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { lookPatiently } from "@ombrelay/foundation/files/patient-looks";
import {
  type LargerRepository,
  largerRepositoryOf,
} from "../core/added-folders/project-folders.ts";
import { isProject, type WorkspaceInfo } from "../core/config/workspace-info.ts";
import { resolveOpencodeDirectory } from "../core/engine-client/engine-folder.ts";
import { scratchDirsFor } from "../core/workspaces/chat-folders.ts";

/** The engine's credentials are only for the desktop shell, which presents the host token. */
export async function serializeWorkspace(
  workspace: WorkspaceInfo,
  scratchRoot?: string,
  withEngineCredentials = false,
) {
  const { opencodeUsername, opencodePassword, ombrelayToken: _, ...shown } = workspace;
  const { baseUrl } = workspace;
  const directory = resolveOpencodeDirectory(workspace);
  const credentials = withEngineCredentials
    ? { username: opencodeUsername, password: opencodePassword }
    : {};
  return {
    ...shown,
    scratchPath: scratchDirsFor(scratchRoot, [workspace])[0],
    largerRepository: await repositoryAround(workspace),
    opencode: baseUrl || directory ? { baseUrl, directory, ...credentials } : undefined,
  };
}

/** How long a list waits for a slow drive to say which repositories are there. */
const REPOSITORY_WAIT_MS = 250;

type Repository = LargerRepository | undefined;
const lastFound = new Map<string, Repository>();
const searches = new Map<string, Promise<Repository>>();

/**
 * The repository that a project's folder lies in without being its root; what was found last when
 * the drive is slow.
 */
export async function repositoryAround(workspace: WorkspaceInfo): Promise<Repository> {
  if (!isProject(workspace) || workspace.missing) return undefined;
  const { path } = workspace;
  const search = searches.get(path) ?? searchFrom(path);
  searches.set(path, search);
  return firstOf(search, { ms: REPOSITORY_WAIT_MS, onTimeout: () => lastFound.get(path) });
}

async function searchFrom(path: string): Promise<Repository> {
  try {
    lastFound.set(path, await lookPatiently(path, () => largerRepositoryOf(path)));
  } catch {
    // The drive is silent.
  }
  searches.delete(path);
  return lastFound.get(path);
}
