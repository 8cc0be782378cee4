// When a chat goes idle, a feature may make the agent go on with a hidden message.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { findProjectOfFolder } from "@ombrelay/foundation/workspaces/ids";
import { chatMessages, memberTarget } from "../../core/engine-client/chat-messages.ts";
import { nextContinuation } from "../../core/engine-client/cut-replies.ts";
import { callLocalServer, projectIdOf } from "../loopback-call.ts";
import type { PresentContext, PresentFeature } from "./feature.ts";

/** Returns the function to call for an idle chat. It sends at most one message and never throws. */
export function createFollowUps(
  { client, directory, env }: PresentContext,
  features: readonly PresentFeature[],
): (chat: string) => Promise<void> {
  /** By chat: the last reply that was followed up. The engine may report one idle moment twice. */
  const followedUp = new Map<string, unknown>();

  async function read(path: string) {
    const { data, error } = await client.call("GET", path);
    if (error) throw new Error(`GET ${path} failed`, { cause: error });
    return data;
  }

  async function send(chat: string): Promise<void> {
    const path = `/session/${encodeURIComponent(chat)}`;
    const { directory: folder, parentID, time } = fieldsOf(await read(path));
    // An idle sub-agent has handed in its result: nobody would read what it added.
    if (parentID) return;
    // The plugins of other folders may hear of the chat, too, and would each send it on.
    const isNamedOtherwise = typeof folder === "string" && folder !== directory;
    if (isNamedOtherwise && !(await findProjectOfFolder([{ path: directory }], folder))) return;
    // The member has put it away, perhaps while its agent was at work.
    if (fieldsOf(time)["archived"]) return;
    const messages = chatMessages(await read(`${path}/message`));
    const text = features.map(({ followUp }) => followUp?.(messages)).find(Boolean);
    const reply = messages.at(-1)?.info["id"];
    if (!text || followedUp.get(chat) === reply) return;
    followedUp.set(chat, reply);
    const parts = [{ type: "text", text, synthetic: true }];
    // Like the member's messages, it waits at the local server until the project has read changed
    // settings. Sent to the engine directly, it would be cut off by a reload that begins just now.
    await callLocalServer(
      `/workspace/${await projectIdOf(directory, { env })}/opencode${path}/prompt_async`,
      { env, body: { ...memberTarget(messages), parts } },
    );
  }

  return (chat) =>
    send(chat).catch((error: unknown) => {
      console.warn(`[ombrelay-present] could not follow up on chat ${chat}`, error);
    });
}

export const createCutReplies = (): PresentFeature => ({ followUp: nextContinuation });
