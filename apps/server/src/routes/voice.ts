// The voice mode's session with OpenAI.
import type { SavedVariables } from "../extensions/openai.ts";
import { createOpenAiRealtimeVoiceSession } from "../extensions/voice.ts";
import { readJsonBody } from "../http/bodies.ts";
import { jsonResponse } from "../http/errors.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { env: SavedVariables };

export const createVoiceRoutes = ({ env }: Needs): RouteHandlers => ({
  "POST /voice/realtime/session": async ({ request }) =>
    jsonResponse(await createOpenAiRealtimeVoiceSession(env, await readJsonBody(request))),
});
