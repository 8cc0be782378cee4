// What happened in a chat's tabs without a call of its agent. The next tool result reports it.
import { shortened } from "@ombrelay/foundation/values/cut";
import type { AgentsTab } from "./tab.ts";

const LONGEST_WORDS = 200;

type Line = { tab: AgentsTab; text: string };

export type Notices = ReturnType<typeof createNotices>;

export function createNotices() {
  const byChat = new Map<string, Map<string, Line>>();
  return {
    /**
     * A later line about the same topic replaces the earlier, so a page in a loop costs one line.
     */
    tell(tab: AgentsTab, topic: string, text: string) {
      const lines = byChat.get(tab.chatId) ?? new Map<string, Line>();
      byChat.set(tab.chatId, lines.set(topic, { tab, text }));
    },
    isPending: ({ chatId }: AgentsTab, topic: string) => byChat.get(chatId)?.has(topic) ?? false,
    /** Without those about a tab that another agent of the chat is at work in. */
    takeNotices({ id, agent }: { id: string; agent: string }): string[] {
      const lines = byChat.get(id) ?? new Map<string, Line>();
      const due = [...lines].filter(([, { tab }]) => !tab.usedBy || tab.usedBy === agent);
      for (const [topic] of due) lines.delete(topic);
      if (lines.size === 0) byChat.delete(id);
      return due.map(([, { text }]) => text);
    },
    drop: (chatId: string) => void byChat.delete(chatId),
    dropAll: () => byChat.clear(),
  };
}

/** A site chooses its addresses and file names, and could fill the agent's context with one. */
export const inNotice = (words: string) => shortened(words, LONGEST_WORDS);
