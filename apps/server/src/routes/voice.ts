// The voice mode's session with OpenAI.

import { readJsonBody } from "../core/http/bodies.ts";
import { jsonResponse } from "../core/http/errors.ts";
import type { SavedVariables } from "../features/extensions/openai.ts";
import { createOpenAiRealtimeVoiceSession } from "../features/extensions/voice.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { env: SavedVariables };

/**
 * The parsed body is handed on as it came, so what it may hold is up to
 * `createOpenAiRealtimeVoiceSession`. If either call rejects, the error passes to the handler's
 * caller.
 */
export const createVoiceRoutes = ({ env }: Needs): RouteHandlers => ({
  "POST /voice/realtime/session": async ({ request }) =>
    jsonResponse(await createOpenAiRealtimeVoiceSession(env, await readJsonBody(request))),
});
