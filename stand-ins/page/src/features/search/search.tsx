// One dialog to find a chat or an action by typing.
import "./search.css";
import MessageCircle from "lucide-react/icons/message-circle";
import Search from "lucide-react/icons/search";
import { useEffect, useState } from "react";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { useStore } from "../../app/store.ts";
import { type FoundChat, hasWords, newestFirst, titleOf } from "../../chats/chat-lists.ts";
import { NavItem, Spinner } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { focusNeighbour } from "../../ui/focus.ts";
import { Empty } from "../../ui/layout.tsx";

/**
 * The limit is used twice: for what is asked of the chat search, and for the joined list. Actions
 * come first in that list, so 3 matching actions leave room for 47 chats.
 */
const MOST_SHOWN = 50;

/**
 * Both actions open the same dialog. They have no icon, and SearchDialog drops actions without
 * one, so the search doesn't offer itself as a result.
 */
export const search: Feature = {
  order: 5,
  sidebarEntries: [SearchEntry],
  actions: [
    { id: "search-chats", title: "Search chats", run: openSearch },
    { id: "all-actions", title: "All actions", run: openSearch },
  ],
  // The listener sits on the window and isn't removed, so `start` must run once per page.
  start(app) {
    window.addEventListener("keydown", (event) => {
      // In a terminal, Ctrl+K is the shell's: it has taken the event by now.
      if (event.key !== "k" || !(event.ctrlKey || event.metaKey) || event.defaultPrevented) return;
      // Keeps the browser from also acting on the shortcut.
      event.preventDefault();
      openSearch(app);
    });
  },
};

/**
 * Opens only when no dialog is up, so pressing the shortcut twice doesn't stack two searches, and
 * it can't cover a question that waits for an answer.
 */
function openSearch({ dialogs }: App) {
  if (dialogs.shown.get().length === 0)
    void dialogs.show((close) => <SearchDialog close={close} />);
}

function SearchEntry() {
  const app = useApp();
  const keys = app.bridge.meta.platform === "darwin" ? "⌘K" : "Ctrl K";
  return (
    <NavItem
      icon={Search}
      trailing={<span className="soft small">{keys}</span>}
      onClick={() => openSearch(app)}
    >
      Search
    </NavItem>
  );
}

/**
 * Actions and chats are brought to one shape, with an id, title, icon, note and `run`, so that the
 * list and `choose` needn't tell them apart. Submitting the dialog takes the first entry.
 */
function SearchDialog({ close }: { close(): void }) {
  const app = useApp();
  const [words, setWords] = useState("");
  const { chats, isSearching } = useFoundChats(words);

  const actions = app
    .slot("actions")
    .filter(({ icon, title }) => icon && hasWords(title, words))
    .map(({ id, title, icon }) => ({ id, title, icon, note: "", run: () => app.run(id) }));
  const found = [
    ...actions,
    ...chats.map((chat) => ({
      id: chat.id,
      title: titleOf(chat),
      icon: MessageCircle,
      note: chat.project.name,
      // `async` makes this return a promise whatever `openChat` gives back, because `choose` calls
      // `catch` on the result.
      run: async () => app.openChat({ projectId: chat.project.id, chatId: chat.id }),
    })),
  ].slice(0, MOST_SHOWN);

  // The entry is undefined when the dialog is submitted with no results; it then stays open.
  function choose(entry: (typeof found)[number] | undefined) {
    if (!entry) return;
    // The dialog goes before the entry runs, so a failure is told as a notice.
    close();
    entry.run().catch(app.notices.fail);
  }

  return (
    <Dialog title="Search" wide onClose={close} onSubmit={() => choose(found[0])}>
      <search className="stack" onKeyDown={(event) => focusNeighbour(event, event.currentTarget)}>
        <input
          aria-label="Search chats and actions"
          placeholder="Search chats and actions…"
          value={words}
          onChange={({ target }) => setWords(target.value)}
        />
        <div className="search-results">
          {found.map((entry) => (
            <NavItem
              key={entry.id}
              icon={entry.icon}
              trailing={<span className="soft small">{entry.note}</span>}
              onClick={() => choose(entry)}
            >
              {entry.title}
            </NavItem>
          ))}
          {found.length === 0 && (
            <Empty>{isSearching ? <Spinner /> : "Nothing has that in its name."}</Empty>
          )}
        </div>
      </search>
    </Dialog>
  );
}

/** The listed chats are found at once, and the older ones as soon as the engine has found them. */
function useFoundChats(words: string) {
  const { chats, projects, notices } = useApp();
  const listed = useStore(chats.byProject);
  // `words` names the search that `found` is the complete answer to. It is missing at the start
  // and while results are still coming in.
  const [older, setOlder] = useState<{ words?: string; found: FoundChat[] }>({ found: [] });
  useEffect(() => {
    const stop = new AbortController();
    const { signal } = stop;
    const show = (found: FoundChat[]) => !signal.aborted && setOlder({ words, found });
    // Early results are stored without `words`, so they show at once while `isSearching` stays
    // true.
    const onFound = (found: FoundChat[]) => !signal.aborted && setOlder({ found });
    chats.search(words, MOST_SHOWN, { signal, onFound }).then(show, (error) => {
      // An empty answer for these words ends the spinner after a failed search.
      show([]);
      notices.fail(error);
    });
    // New words or a closed dialog abort the search, and the `aborted` checks above drop whatever
    // it still delivers.
    return () => stop.abort();
  }, [chats, notices, words]);

  const known = projects.list
    .get()
    .flatMap((project) => (listed[project.id] ?? []).map((chat) => ({ ...chat, project })));
  // A later entry replaces an earlier one with the same id, so the listed copy of a chat wins over
  // the searched one.
  const all = new Map([...older.found, ...known].map((chat) => [chat.id, chat]));
  // After typing on, `older` still holds the answer to the previous words, so everything is
  // matched against the current ones again.
  const found = [...all.values()].filter((chat) =>
    hasWords(`${titleOf(chat)} ${chat.project.name}`, words),
  );
  return { chats: found.sort(newestFirst), isSearching: older.words !== words };
}
