// A sub-agent works in a chat of its own below the chat that started it.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import type { EngineClient } from "./client.ts";

export const MAX_SUBAGENT_DEPTH = 8;

/**
 * The chat itself, or the nearest one above it, that is wanted; undefined when there is none. Throws
 * when that can't be told.
 */
export async function findChatUpwards(
  client: EngineClient,
  chat: string,
  isWanted: (chat: string) => boolean,
): Promise<string | undefined> {
  let sessionID: string | undefined = chat;
  for (let depth = 0; sessionID; depth += 1) {
    if (depth === MAX_SUBAGENT_DEPTH) {
      throw new Error(`the chat is more than ${MAX_SUBAGENT_DEPTH} chats deep`);
    }
    if (isWanted(sessionID)) return sessionID;
    const { data } = await client.session.get({ sessionID });
    if (!isRecord(data)) throw new Error(`the engine did not give chat ${sessionID}`);
    sessionID = nonBlank(data["parentID"]);
  }
  return undefined;
}
