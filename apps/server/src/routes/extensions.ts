// The actions of optional extensions.

import type { ServerConfig } from "../core/config/server-config.ts";
import { readJsonBody } from "../core/http/bodies.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import {
  callExperimentalExtensionAction,
  listExperimentalExtensionActions,
} from "../features/extensions/actions.ts";
import type { SavedVariables } from "../features/extensions/openai.ts";
import type { RouteHandlers } from "./table.ts";

/**
 * The two services that the actions work with; the routes pass them on and keep no state.
 */
type Needs = { config: ServerConfig; env: SavedVariables };

export const createExtensionRoutes = ({ config, env }: Needs): RouteHandlers => ({
  "GET /experimental/extensions/actions": ({ url }) => {
    // A request without an extensionId asks with an empty text instead of being refused.
    const actions = listExperimentalExtensionActions(url.searchParams.get("extensionId") ?? "");
    return jsonResponse({ ok: true, schemaVersion: 1, actions });
  },

  // Each action decides for itself whether it needs a writable server.
  "POST /experimental/extensions/call": async ({ actor, request }) => {
    // Turned away before the body is read, so a viewer gets 403 even if the body is malformed.
    if (actor?.scope === "viewer") {
      throw new ApiError(403, "forbidden", "Viewer tokens cannot call extension actions");
    }
    const input = await readJsonBody(request);
    // The body goes on as it was parsed, so checking its fields is up to the called function.
    return jsonResponse(await callExperimentalExtensionAction(config, env, input));
  },
});
