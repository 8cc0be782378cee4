// Prints an HTML file for the engine's PDF tool, through the desktop.
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import type { ServerConfig } from "../core/config/server-config.ts";
import { getPrintPort } from "../core/desktop-slots/print-port.ts";
import { engineChatOf } from "../core/engine-client/chats-of-projects.ts";
import { hasServerToken } from "../core/http/authentication.ts";
import { readJsonObjectBody } from "../core/http/bodies.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import { placesEnv } from "../engine/hosting/places-env.ts";
import type { RouteHandlers } from "./table.ts";

export const createPrintRoutes = ({ config }: { config: ServerConfig }): RouteHandlers => ({
  "POST /app/print": async (context) => {
    const { request } = context;
    // This comes before the look for a port, so another caller gets 403 whether or not the desktop
    // is there.
    if (!hasServerToken(context)) {
      throw new ApiError(403, "forbidden", "Printing answers the app's own engine only.");
    }
    const port = getPrintPort();
    if (!port) {
      const message = "Making a PDF is only available in the Brivane Plenvo app.";
      throw new ApiError(503, "print_unavailable", message);
    }
    const body = await readJsonObjectBody(request);
    // Loaded on demand, after both checks and the body, so a refused request doesn't load the
    // printing code.
    const { printForChat } = await import("../features/print/print-for-chat.ts");
    // The catch covers printForChat alone. A malformed body keeps its own error, while a failed
    // print becomes a 502 with its reason. The request's signal goes along, so that the print can
    // end with the request.
    const outcome = await printForChat(body, request.signal, {
      port,
      chatOf: (chatId, messageId) => engineChatOf(config, chatId, messageId),
      env: placesEnv(config),
    }).catch((error: unknown) => {
      throw new ApiError(502, "print_failed", explainFailure(error));
    });
    return jsonResponse(outcome);
  },
});
