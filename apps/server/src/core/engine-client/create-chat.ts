import { ApiError } from "../http/errors.ts";
import { aboutSilence } from "./advice.ts";
import { buildSession } from "./chats.ts";
import { type EngineClient, unwrapOpencodeResult } from "./client.ts";

/** Creates a chat and sends the prompt, if there is one. The chat is kept when sending fails. */
export async function createWorkspaceSession(
  client: EngineClient,
  { title, prompt }: { title: string; prompt?: string },
) {
  const created = await client.session.create({ title });
  const item = buildSession(unwrapOpencodeResult(created, "/session"));
  if (prompt === undefined) return { item, started: false };
  const parts = [{ type: "text" as const, text: prompt }];
  // The engine accepts a prompt with an empty response.
  const asked = await client.session.promptAsync({ sessionID: item.id, parts });
  const { error, response, engine } = asked;
  if (error === undefined) return { item, started: true };
  throw new ApiError(502, "opencode_request_failed", "OpenCode request failed", {
    status: response?.status,
    body: error instanceof Error ? error.message : error,
    path: `/session/${item.id}/prompt_async`,
    ...(!response && aboutSilence(engine)),
  });
}
