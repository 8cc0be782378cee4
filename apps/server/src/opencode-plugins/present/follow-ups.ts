// When a chat goes idle, a feature may make the agent go on with a hidden message.
import { chatMessages, memberTarget } from "./chat-messages.ts";
import type { PresentContext, PresentFeature } from "./feature.ts";

/** Returns the function to call for an idle chat. It sends at most one message and never throws. */
export function createFollowUps(
  { client, chatOfCall }: Pick<PresentContext, "client" | "chatOfCall">,
  features: readonly PresentFeature[],
): (chat: string) => Promise<void> {
  /** By chat: the last reply that was followed up. The engine may report one idle moment twice. */
  const followedUp = new Map<string, unknown>();

  async function call(method: string, path: string, body?: unknown) {
    const { data, error } = await client.call(method, path, { body });
    if (error) throw new Error(`${method} ${path} failed`, { cause: error });
    return data;
  }

  async function send(chat: string): Promise<void> {
    // An idle sub-agent has handed in its result: nobody would read what it added.
    if ((await chatOfCall(chat)) !== chat) return;
    const path = `/session/${encodeURIComponent(chat)}`;
    const messages = chatMessages(await call("GET", `${path}/message`));
    const text = features.map(({ followUp }) => followUp?.(messages)).find(Boolean);
    const reply = messages.at(-1)?.info["id"];
    if (!text || followedUp.get(chat) === reply) return;
    followedUp.set(chat, reply);
    const parts = [{ type: "text", text, synthetic: true }];
    await call("POST", `${path}/prompt_async`, { ...memberTarget(messages), parts });
  }

  return (chat) =>
    send(chat).catch((error: unknown) => {
      console.warn(`[ombrelay-present] could not follow up on chat ${chat}`, error);
    });
}
