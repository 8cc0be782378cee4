// The capability rail of one server.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { readRailCandidates } from "../../agent/connectors/rail-address.ts";
import type { RailHooks } from "../../core/config/rail-hooks.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { resolveOpencodeDirectory } from "../../core/engine-client/engine-folder.ts";
import { createServerLogger } from "../../core/http/server-log.ts";
import { OMBRELAY_CLOUD_MCP_NAME } from "../../core/state/rail-origin.ts";
import { createSkillCatalogue } from "./catalogue/catalogue.ts";
import { createDeliveryStore } from "./delivery.ts";
import type { RailTarget } from "./health/report.ts";

export type Rail = ReturnType<typeof createRail>;

export function createRail(config: ServerConfig) {
  const deliveries = createDeliveryStore();
  const targetOf = (workspace: WorkspaceInfo): RailTarget => ({
    config,
    workspace,
    delivery: deliveries(workspace.id, resolveOpencodeDirectory(workspace)),
  });
  const catalogue = createSkillCatalogue(config);
  /** By workspace: the newest look at the rail that an engine's start or reload has caused. */
  const looks = new Map<string, Promise<void>>();
  const hooks: RailHooks = {
    readSkills: catalogue.read,
    recordRegistrationPost: (workspace, isAccepted) =>
      targetOf(workspace).delivery.recordRegistrationPost(isAccepted),
    markOmbrelayCloudMcpStale: (workspace) => targetOf(workspace).delivery.markWorkspaceStale(),
    reconcile(workspace, trigger) {
      const look = reconcileAndLog(targetOf(workspace), trigger);
      looks.set(workspace.id, look);
      return look;
    },
  };
  /** Resolves once no start or reload is still connecting the workspace's rail. Never rejects. */
  const settled = async ({ id }: WorkspaceInfo) => await looks.get(id);
  return { hooks, targetOf, catalogue, settled };
}

/**
 * Gives the layers below what they need of the rail. An engine that the server manages starts before
 * the server and needs it as well: the rail's skills decide which of the member's the engine gets.
 */
export function joinRail(config: ServerConfig): Rail {
  const rail = createRail(config);
  config.rail = rail.hooks;
  return rail;
}

async function reconcileAndLog(target: RailTarget, trigger: string) {
  const { config, workspace } = target;
  const { logFailure } = createServerLogger(config);
  const { id } = workspace;
  const about = { "workspace.id": id, "mcp.name": OMBRELAY_CLOUD_MCP_NAME, "mcp.trigger": trigger };
  try {
    if (!(await readRailCandidates(config)).record) return;
    const { reconcilePersistedOmbrelayCloudMcp } = await import("./reconcile.ts");
    const health = await reconcilePersistedOmbrelayCloudMcp(target, trigger, {
      isRegistered: true,
    });
    const { desired, firstFailure } = health;
    if (!desired.present || !firstFailure) return;
    const message = `Cloud MCP ${trigger} reconciliation left connected service tools unavailable for workspace ${id}.`;
    logFailure("warn", message, {
      ...about,
      "mcp.failure.code": firstFailure.code,
      "mcp.failure.stage": firstFailure.stage,
      "mcp.failure.retryable": firstFailure.retryable,
      "mcp.failure.message": firstFailure.message,
    });
  } catch (error) {
    logFailure("error", `Cloud MCP ${trigger} reconciliation crashed for workspace ${id}.`, {
      ...about,
      "mcp.failure.code": "cloud_mcp_reconcile_exception",
      "mcp.failure.message": messageOf(error),
    });
  }
}
