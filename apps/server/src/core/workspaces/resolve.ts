// Resolves the workspace id in a request to a workspace that the request may act on.
import { resolve, sep } from "node:path";
import { firstExisting } from "@ombrelay/foundation/files/first-existing";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { findWorkspace } from "@ombrelay/foundation/workspaces/ids";
import type { ServerConfig } from "../config/server-config.ts";
import type { WorkspaceInfo } from "../config/workspace-info.ts";
import { isMemberRequest } from "../desktop-slots/member-request.ts";
import { ApiError } from "../http/errors.ts";
import type { HttpRequest } from "../http/messages.ts";
import { opencodeConfigPath } from "./chat-folders.ts";

export type ResolveWorkspace = (config: ServerConfig, id: string) => Promise<WorkspaceInfo>;

type Needs = {
  /** Repairs the member's command files and, if one changed, reloads the project's engine. */
  repair?: (workspace: WorkspaceInfo) => Promise<void>;
};

/** The resolver of one server run. It repairs when it first resolves a project. */
export function createWorkspaceResolver({ repair }: Needs = {}): ResolveWorkspace {
  let repaired: Promise<void> | undefined;
  return async (config, id) => {
    const workspace = resolveWorkspaceWithoutBootstrap(config, id);
    if (workspace.workspaceType !== "remote") await (repaired ??= repair?.(workspace));
    return workspace;
  };
}

/**
 * A copy of the record, for reads that must write nothing. A project's folder must lie in one of the
 * folders served; a remote workspace's is another machine's and stays as recorded.
 */
export function resolveWorkspaceWithoutBootstrap(config: ServerConfig, id: string): WorkspaceInfo {
  const workspace = findWorkspace(config.workspaces, id);
  if (!workspace) throw new ApiError(404, "workspace_not_found", "Workspace not found");
  if (workspace.workspaceType === "remote") return { ...workspace };
  const path = resolve(workspace.path);
  if (!isAuthorizedRoot(path, config.authorizedRoots)) {
    throw new ApiError(403, "workspace_unauthorized", "Workspace is not authorized");
  }
  return { ...workspace, path };
}

/** The project's folder, for whatever works with files. Throws for a remote workspace, which has none here. */
export function localFolderOf({ workspaceType, path }: WorkspaceInfo): string {
  if (workspaceType !== "remote") return path;
  const message = "This workspace's folder is on another computer.";
  throw new ApiError(403, "workspace_unauthorized", message);
}

/** Whether the path is one of the folders or lies in one. Letter case counts on every system. */
export function isAuthorizedRoot(path: string, roots: readonly string[]): boolean {
  const full = resolve(path);
  return roots.some((root) => {
    const folder = resolve(root);
    // A drive's root, or "/", ends in a separator already.
    return full === folder || full.startsWith(folder.endsWith(sep) ? folder : folder + sep);
  });
}

export type OpencodeConfigScope = "global" | "project";

export const normalizeOpencodeScope = (text: string | null | undefined): OpencodeConfigScope =>
  text?.trim().toLowerCase() === "global" ? "global" : "project";

/** The scope's engine configuration file; where a new one goes when there is none. */
export async function resolveOpencodeConfigFilePath(
  scope: OpencodeConfigScope,
  folder: string,
): Promise<string> {
  if (scope === "project") return opencodeConfigPath(folder);
  const { configJsonc, configJson } = serverRoots().files.homeOpencode;
  return firstExisting([configJsonc, configJson]) ?? configJsonc;
}

/**
 * The member's global file holds the keys of their own tools. The engine and its shells have the
 * same token as the window, so only the member key identifies the window.
 */
export function assertGlobalOpencodeConfigAllowed(
  scope: OpencodeConfigScope,
  request: HttpRequest,
) {
  if (scope !== "global" || isMemberRequest(request)) return;
  const message =
    "The global OpenCode config can only be read or written from the app's own window.";
  throw new ApiError(403, "forbidden", message);
}
