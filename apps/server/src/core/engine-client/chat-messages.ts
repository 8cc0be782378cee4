// A chat's messages as the engine lists them.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";

type Fields = Record<string, unknown>;

export type ChatMessage = { info: Fields; parts: Fields[] };

/** The well-formed messages of the engine's response; none when it is no list. */
export function chatMessages(data: unknown): ChatMessage[] {
  if (!Array.isArray(data)) return [];
  return data.flatMap((item) => {
    const { info, parts } = fieldsOf(item);
    if (!isRecord(info) || !Array.isArray(parts)) return [];
    return [{ info, parts: parts.filter(isRecord) }];
  });
}

/** Whether it is a user message that the app sent and the member never wrote. */
export const isHidden = ({ info, parts }: ChatMessage): boolean =>
  info["role"] === "user" &&
  parts.length > 0 &&
  parts.every(({ type, synthetic }) => type === "text" && synthetic === true);

/** Whether it is a hidden message whose text begins with the mark. */
export const isHiddenWith = (mark: string, message: ChatMessage): boolean =>
  isHidden(message) &&
  message.parts.some(({ text }) => typeof text === "string" && text.startsWith(mark));

export type MessageTarget = {
  agent?: string;
  model?: { providerID: string; modelID: string };
  /** What the agent was told with it, such as that nobody is there to answer. */
  system?: string;
};

/** What holds for the member's last message, and so for a hidden one after it. */
export function memberTarget(messages: readonly ChatMessage[]): MessageTarget {
  const last = messages.findLast(
    (message) => message.info["role"] === "user" && !isHidden(message),
  );
  const agent = nonBlank(last?.info["agent"]);
  const system = nonBlank(last?.info["system"]);
  const model = fieldsOf(last?.info["model"]);
  const [providerID, modelID] = [nonBlank(model["providerID"]), nonBlank(model["modelID"])];
  return {
    ...(agent && { agent }),
    ...(providerID && modelID && { model: { providerID, modelID } }),
    ...(system && { system }),
  };
}
