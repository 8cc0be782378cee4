// What happened in a chat's tabs without a call of its agent. The next tool result reports it.

const LONGEST_URL = 200;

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

/** A page chooses its addresses, and could fill the agent's context with one. */
export const noticeUrl = (url: string) =>
  url.length > LONGEST_URL ? `${url.slice(0, LONGEST_URL)}…` : url;
