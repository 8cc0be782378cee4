// What the member is about to send. Each chat keeps its draft while another one is shown.
import type { Place } from "../app/routes.ts";
import { createStore } from "../app/store.ts";
import type { PromptPart } from "../clients/engine-types.ts";

/** Something that goes with the message, such as an attached file. The composer shows its chip. */
export type DraftItem = {
  id: string;
  label: string;
  /** A message waits for its pending items, and goes without the failed ones. */
  state: "pending" | "ready" | "failed";
  note?: string;
  parts: PromptPart[];
  /** The member took the item out. */
  onRemove?(): unknown;
};

export type Draft = ReturnType<typeof createDraft>;

function createDraft() {
  const text = createStore("");
  const items = createStore<DraftItem[]>([]);
  return {
    text,
    items,
    /** Further fields of the prompt, such as `model`. They stay from one message to the next. */
    options: createStore<Record<string, unknown>>({}),
    /** Adds the item, or replaces the one with its id. */
    put(item: DraftItem) {
      const at = items.get().findIndex(({ id }) => id === item.id);
      items.update((all) => (at < 0 ? [...all, item] : all.with(at, item)));
    },
    remove: (itemId: string) => items.update((all) => all.filter(({ id }) => id !== itemId)),
  };
}

export function createDrafts() {
  const drafts = new Map<string, Draft>();
  const keyOf = ({ projectId, chatId }: Place) => chatId ?? `new in ${projectId}`;

  function of(place: Place) {
    const draft = drafts.get(keyOf(place)) ?? createDraft();
    drafts.set(keyOf(place), draft);
    return draft;
  }

  return {
    of,
    /** A new chat takes its draft along when it is created. */
    move(from: Place, to: Place) {
      drafts.set(keyOf(to), of(from));
      drafts.delete(keyOf(from));
    },
  };
}
