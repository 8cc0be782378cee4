// What the server says of itself and of who asks. Below "/w/ID" it speaks as if
// that workspace were its only one.

import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { ServerConfig } from "../core/config/server-config.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { jsonResponse } from "../core/http/errors.ts";
import { OPENCODE_VERSION, SERVER_VERSION } from "../version.ts";
import { buildCapabilities } from "./capabilities.ts";
import type { WorkspaceOf } from "./needs.ts";
import { serializeWorkspace } from "./serialize-workspace.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { config: ServerConfig; workspaceOf: WorkspaceOf };

export function createStatusRoutes({ config, workspaceOf }: Needs): RouteHandlers {
  // This handler and the next take no context, so under "/w/:id" the id is never looked up, and
  // one that belongs to no workspace gets the same answer.
  const health = () => jsonResponse(healthOf(config));
  const capabilities = () => jsonResponse(buildCapabilities(config));

  return {
    "GET /health": health,
    "GET /w/:id/health": health,

    "GET /status": async () => jsonResponse(await statusOf(config, config.workspaces)),
    "GET /w/:id/status": async (context) =>
      jsonResponse(await statusOf(config, [await workspaceOf(context)])),

    "GET /capabilities": capabilities,
    "GET /w/:id/capabilities": capabilities,

    "GET /whoami": ({ actor }) => jsonResponse({ ok: true, actor }),
  };
}

/**
 * The uptime is the difference of two readings, so `startedAt` must come from the same steady
 * clock and not from the time of day.
 */
const healthOf = ({ startedAt }: ServerConfig) => ({
  ok: true,
  version: SERVER_VERSION,
  opencodeVersion: OPENCODE_VERSION,
  uptimeMs: steadyNow() - startedAt,
});

/**
 * Whoever calls this chooses the scope through the list: its first entry counts as the active one.
 * With two workspaces the plain route reports a count of 2 and the first id, while `[second]`
 * gives a count of 1 and the second id. An empty list gives null for both the id and the
 * workspace. The other fields come from the config and don't depend on the list.
 */
async function statusOf(config: ServerConfig, workspaces: readonly WorkspaceInfo[]) {
  const [active] = workspaces;
  return {
    ...healthOf(config),
    readOnly: config.readOnly,
    approval: config.approval,
    corsOrigins: config.corsOrigins,
    workspaceCount: workspaces.length,
    activeWorkspaceId: active?.id ?? null,
    workspace: active ? await serializeWorkspace(active, config.scratchRoot) : null,
    authorizedRoots: config.authorizedRoots,
    server: { host: config.host, port: config.port, configPath: config.configPath || null },
    tokenSource: { client: config.tokenSource, host: config.hostTokenSource },
  };
}
