// What several route modules are handed.

import type { ServerConfig } from "../core/config/server-config.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import type { RouteContext } from "../core/http/routing.ts";
import type { ResolveWorkspace } from "../core/workspaces/resolve.ts";

/** Reloads the workspace's engine. Throws the error that the client should get. */
export type ReloadEngine = (workspace: WorkspaceInfo) => Promise<void>;

/** The workspace that a request's ":id" names. */
export type WorkspaceOf = (context: Pick<RouteContext, "params">) => Promise<WorkspaceInfo>;

/** For a module that reads with `workspaceOf` and writes with `workspaceWrite`. */
export type WorkspaceNeeds = {
  config: ServerConfig;
  workspaceOf: WorkspaceOf;
  resolveWorkspace: ResolveWorkspace;
};
