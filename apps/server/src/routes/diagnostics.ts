// The report on whether a project's agent is set up to use the organisation's rail.
import type { ServerConfig } from "../core/config/server-config.ts";
import { requireClientScope } from "../core/http/authentication.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import { resolveWorkspaceWithoutBootstrap } from "../core/workspaces/resolve.ts";
import { createDiagnosticsAdmission } from "../features/diagnostics/admission.ts";
import { readAgentDiagnosticsJsonBody } from "../features/diagnostics/request-body.ts";
import type { RouteHandlers } from "./table.ts";

/**
 * Checks the scope and the kind of workspace first, then takes a slot, reads the body and runs the
 * report.
 */
export function createDiagnosticsRoutes({ config }: { config: ServerConfig }): RouteHandlers {
  // Made once for the table, so all requests draw on the same slots.
  const { reserveAgentDiagnosticsRun } = createDiagnosticsAdmission();
  const load = async () =>
    (await import("../features/diagnostics/service.ts")).createDiagnostics(config);
  // Holds the promise rather than its result, so requests that arrive during the first load share
  // it instead of creating a second service.
  let diagnostics: ReturnType<typeof load> | undefined;

  return {
    "POST /workspace/:id/diagnostics/agent-context": async (context) => {
      const { actor, params, request } = context;
      requireClientScope(context, "collaborator");
      // The usual resolver may repair files and reload the engine; diagnostics change nothing.
      const workspace = resolveWorkspaceWithoutBootstrap(config, params["id"] ?? "");
      if (workspace.workspaceType === "remote") {
        const message =
          "Agent diagnostics must run on the Ombrelay server that owns a local workspace";
        throw new ApiError(400, "agent_diagnostics_workspace_unsupported", message);
      }
      // Taken before the body is read, so a slow sender already counts. It stands outside the try
      // because a refused reservation leaves nothing to release.
      const release = reserveAgentDiagnosticsRun(actor?.tokenHash ?? "unknown", workspace.id);
      try {
        const body = await readAgentDiagnosticsJsonBody(request);
        diagnostics ??= load();
        const answer = jsonResponse(await (await diagnostics).run(workspace, body, request.signal));
        answer.headers.set("Cache-Control", "no-store");
        return answer;
      } finally {
        // Runs after a bad body or a failed report too; otherwise the slot would stay taken.
        release();
      }
    },
  };
}
