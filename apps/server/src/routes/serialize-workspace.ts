// A workspace as responses show it: without its secrets, and with the facts derived from its
// folder.
import { largerRepositoryOf } from "../core/added-folders/project-folders.ts";
import { isProject, type WorkspaceInfo } from "../core/config/workspace-info.ts";
import { resolveOpencodeDirectory } from "../core/engine-client/engine-folder.ts";
import { scratchDirsFor } from "../core/workspaces/chat-folders.ts";

/** The engine's credentials are only for the desktop shell, which presents the host token. */
export function serializeWorkspace(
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
    largerRepository: repositoryAround(workspace),
    opencode: baseUrl || directory ? { baseUrl, directory, ...credentials } : undefined,
  };
}

/** The repository that a project's folder lies in, without being its root. */
export function repositoryAround(workspace: WorkspaceInfo) {
  // An unreachable folder would block every other request.
  const isReadable = isProject(workspace) && !workspace.missing;
  return isReadable ? largerRepositoryOf(workspace.path) : undefined;
}
