// A sub-agent works in a chat of its own, below the one it works for. What the member decided about
// folders stands with the topmost chat and holds for all below it.
import { isPlainObject } from "@ombrelay/foundation/values/plain-object";
import type { EngineClient } from "../engine-hooks.ts";

/** Answers the topmost chat of a call's own. Fails when the engine doesn't tell, and asks anew then. */
export function createChatOfCall(client: EngineClient): (chat: string) => Promise<string> {
  const known = new Map<string, Promise<string>>();

  async function find(chat: string): Promise<string> {
    const { data, error } = await client.call("GET", `/session/${encodeURIComponent(chat)}`);
    if (!isPlainObject(data)) {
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
