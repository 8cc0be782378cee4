import { byId, make } from "./elements.ts";
import { type Entry, NO_MESSAGES } from "./messages.ts";

let shown: Entry[] = [];

export const addEntry = (entry: Entry): void =>
  showEntries([...shown.filter((other) => other !== NO_MESSAGES), entry]);

/**
 * Updates the log to show these entries. Existing text is kept and a growing reply only gets its
 * new words, so that a selection survives and a screen reader doesn't start over.
 */
export function showEntries(entries: Entry[]): void {
  const log = byId("chat-log");
  entries.forEach(({ role, content }, index) => {
    const old = shown[index];
    const row = log.children[index];
    if (row && old?.role === role && content.startsWith(old.content)) {
      if (content !== old.content) row.lastElementChild?.append(content.slice(old.content.length));
      return;
    }
    const entry = make("div", "entry", make("p", "role", role), make("p", "content", content));
    entry.dataset["role"] = role;
    if (row) row.replaceWith(entry);
    else log.append(entry);
  });
  while (log.childElementCount > entries.length) log.lastElementChild?.remove();
  shown = entries;
  log.scrollTop = log.scrollHeight;
}
