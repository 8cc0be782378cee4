// A sub-agent works in a child chat of its own. The member's decisions about folders are recorded
// for the topmost chat and apply to all its descendants.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import type { EngineClient } from "../engine-hooks.ts";

/**
 * Returns a cached lookup of a chat's topmost ancestor. A failed lookup throws and isn't cached.
 */
export function createChatOfCall(client: EngineClient): (chat: string) => Promise<string> {
  const known = new Map<string, Promise<string>>();

  async function find(chat: string): Promise<string> {
    const { data, error } = await client.call("GET", `/session/${encodeURIComponent(chat)}`);
    if (!isRecord(data)) {
      const message =
        "The engine did not say which chat this call belongs to, so this was not done. Try the call once more.";
      throw new Error(message, { cause: error });
    }
    const above = data["parentID"];
    return typeof above === "string" && above ? chatOfCall(above) : chat;
  }

  function chatOfCall(chat: string): Promise<string> {
    const found = known.get(chat) ?? find(chat);
    known.set(chat, found);
    found.catch(() => known.delete(chat));
    return found;
  }
  return chatOfCall;
}
