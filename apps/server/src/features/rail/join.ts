// Joins the rail to the layers below it: the engine's hosting and the skills.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { readRailCandidates } from "../../agent/connectors/rail-address.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { createServerLogger } from "../../core/http/server-log.ts";
import { OMBRELAY_CLOUD_MCP_NAME } from "../../core/state/rail-origin.ts";
import { readOmbrelayConnectSkillCatalogResult } from "./catalogue/catalogue.ts";
import { deliveryOf } from "./delivery.ts";

/**
 * Must run before a lower layer uses `config.rail`. The hooks look up the workspace's delivery on
 * each call, so they hold for workspaces added later too.
 */
export function joinRail(config: ServerConfig): void {
  config.rail = {
    readSkills: () => readOmbrelayConnectSkillCatalogResult(config),
    recordRegistrationPost: (workspace, isAccepted) =>
      deliveryOf(config, workspace).recordRegistrationPost(isAccepted),
    markOmbrelayCloudMcpStale: (workspace) => deliveryOf(config, workspace).markWorkspaceStale(),
    reconcile: (workspace, trigger) => reconcileAndLog(config, workspace, trigger),
  };
}

/**
 * Whatever goes wrong within the `try` ends in the log and not with the caller, so an engine's
 * start or reload doesn't fail because of the rail.
 */
async function reconcileAndLog(config: ServerConfig, workspace: WorkspaceInfo, trigger: string) {
  const { log } = createServerLogger(config);
  const { id } = workspace;
  const about = { "workspace.id": id, "mcp.name": OMBRELAY_CLOUD_MCP_NAME, "mcp.trigger": trigger };
  try {
    // Without a stored record there is nothing to reconcile, and the module below isn't even
    // loaded.
    if (!(await readRailCandidates(config)).record) return;
    // Loaded inside the `try`, so a failure to load is logged like a crash of the reconcile
    // itself.
    const { reconcilePersistedOmbrelayCloudMcp } = await import("./reconcile.ts");
    const health = await reconcilePersistedOmbrelayCloudMcp({ config, workspace }, trigger);
    const { desired, firstFailure } = health;
    // The entry may be gone by the time the report is made. That is no fault, so it stays quiet
    // like a success.
    if (!desired.present || !firstFailure) return;
    const message = `Cloud MCP ${trigger} reconciliation left connected service tools unavailable for workspace ${id}.`;
    log("warn", message, {
      ...about,
      "mcp.failure.code": firstFailure.code,
      "mcp.failure.stage": firstFailure.stage,
      "mcp.failure.retryable": firstFailure.retryable,
      "mcp.failure.message": firstFailure.message,
    });
  } catch (error) {
    log("error", `Cloud MCP ${trigger} reconciliation crashed for workspace ${id}.`, {
      ...about,
      "mcp.failure.code": "cloud_mcp_reconcile_exception",
      "mcp.failure.message": messageOf(error),
    });
  }
}
