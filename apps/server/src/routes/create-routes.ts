// Hands each route module what it needs and makes the one table of them all.
import * as page from "../diagnostic-page/page.ts";
import type { Route, RouteContext } from "../http/routing.ts";
import { createTokenService, type TokenService } from "../http/tokens.ts";
import type { ServerConfig } from "../start/server-config.ts";
import { createWorkspaceResolver, type ResolveWorkspace } from "../workspaces/resolve.ts";
import type { WorkspaceInfo } from "../workspaces/workspace-info.ts";
import { createAddedWorkspaceRoutes } from "./added-workspaces.ts";
import { createAuditRoutes } from "./audit.ts";
import { createDevelopmentLogRoutes } from "./development-log.ts";
import { createDiagnosticPageRoutes } from "./diagnostic-page.ts";
import { createOperationRoutes } from "./operations.ts";
import { createStatusRoutes } from "./status.ts";
import { createRouteTable } from "./table.ts";
import { createTokenRoutes } from "./tokens.ts";
import { createWorkspaceList } from "./workspace-list.ts";
import { createWorkspaceRoutes } from "./workspaces.ts";

/** What a server run has made before its routes. */
export type RouteServices = {
  config: ServerConfig;
  tokens: TokenService;
  resolveWorkspace: ResolveWorkspace;
  /** Called after each change of the server's list of workspaces. */
  onWorkspacesChanged(): void;
};

/** The workspace that a request's ":id" names. */
export type WorkspaceOf = (context: Pick<RouteContext, "params">) => Promise<WorkspaceInfo>;

export function createRoutes(services: RouteServices): Route[] {
  const { config, tokens, resolveWorkspace, onWorkspacesChanged } = services;
  const workspaceOf: WorkspaceOf = ({ params }) => resolveWorkspace(config, params["id"] ?? "");
  const list = createWorkspaceList({ config, onWorkspacesChanged });
  return createRouteTable([
    createStatusRoutes({ config, workspaceOf }),
    createDevelopmentLogRoutes(),
    createDiagnosticPageRoutes(page),
    createTokenRoutes({ tokens }),
    createAddedWorkspaceRoutes({ config, list }),
    createWorkspaceRoutes({ config, workspaceOf, list }),
    createAuditRoutes({ workspaceOf }),
    createOperationRoutes({ workspaceOf }),
  ]);
}

/** Which routes a server with these settings has, and what each asks for, without starting it. */
export const listRoutes = (config: ServerConfig): Pick<Route, "method" | "path" | "auth">[] =>
  createRoutes({
    config,
    tokens: createTokenService(config),
    resolveWorkspace: createWorkspaceResolver(),
    onWorkspacesChanged() {},
  }).map(({ method, path, auth }) => ({ method, path, auth }));
