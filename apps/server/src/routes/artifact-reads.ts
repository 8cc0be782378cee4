// The agent's reads of published artifacts. The feature loads at its first use.
import { textOf } from "@ombrelay/foundation/values/texts";
import { isLoopbackAddress } from "../agent/models/gateway.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { createResponse } from "../core/http/answers.ts";
import { requireClientScope } from "../core/http/authentication.ts";
import { readJsonObjectBody } from "../core/http/bodies.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import { REMOTE_ADDRESS_HEADER } from "../core/http/listener.ts";
import type { RouteHandlers } from "./table.ts";

/**
 * Repeated imports give the same module instance, so the route that makes a token and the route
 * that uses it work with the same module state.
 */
const loadReads = () => import("../features/artifacts/reading/member-reads.ts");

export const createArtifactReadRoutes = ({ config }: { config: ServerConfig }): RouteHandlers => ({
  "POST /app/artifacts/read": async (context) => {
    requireClientScope(context, "collaborator");
    const { link } = await readJsonObjectBody(context.request);
    const { readAsMember } = await loadReads();
    // A link that is missing or not text becomes an empty string, which `readAsMember` has to
    // refuse or answer.
    return jsonResponse(await readAsMember(config, textOf(link) ?? ""));
  },

  "POST /app/artifacts/read-token": async (context) => {
    requireClientScope(context, "collaborator");
    const body = await readJsonObjectBody(context.request);
    const { singleUsePath } = await loadReads();
    // The body goes on unchecked, so `singleUsePath` decides whether its chat and link will do.
    return jsonResponse({ path: await singleUsePath(body) });
  },

  "GET /app/artifacts/read-text": async ({ request, url }) => {
    // No client scope is required here, so this address check and the token are what guard the
    // route. It comes first, so a call from elsewhere is turned away before its token is looked
    // at.
    if (!isLoopbackAddress(request.headers.get(REMOTE_ADDRESS_HEADER))) {
      const message = "An artifact is read this way only from the computer it is on.";
      throw new ApiError(403, "loopback_only", message);
    }
    const { textForToken } = await loadReads();
    // Also for a refusal: the engine's fetch drops the body of any other status.
    return createResponse({
      status: 200,
      headers: { "content-type": "text/plain; charset=utf-8", "cache-control": "no-store" },
      content: await textForToken(config, url.searchParams.get("t") ?? ""),
    });
  },
});
