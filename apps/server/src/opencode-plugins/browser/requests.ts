// The browser plugin's two requests to the local server.

import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import * as z from "zod";
import type { EngineEvent } from "../engine-hooks.ts";

export type ServerAccess = {
  serverUrl: string | undefined;
  serverToken: string | undefined;
  fetch(url: string, init: RequestInit): Promise<Response>;
};

const turnEnded = z.object({
  type: z.literal("session.status"),
  properties: z.object({ sessionID: z.string(), status: z.object({ type: z.literal("idle") }) }),
});

export const hasServer = ({ serverUrl, serverToken }: ServerAccess) => !!serverUrl && !!serverToken;

/** Returns the desktop's answer. Throws its refusal, which is a sentence for the agent. */
export async function postVerb(
  server: ServerAccess,
  verb: string,
  body: object,
  signal: AbortSignal,
): Promise<unknown> {
  const response = await post(server, `/app/browser/${verb}`, body, signal);
  const text = await response.text();
  const payload = jsonIn(text);
  if (response.ok) return payload;
  throw new Error(
    textOf(fieldsOf(payload)["message"]) ??
      (text || `The built-in browser did not answer (HTTP ${response.status}).`),
  );
}

/** Tells the desktop when a chat's turn has ended, so that the chat's tabs go to the member. */
export const createTurnEndHook =
  (server: ServerAccess) =>
  async ({ event }: { event: EngineEvent }) => {
    // Most events are the pieces of a streamed reply: turn them away before the schema.
    const ended = event.type === "session.status" ? turnEnded.safeParse(event).data : undefined;
    if (!ended || !hasServer(server)) return;
    try {
      const chat = { id: ended.properties.sessionID };
      await (await post(server, "/app/browser-turn-ended", { chat })).text();
    } catch {
      // The server is shutting down, and the tabs go with it.
    }
  };

const post = (server: ServerAccess, path: string, body: object, signal?: AbortSignal) =>
  server.fetch(`${server.serverUrl}${path}`, {
    method: "POST",
    headers: { authorization: `Bearer ${server.serverToken}`, "content-type": "application/json" },
    body: JSON.stringify(body),
    signal,
  });
