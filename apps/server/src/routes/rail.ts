// The capability rail of one workspace: its health, a new entry, and a fresh connection.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textOf } from "@ombrelay/foundation/values/texts";
import { plainWrite } from "../core/changes/write-steps.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import {
  parseJsonText,
  REQUEST_BODY_MAX_BYTES_CLOUD_MCP,
  readBoundedTextBody,
  readJsonBody,
} from "../core/http/bodies.ts";
import { ApiError, invalidPayload, jsonResponse } from "../core/http/errors.ts";
import type { RouteContext } from "../core/http/routing.ts";
import { OMBRELAY_CLOUD_MCP_NAME } from "../core/state/rail-origin.ts";
import type { ProjectReloads } from "../engine/hosting/project-reloads.ts";
import type { Rail } from "../features/rail/rail.ts";
import type { WorkspaceOf } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

/**
 * Pick narrows the reloads to the one method called here, so anything that has reloadsEnded will
 * do.
 */
type Needs = {
  rail: Rail;
  reloads: Pick<ProjectReloads, "reloadsEnded">;
  workspaceOf: WorkspaceOf;
};

/** The longest that a report waits for a reload, which drops the connection and makes a new one. */
const LONGEST_RELOAD_WAIT_MS = 10_000;

export function createRailRoutes({ rail, reloads, workspaceOf }: Needs): RouteHandlers {
  /** Refuses the other forms of an id that workspace routes usually take. */
  async function exactWorkspaceOf(context: RouteContext) {
    const workspace = await workspaceOf(context);
    // Only spaces around the id are forgiven: " abc " passes for workspace abc, while any other
    // form that workspaceOf could resolve ends in 404.
    if (context.params["id"]?.trim() === workspace.id) return workspace;
    throw new ApiError(404, "workspace_not_found", "Workspace not found");
  }

  /** In the middle of a reload, a rail that works would be reported as broken. */
  const reloaded = (workspace: WorkspaceInfo) =>
    firstOf(
      reloads.reloadsEnded(workspace).then(async (reload) => {
        // The end of the reload isn't enough, because the rail has to settle after it. The reload
        // itself is handed back so that two calls can be compared to see whether another one came
        // in between.
        await rail.settled(workspace);
        return reload;
      }),
      { ms: LONGEST_RELOAD_WAIT_MS },
    );

  return {
    "GET /workspace/:id/mcp/brivane-cloud/health": async (context) => {
      const workspace = await exactWorkspaceOf(context);
      const query = Object.fromEntries(context.url.searchParams);
      // "1", "true" and "TRUE" turn the probe on; "yes", an empty value or no value leave it off.
      const probe = /^(1|true)$/i.test(query["probe"] ?? "");
      // Read before the import and the wait, so a provider without a model is refused at once.
      const providerModel = providerModelOf(query);
      const { readOmbrelayCloudMcpHealth } = await import("../features/rail/health/report.ts");
      // A function, not a value, since the report may have to be read twice.
      const read = () =>
        readOmbrelayCloudMcpHealth({ ...rail.targetOf(workspace), providerModel, probe });
      // The report counts only if the same reload is the latest before and after it. If they
      // differ, the first report may describe a connection that was dropped meanwhile, so it is
      // read once more. That second report is sent without another comparison, which keeps a
      // request to two reads at most.
      const before = await reloaded(workspace);
      const health = await read();
      const isCurrent = before === (await reloaded(workspace));
      return jsonResponse(isCurrent ? health : await read());
    },

    "POST /workspace/:id/mcp/brivane-cloud/engine-refresh": plainWrite(async (context) => {
      const workspace = await exactWorkspaceOf(context);
      const text = await readBoundedTextBody(context.request, REQUEST_BODY_MAX_BYTES_CLOUD_MCP);
      // An empty or blank body is read as {}, so a refresh can be asked for without sending
      // anything.
      const { body, providerModel } = checked(parseJsonText(text.trim() || "{}"), workspace);
      const { refreshOmbrelayCloudMcpEngine } = await import("../features/rail/reconcile.ts");
      const target = { ...rail.targetOf(workspace), providerModel };
      return refreshOmbrelayCloudMcpEngine(target, textOf(body.trigger));
    }),

    "POST /workspace/:id/mcp/brivane-cloud/reconcile": plainWrite(async (context) => {
      const workspace = await exactWorkspaceOf(context);
      const { body, providerModel } = checked(await readJsonBody(context.request), workspace);
      const { reconcileOmbrelayCloudMcp } = await import("../features/rail/reconcile.ts");
      return reconcileOmbrelayCloudMcp({ ...rail.targetOf(workspace), providerModel }, body);
    }),
  };
}

/**
 * Both POST routes pass their body through here, so they refuse the same mismatches before the
 * rail's code is loaded.
 */
function checked(body: unknown, { id }: WorkspaceInfo) {
  if (!isRecord(body)) throw invalidPayload("JSON object body is required");
  // A field that gives no text falls back to the wanted value and so passes: {} is accepted. For
  // workspace abc, " abc " passes too, and "xyz" is refused.
  const differs = (given: unknown, wanted: string) => (textOf(given)?.trim() ?? wanted) !== wanted;
  if (differs(body.workspaceId, id)) {
    throw new ApiError(400, "workspace_id_mismatch", "workspaceId must match the route workspace");
  }
  if (differs(body.name, OMBRELAY_CLOUD_MCP_NAME)) {
    const message = "Only brivane-cloud can be reconciled by this endpoint";
    throw new ApiError(400, "invalid_mcp_name", message);
  }
  // The top level wins, and context is looked at only when the top level has neither field. Half a
  // pair at the top level throws before that.
  return { body, providerModel: providerModelOf(body) ?? providerModelOf(fieldsOf(body.context)) };
}

/**
 * Gives a full pair or undefined, never half of one: { provider: "p" } throws, and so does a blank
 * model beside it, because nonBlank treats that as not given.
 */
function providerModelOf(fields: Record<string, unknown>) {
  const provider = nonBlank(fields.provider);
  const model = nonBlank(fields.model);
  if (provider && model) return { provider, model };
  if (provider || model) throw invalidPayload("provider and model must be supplied together");
  return undefined;
}
