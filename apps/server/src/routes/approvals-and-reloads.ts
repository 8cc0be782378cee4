// What the window polls for: changes that need an engine reload, and writes waiting for approval.

import { noticeSkillsFolderChange } from "../agent/skills/folder-watch.ts";
import { auditChange } from "../core/changes/write-steps.ts";
import { requireClientScope } from "../core/http/authentication.ts";
import { readJsonObjectBody } from "../core/http/bodies.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import type { ReloadEngine, WorkspaceOf } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { workspaceOf: WorkspaceOf; reloadEngine: ReloadEngine };

export const createApprovalAndReloadRoutes = ({
  workspaceOf,
  reloadEngine,
}: Needs): RouteHandlers => ({
  "GET /workspace/:id/events": async (context) => {
    const { id } = await workspaceOf(context);
    const { config, reloadEvents, url } = context;
    // A new window starts from the cursor of its first response, which must include earlier
    // changes.
    if (url.searchParams.get("check") === "skills") {
      await noticeSkillsFolderChange(config, reloadEvents);
    }
    const since = url.searchParams.get("since");
    return jsonResponse({
      items: reloadEvents.list(id, since ? Number(since) : undefined),
      cursor: reloadEvents.cursor(),
      workspaceId: id,
      disabled: false,
    });
  },

  // It changes no setting, so it needs neither a writable server nor an approval.
  "POST /workspace/:id/engine/reload": async (context) => {
    const workspace = await workspaceOf(context);
    requireClientScope(context, "collaborator");
    await reloadEngine(workspace);
    await auditChange(context, workspace, {
      action: "engine.reload",
      target: workspace.baseUrl || "opencode",
      summary: "Reloaded workspace engine",
    });
    return jsonResponse({ ok: true, reloadedAt: Date.now() });
  },

  "GET /approvals": ({ approvals }) => jsonResponse({ items: approvals.list() }),

  "POST /approvals/:id": async ({ approvals, request, params }) => {
    const { reply } = await readJsonObjectBody(request);
    const decided = approvals.respond(params["id"] ?? "", reply === "allow" ? "allow" : "deny");
    if (!decided) throw new ApiError(404, "approval_not_found", "Approval request not found");
    return jsonResponse({ ok: true, allowed: decided.allowed });
  },
});
