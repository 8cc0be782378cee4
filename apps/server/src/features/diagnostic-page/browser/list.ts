// A list of what the server holds, each row with the buttons that change it.
import { attempt, byId, make, messageOf } from "./elements.ts";
import { oneAtATime } from "./one-at-a-time.ts";
import { apiFetch } from "./requests.ts";

type RowButton = {
  name: string;
  look: "danger" | "primary";
  isOff?: boolean;
  /** The list is read again afterwards. */
  press(): Promise<unknown>;
  otherwise: string;
};
type Row = { title: string; detail?: string | undefined; buttons?: RowButton[] };

type ListOptions<Item> = {
  id: string;
  from: string;
  rowOf(item: Item): Row;
  whenEmpty: string;
  whenFailed: string;
};

/** Returns a function that reloads the list. */
export function createList<Item>(options: ListOptions<Item>): () => Promise<void> {
  const { id, from, rowOf, whenEmpty, whenFailed } = options;

  const reload = oneAtATime(async () => {
    const list = byId(id);
    // The pressed button is removed with its row, so keep the keyboard focus in the list.
    if (list.contains(document.activeElement)) list.focus();
    list.replaceChildren();
    try {
      const { items = [] } = (await apiFetch<{ items?: Item[] }>(from)) ?? {};
      list.ariaLive = items.length > 0 ? "off" : "polite";
      list.append(...items.map((item) => makeRow(rowOf(item))));
      if (items.length === 0) list.append(make("li", "note", whenEmpty));
    } catch (error) {
      list.ariaLive = "polite";
      list.append(make("li", "note", messageOf(error, whenFailed)));
    }
  });

  function makeRow({ title, detail, buttons = [] }: Row) {
    const text = make("div", "text", make("p", "code", title));
    if (detail) text.append(make("p", "note", detail));
    return make("li", "", text, ...buttons.map((button) => makeButton(button, title)));
  }

  function makeButton({ name, look, isOff = false, press, otherwise }: RowButton, title: string) {
    const button = make("button", look, name) as HTMLButtonElement;
    button.type = "button";
    button.disabled = isOff;
    button.ariaLabel = `${name} ${title}`;
    button.onclick = () => attempt(() => press().then(reload), otherwise);
    return button;
  }

  return reload;
}
