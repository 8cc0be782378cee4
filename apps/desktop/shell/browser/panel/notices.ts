// What happened in a chat's tabs without a call of its agent. The next tool result reports it.
import { cutAt } from "@ombrelay/foundation/values/cut";

const LONGEST_WORDS = 200;

export type Notices = ReturnType<typeof createNotices>;

export function createNotices() {
  const byChat = new Map<string, Map<string, string>>();
  return {
    /**
     * A later line about the same topic replaces the earlier, so a page in a loop costs one line.
     */
    tell(chatId: string, topic: string, line: string) {
      byChat.set(chatId, (byChat.get(chatId) ?? new Map()).set(topic, line));
    },
    isPending: (chatId: string, topic: string) => byChat.get(chatId)?.has(topic) ?? false,
    takeNotices(chatId: string): string[] {
      const lines = [...(byChat.get(chatId)?.values() ?? [])];
      byChat.delete(chatId);
      return lines;
    },
    drop: (chatId: string) => void byChat.delete(chatId),
    dropAll: () => byChat.clear(),
  };
}

/** A site chooses its addresses and file names, and could fill the agent's context with one. */
export const inNotice = (words: string) =>
  words.length > LONGEST_WORDS ? `${cutAt(words, LONGEST_WORDS)}…` : words;
