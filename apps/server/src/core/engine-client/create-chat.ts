import { ApiError } from "../http/errors.ts";
import { aboutSilence } from "./advice.ts";
import { buildSession } from "./chats.ts";
import { type EngineClient, unwrapOpencodeResult } from "./client.ts";

/** Creates a chat and, with a prompt, sets it to work. When that fails the chat stays. */
export async function createWorkspaceSession(
  client: EngineClient,
  { title, prompt }: { title: string; prompt?: string },
) {
  const created = await client.session.create({ title });
  const item = buildSession(unwrapOpencodeResult(created, "/session"));
  if (prompt === undefined) return { item, started: false };
  const parts = [{ type: "text" as const, text: prompt }];
  // The engine takes a prompt without a word.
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
