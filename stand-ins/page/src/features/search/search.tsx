// One dialog to find a chat or an action by typing.
import "./search.css";
import { MessageCircle, Search } from "lucide-react";
import { useState } from "react";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { useStore } from "../../app/store.ts";
import { titleOf } from "../../chats/chats.ts";
import { NavItem } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { focusNeighbour } from "../../ui/focus.ts";
import { Empty } from "../../ui/layout.tsx";

const MOST_SHOWN = 50;

export const search: Feature = {
  order: 5,
  sidebarEntries: [SearchEntry],
  actions: [
    { id: "search-chats", title: "Search chats", run: openSearch },
    { id: "all-actions", title: "All actions", run: openSearch },
  ],
  start(app) {
    window.addEventListener("keydown", (event) => {
      // In a terminal, Ctrl+K is the shell's: it has taken the event by now.
      if (event.key !== "k" || !(event.ctrlKey || event.metaKey) || event.defaultPrevented) return;
      event.preventDefault();
      openSearch(app);
    });
  },
};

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

function SearchDialog({ close }: { close(): void }) {
  const app = useApp();
  const [words, setWords] = useState("");
  const byProject = useStore(app.chats.byProject);

  const actions = app
    .slot("actions")
    .filter(({ icon }) => icon)
    .map(({ id, title, icon }) => ({ id, title, icon, note: "", run: () => app.run(id) }));
  const chats = app.projects.list.get().flatMap(({ id: projectId, name }) =>
    (byProject[projectId] ?? []).map((chat) => ({
      id: chat.id,
      title: titleOf(chat),
      icon: MessageCircle,
      note: name,
      run: async () => app.openChat({ projectId, chatId: chat.id }),
    })),
  );
  const found = [...actions, ...chats]
    .filter(({ title, note }) =>
      `${title} ${note}`.toLowerCase().includes(words.trim().toLowerCase()),
    )
    .slice(0, MOST_SHOWN);

  function choose(entry: (typeof found)[number] | undefined) {
    if (!entry) return;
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
          {found.length === 0 && <Empty>Nothing has that in its name.</Empty>}
        </div>
      </search>
    </Dialog>
  );
}
