// Puts one running server together, and takes it apart again in order.
import { createApprovalService } from "../changes/approvals.ts";
import { createReloadEventStore } from "../changes/reload-events.ts";
import { getBrivaneAccessTokenProvider } from "../desktop-slots/access-token.ts";
import { createServerLogger } from "../http/server-log.ts";
import { createTokenService } from "../http/tokens.ts";
import { createRoutes } from "../routes/create-routes.ts";
import { readOmbrelayAppConfig } from "../state/settings-documents.ts";
import { startServerTelemetry, type TelemetryStartOptions } from "../telemetry/start.ts";
import { SERVER_VERSION } from "../version.ts";
import { emitWorkspaceListChange } from "../workspaces/registry.ts";
import { createWorkspaceResolver } from "../workspaces/resolve.ts";
import { type Door, openDoor } from "./door.ts";
import { createPipeline } from "./pipeline.ts";
import type { ServerConfig } from "./server-config.ts";

export type ServerStartOptions = {
  telemetry?: TelemetryStartOptions;
  /** The address, when the caller took it before; without it the server takes its own. */
  door?: Door;
};

export type ServerHandle = {
  /** The port the server holds, which may differ from the one asked for. */
  port: number;
  stop(): Promise<void>;
};

export async function startServer(
  config: ServerConfig,
  options: ServerStartOptions = {},
): Promise<ServerHandle> {
  const door = options.door ?? (await openDoor(config));
  let telemetry: Awaited<ReturnType<typeof startServerTelemetry>> | undefined;
  const stop = async () => {
    await door.stop();
    await telemetry?.stop();
  };

  try {
    const approvals = createApprovalService(config.approval);
    const reloadEvents = createReloadEventStore();
    const tokens = createTokenService(config);
    telemetry = await startServerTelemetry({
      config,
      version: SERVER_VERSION,
      options: options.telemetry,
      getAccessToken: getBrivaneAccessTokenProvider,
      getOrganisation: async () => organisationOf(await readOmbrelayAppConfig(config)),
    });
    const { request: inSpan } = telemetry.telemetry;
    const resolveWorkspace = createWorkspaceResolver();
    const routes = createRoutes({
      config,
      tokens,
      resolveWorkspace,
      onWorkspacesChanged: () => emitWorkspaceListChange(config),
    });
    const logger = createServerLogger(config);
    const services = { config, approvals, reloadEvents, tokens };
    const answer = createPipeline({ ...services, routes, resolveWorkspace, logger });
    door.answerWith((request) => inSpan(request, (call) => answer(request, call)));
  } catch (error) {
    await stop();
    throw error;
  }
  return { port: door.port, stop };
}

/** The organisation the app acts for, as the app-wide settings name it. */
function organisationOf({ brivaneOrgId }: Record<string, unknown>): string | undefined {
  return typeof brivaneOrgId === "string" ? brivaneOrgId.trim() || undefined : undefined;
}
