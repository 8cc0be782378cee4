// The files that the member attaches to a workspace's chats.
import { plainWrite } from "../core/changes/write-steps.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import { resolveInboxEnabled, resolveInboxMaxBytes } from "./capabilities.ts";
import type { WorkspaceOf } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

/**
 * Both checks run per call: the switch is read anew and the feature module is imported on demand.
 * With the inbox off the throw comes before the import, so callers get the 404 as a rejection of
 * their own async handler.
 */
function enabledInbox() {
  if (resolveInboxEnabled()) return import("../features/attachments/inbox.ts");
  throw new ApiError(404, "inbox_disabled", "Workspace inbox is disabled");
}

export const createInboxRoutes = ({
  workspaceOf,
}: {
  workspaceOf: WorkspaceOf;
}): RouteHandlers => ({
  "GET /workspace/:id/inbox": async (context) => {
    const workspace = await workspaceOf(context);
    // Listing is the one route that answers a disabled inbox with an empty list instead of the
    // 404, and it has to return here, since `enabledInbox` would throw.
    if (!resolveInboxEnabled()) return jsonResponse({ items: [] });
    const { listAttachments } = await enabledInbox();
    return jsonResponse({ items: await listAttachments(workspace) });
  },

  "GET /workspace/:id/inbox/:inboxId": async (context) => {
    const workspace = await workspaceOf(context);
    const { downloadAttachment } = await enabledInbox();
    return downloadAttachment(workspace, context.params["inboxId"] ?? "");
  },

  "POST /workspace/:id/inbox": plainWrite(async (context) => {
    // The switch is checked before the workspace is looked up, so a disabled inbox gives its 404
    // whatever the id is.
    const { uploadAttachment } = await enabledInbox();
    return uploadAttachment(context, await workspaceOf(context), resolveInboxMaxBytes());
  }),

  "DELETE /workspace/:id/inbox/:inboxId": plainWrite(async (context) => {
    const { removeAttachment } = await enabledInbox();
    return removeAttachment(context, await workspaceOf(context), context.params["inboxId"] ?? "");
  }),
});
