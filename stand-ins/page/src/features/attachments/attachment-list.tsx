// The files that were attached to a project's chats. They are kept until the member removes them.
import Paperclip from "lucide-react/icons/paperclip";
import { useState } from "react";
import { useApp } from "../../app/context.ts";
import { useLoad, useProject } from "../../app/hooks.ts";
import { titleOf } from "../../chats/chat-lists.ts";
import { Button } from "../../ui/button.tsx";
import { confirm } from "../../ui/dialog.tsx";
import { Loaded } from "../../ui/errors.tsx";
import { Empty, Row, Rows } from "../../ui/layout.tsx";
import { sizeInWords } from "../connectors/approval.tsx";
import { useRefresh } from "../files/file-tabs.ts";
import { entriesOf, type InboxItem } from "./entries.ts";

/**
 * Entries shown at first, and added with each "Show more". With 250 entries the list shows 100,
 * 200, then all of them, and the button goes away once the limit reaches the count.
 */
const PAGE = 100;

export function AttachmentList({ shown }: { shown: boolean }) {
  const app = useApp();
  // The empty string stands for no project; the load below then gives an empty list without asking
  // the server.
  const projectId = useProject()?.id ?? "";
  const [limit, setLimit] = useState(PAGE);
  const list = useLoad(async () => {
    if (!projectId) return [];
    const { items } = await app.server.askIn<{ items: InboxItem[] }>(projectId, "GET /inbox");
    // The server's flat items become entries, each with its items and perhaps the chat that holds
    // them as copies. A row and its Remove button act on a whole entry.
    return entriesOf(items);
  }, projectId);
  useRefresh(shown, list.reload);

  // Deletes the entry's items one after another once the member agrees. If one fails, the rest are
  // left and the error goes on to the caller, but the list is reloaded in either case, as some
  // items may already be gone.
  async function remove(name: string, items: InboxItem[], text: string) {
    const ask = { title: `Remove ${name}?`, text, action: "Remove", danger: true };
    if (!(await confirm(app, ask))) return;
    try {
      for (const { id } of items) await app.server.askIn(projectId, `DELETE /inbox/${id}`);
    } finally {
      await list.reload();
    }
  }

  // An entry without a chat is named by its files, and one with a chat is named as that chat's
  // copies. The warnings differ too, because deleting copies doesn't last while the chat can bring
  // them back.
  const describe = (chatId: string | undefined, items: InboxItem[]) => {
    const names = items.map(({ name }) => name).join(", ");
    if (!chatId) {
      return {
        names,
        what: names,
        text: "Chats keep their own copies, which are listed here too.",
      };
    }
    // The chat may no longer be found, and its copies must still have a name that the member can
    // act on.
    const chat = app.chats.find(chatId);
    const what = `the copies of ${chat ? `"${titleOf(chat)}"` : "an older or deleted chat"}`;
    const text = `To keep the agent from reading ${names} again, delete the chat, too: its next message would bring the copies back.`;
    return { names, what, text };
  };

  return (
    <Loaded load={list}>
      {(entries) =>
        entries.length === 0 ? (
          <Empty icon={Paperclip}>What you attach to the project's chats is listed here.</Empty>
        ) : (
          <section className="files-view" aria-label="Attachments">
            <Rows>
              {entries.slice(0, limit).map(({ chatId, items }) => {
                // The same "what" names the entry in the button's label and in the question that
                // remove asks.
                const { names, what, text } = describe(chatId, items);
                // The size is the sum over the entry, while the date and the row's key come from
                // its first item. An entry must therefore hold at least one item.
                const size = sizeInWords(items.reduce((sum, item) => sum + item.size, 0));
                const date = new Date(items[0]!.updatedAt).toLocaleDateString();
                return (
                  <Row
                    key={items[0]!.id}
                    icon={Paperclip}
                    title={names}
                    description={`${date}, ${size}${chatId ? `, ${what}` : ""}`}
                  >
                    <Button aria-label={`Remove ${what}`} onClick={() => remove(what, items, text)}>
                      Remove
                    </Button>
                  </Row>
                );
              })}
            </Rows>
            {entries.length > limit && (
              <Button onClick={() => setLimit(limit + PAGE)}>Show more</Button>
            )}
          </section>
        )
      }
    </Loaded>
  );
}
