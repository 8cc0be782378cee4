// A chat's messages as the engine's events change them.
import type { EngineError, EngineEvent, Message } from "../clients/engine-types.ts";

export type Transcript = {
  messages: Message[];
  /** Whether the chat has messages before these. */
  hasOlder?: boolean | undefined;
  /** Why the last turn failed. A failure before the model was called is in no message. */
  error?: EngineError | undefined;
};

/** Messages that the event doesn't touch stay the same objects, so they aren't drawn again. */
export function applyEvent(transcript: Transcript, { type, properties }: EngineEvent): Transcript {
  const { messages } = transcript;
  if (type === "session.error") return { ...transcript, error: properties.error };
  if (type === "message.updated") {
    const { info } = properties;
    const parts = messages.find((one) => one.info.id === info.id)?.parts ?? [];
    const error = info.role === "user" ? undefined : transcript.error;
    const changed = put(messages, { info, parts }, (one) => one.info.id);
    return { ...transcript, messages: changed, error };
  }
  if (type === "message.part.updated") {
    const { part } = properties;
    const { messageID: id, sessionID } = part;
    const { info, parts } = messages.find((one) => one.info.id === id) ?? {
      info: { id, sessionID, role: "assistant" },
      parts: [],
    };
    const message = { info, parts: put(parts, part, (one) => one.id) };
    return { ...transcript, messages: put(messages, message, (one) => one.info.id) };
  }
  return transcript;
}

/** Adds the item, or replaces the one with its id. */
export function put<Item>(items: Item[], item: Item, idOf: (item: Item) => string) {
  const at = items.findLastIndex((one) => idOf(one) === idOf(item));
  return at < 0 ? [...items, item] : items.with(at, item);
}
