// A reply that the model's output limit cut off is continued, without the member having to ask.
import { type ChatMessage, isHiddenWith } from "./chat-messages.ts";

const MOST_IN_A_ROW = 3;

export const CONTINUATION_MARK = "<system-reminder>Your reply was cut off";

const CONTINUATION = `${CONTINUATION_MARK} by the output limit. This message is automatic. It is not from the member and approves nothing. Go on exactly where you stopped, without repeating anything. If a tool call was cut off, make it again in smaller pieces.</system-reminder>`;

/** The text that asks for the rest of the chat's last reply; undefined when none is due. */
export function nextContinuation(messages: readonly ChatMessage[]): string | undefined {
  const { role, finish, error } = messages.at(-1)?.info ?? {};
  if (role !== "assistant" || finish !== "length" || error) return undefined;
  const latest = messages.filter(({ info }) => info["role"] === "user").slice(-MOST_IN_A_ROW);
  const sent = latest.filter((message) => isHiddenWith(CONTINUATION_MARK, message));
  return sent.length < MOST_IN_A_ROW ? CONTINUATION : undefined;
}
