// Functions that several route modules are handed.
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import type { RouteContext } from "../core/http/routing.ts";

/** Reloads the workspace's engine. Throws the error that the client should get. */
export type ReloadEngine = (workspace: WorkspaceInfo) => Promise<void>;

/** The workspace that a request's ":id" names. */
export type WorkspaceOf = (context: Pick<RouteContext, "params">) => Promise<WorkspaceInfo>;
