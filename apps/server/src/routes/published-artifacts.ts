// Publishing pages, and what the organisation allows the agent. The feature loads at its first use.
import type { ServerConfig } from "../core/config/server-config.ts";
import { isMemberRequest } from "../core/desktop-slots/member-request.ts";
import { createResponse } from "../core/http/answers.ts";
import { requireClientScope } from "../core/http/authentication.ts";
import { readJsonObjectBody } from "../core/http/bodies.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import type { RouteContext } from "../core/http/routing.ts";
import { readStoredOrgControls } from "../core/state/app-rows.ts";
import { orgControlRefusals } from "../core/state/organisation-controls.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { config: ServerConfig };

/**
 * Publish and withdraw take the same two facts from a request: whether it counts as the member's,
 * and its abort signal, so that their work can be tied to the request that asked for it.
 */
const callerOf = ({ request }: RouteContext) => ({
  byMember: isMemberRequest(request),
  signal: request.signal,
});
/**
 * A request without a path gives an empty string, so the badge and preview code gets a string in
 * either case.
 */
const pathOf = ({ url }: RouteContext) => url.searchParams.get("path") ?? "";

export const createPublishedArtifactRoutes = ({ config }: Needs): RouteHandlers => ({
  "POST /app/artifacts/publish": async (context) => {
    // The scope is checked before the body is read and before the feature is imported, so a
    // refused caller causes neither.
    requireClientScope(context, "collaborator");
    const body = await readJsonObjectBody(context.request);
    // A static import would load the feature together with the route table. The runtime keeps the
    // module after the first import, so later requests don't evaluate it again.
    const { publishArtifact } = await import("../features/artifacts/publish.ts");
    return jsonResponse(await publishArtifact(config, body, callerOf(context)), 201);
  },

  "POST /app/artifacts/withdraw": async (context) => {
    requireClientScope(context, "collaborator");
    const body = await readJsonObjectBody(context.request);
    const { withdrawArtifact } = await import("../features/artifacts/withdraw.ts");
    return jsonResponse(await withdrawArtifact(config, body, callerOf(context)));
  },

  "POST /app/artifacts/approvals": async (context) => {
    requireClientScope(context, "collaborator");
    // The collaborator scope isn't enough here. Publish and withdraw let other callers through and
    // pass on byMember, but an approval from such a caller ends in 403 before its body is read.
    if (!isMemberRequest(context.request)) {
      const message = "Only the desktop's own window can approve a publish or a withdraw.";
      throw new ApiError(403, "forbidden", message);
    }
    const body = await readJsonObjectBody(context.request);
    const { recordApproval } = await import("../features/artifacts/approvals.ts");
    // The 204 has no body to carry an error, so the record must be finished first; a failure
    // rejects here and no success is sent.
    await recordApproval(body);
    return createResponse({ status: 204 });
  },

  "GET /app/model": async () => {
    const { organisationModel } = await import("../features/artifacts/refresh.ts");
    return jsonResponse({ model: await organisationModel() });
  },

  "POST /app/artifacts/capability/refresh": async (context) => {
    requireClientScope(context, "collaborator");
    const { refreshCapabilities } = await import("../features/artifacts/refresh.ts");
    return jsonResponse(await refreshCapabilities(config, context.reloadEvents));
  },

  "GET /app/org-controls": async (context) => {
    requireClientScope(context, "viewer");
    // The stored controls are read again for each request, and what is sent is the list of
    // refusals derived from them, not the controls themselves.
    return jsonResponse({ refusals: orgControlRefusals(await readStoredOrgControls(config)) });
  },

  "GET /app/artifacts/published": async (context) => {
    requireClientScope(context, "viewer");
    const { publishBadge } = await import("../features/artifacts/badge.ts");
    return jsonResponse(await publishBadge(config, pathOf(context)));
  },

  "GET /app/artifacts/preview": async (context) => {
    requireClientScope(context, "viewer");
    const { previewComponent } = await import("../features/artifacts/badge.ts");
    return jsonResponse({ html: await previewComponent(config, pathOf(context)) });
  },
});
