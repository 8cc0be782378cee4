// What the member sees of a project's inbox.

export type InboxItem = {
  id: string;
  path: string;
  name: string;
  size: number;
  updatedAt: number;
};
/** One attached file, or with `chatId` the copies of all files that the chat keeps for the agent. */
export type Entry = { chatId?: string | undefined; items: InboxItem[] };

/** The app's text copies and lists lie beside the chats' folders, and aren't shown. */
const CHAT_FOLDER = /^chat-attachments\/(?![0-9a-f]{64}\/)([^/]+)\//;

export function entriesOf(items: InboxItem[]): Entry[] {
  const shown = items.filter(
    ({ path }) => CHAT_FOLDER.test(path) || !path.startsWith("chat-attachments/"),
  );
  const entries = Map.groupBy(shown, ({ id, path }) => CHAT_FOLDER.exec(path)?.[0] ?? id);
  return [...entries.values()].map((items) => ({
    chatId: CHAT_FOLDER.exec(items[0]!.path)?.[1],
    items,
  }));
}
