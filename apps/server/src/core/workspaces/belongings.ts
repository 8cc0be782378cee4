import { firstOf } from "@ombrelay/foundation/async/first-of";
import { findProjectOfFolder, normalizeWorkspacePath } from "@ombrelay/foundation/workspaces/ids";
import type { ServerConfig } from "../config/server-config.ts";
import { isProject, type WorkspaceInfo } from "../config/workspace-info.ts";
import { stopRunningIn } from "../engine-client/chats-of-projects.ts";
import { createWorkspaceOpencodeClient } from "../engine-client/client.ts";
import { resolveOpencodeDirectory } from "../engine-client/engine-folder.ts";
import { openListedChats } from "../state/listed-chats.ts";
import { forgetPublishedWorkspace } from "../state/published-artifacts.ts";
import { deleteArtifacts } from "../state/workspace-artifacts.ts";
import { removeScratchDir } from "./chat-folders.ts";

/** An engine that hangs doesn't hold up the removal. */
const STOP_WAIT_MS = 2000;

/**
 * Deletes what the app kept for a workspace that the member removed. Besides Reset, nothing else
 * may: a project that no list names can be one whose list was lost. `onFolderLeft` lets go of what
 * higher layers hold in memory for the folder.
 */
export async function deleteBelongings(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  onFolderLeft: (workspace: WorkspaceInfo) => void,
): Promise<void> {
  await deleteArtifacts(config, workspace.id);
  const { path } = workspace;
  if (!isProject(workspace)) return;
  onFolderLeft(workspace);
  if (config.engineInstances.has(workspace)) {
    await firstOf(endWork(config, workspace), { ms: STOP_WAIT_MS });
  }
  // The folder may be a link by now, to that of a project which is still there.
  const isAnothers = await findProjectOfFolder(config.workspaces.filter(isProject), path);
  const spellings = isAnothers ? [path] : [path, await normalizeWorkspacePath(path)];
  await forgetPublishedWorkspace(config, spellings);
  (await openListedChats(config)).forget(resolveOpencodeDirectory(workspace) ?? path);
  if (!config.scratchRoot) return;
  await removeScratchDir(config.scratchRoot, path).catch((error: unknown) => {
    console.warn("[scratch] could not delete the scratch folder of a removed project", error);
  });
}

/** No window could stop the project's chats any more, or answer what they ask. */
async function endWork(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  const client = createWorkspaceOpencodeClient(config, workspace);
  await stopRunningIn(client);
  // Others may work there in an engine that the server didn't start.
  if (!config.engineInstances.isOurs(workspace)) return;
  // It ends the connectors, which run in the project's folder: Windows deletes and moves none in use.
  const { error } = await client.call("POST", "/instance/dispose");
  if (error === undefined) config.engineInstances.forget(workspace);
}
