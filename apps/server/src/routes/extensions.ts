// The actions of optional extensions.
import {
  callExperimentalExtensionAction,
  listExperimentalExtensionActions,
} from "../extensions/actions.ts";
import type { SavedVariables } from "../extensions/openai.ts";
import { readJsonBody } from "../http/bodies.ts";
import { ApiError, jsonResponse } from "../http/errors.ts";
import type { ServerConfig } from "../start/server-config.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { config: ServerConfig; env: SavedVariables };

export const createExtensionRoutes = ({ config, env }: Needs): RouteHandlers => ({
  "GET /experimental/extensions/actions": ({ url }) => {
    const actions = listExperimentalExtensionActions(url.searchParams.get("extensionId") ?? "");
    return jsonResponse({ ok: true, schemaVersion: 1, actions });
  },

  // Whether an action needs a server that accepts writes is the action's to say.
  "POST /experimental/extensions/call": async ({ actor, request }) => {
    if (actor?.scope === "viewer") {
      throw new ApiError(403, "forbidden", "Viewer tokens cannot call extension actions");
    }
    const input = await readJsonBody(request);
    return jsonResponse(await callExperimentalExtensionAction(config, env, input));
  },
});
