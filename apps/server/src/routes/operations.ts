// What the window polls: the changes that its engine must reload to see, and the writes that wait to
// be allowed.
import { ensurePlainObject, readJsonBody } from "../http/bodies.ts";
import { ApiError, jsonResponse } from "../http/errors.ts";
import type { WorkspaceOf } from "./create-routes.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { workspaceOf: WorkspaceOf };

export const createOperationRoutes = ({ workspaceOf }: Needs): RouteHandlers => ({
  "GET /workspace/:id/events": async (context) => {
    const { id } = await workspaceOf(context);
    const { reloadEvents, url } = context;
    // A missing or empty `since` asks without a starting point, while "0" is a non-empty text and
    // is passed on as the number 0.
    const since = url.searchParams.get("since");
    // The list and the cursor are taken with no await between them, so no event can come in after
    // the one and before the other.
    return jsonResponse({
      items: reloadEvents.list(id, since ? Number(since) : undefined),
      cursor: reloadEvents.cursor(),
      workspaceId: id,
      disabled: false,
    });
  },

  "GET /approvals": ({ approvals }) => jsonResponse({ items: approvals.list() }),

  "POST /approvals/:id": async ({ approvals, request, params }) => {
    const { reply } = ensurePlainObject(await readJsonBody(request));
    // Only the exact text "allow" allows. A missing or misspelt reply denies.
    const decided = approvals.respond(params["id"] ?? "", reply === "allow" ? "allow" : "deny");
    if (!decided) throw new ApiError(404, "approval_not_found", "Approval request not found");
    return jsonResponse({ ok: true, allowed: decided.allowed });
  },
});
