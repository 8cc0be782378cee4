// The page of a menu that must be drawn above native views. The shell sizes its view from the
// measures in overlay.css, so those are fixed.
import "../ui/theme.css";
import "./overlay.css";
import { focusNeighbour } from "../ui/focus.ts";

type Item = {
  id: string;
  label: string;
  shortcut?: string;
  disabled?: boolean;
  separatorBefore?: boolean;
};
type Menu = { id: string; label: string; theme: "dark" | "light"; pointer: boolean; items: Item[] };
type OverlayBridge = {
  ready(): void;
  onShow(callback: (menu: Menu) => void): () => void;
  choose(requestId: string, itemId: string): void;
  close(requestId: string): void;
};

const overlay: OverlayBridge = Reflect.get(window, "__OMBRELAY_MENU_OVERLAY__");
overlay.onShow(show);
overlay.ready();

function show(menu: Menu) {
  const list = create("div", { role: "menu", ariaLabel: menu.label, tabIndex: -1 });
  for (const item of menu.items) {
    if (item.separatorBefore) list.append(create("hr", {}));
    list.append(rowOf(menu, item));
  }
  document.documentElement.dataset["theme"] = menu.theme;
  document.getElementById("root")!.replaceChildren(list);
  // Opened by the keyboard, its first row is ready for Enter.
  const first = menu.pointer ? null : list.querySelector<HTMLElement>("button:enabled");
  (first ?? list).focus();

  window.onkeydown = (event) => {
    if (event.key === "Escape" || event.key === "Tab") overlay.close(menu.id);
    else focusNeighbour(event, list);
  };
  window.onpointerdown = ({ target }) => {
    if (!list.contains(target as Node)) overlay.close(menu.id);
  };
}

function rowOf(menu: Menu, { id, label, shortcut = "", disabled = false }: Item) {
  const row = create("button", { role: "menuitem", disabled });
  row.append(create("span", { textContent: label }), create("kbd", { textContent: shortcut }));
  row.onclick = () => overlay.choose(menu.id, id);
  row.onpointermove = () => row.focus();
  return row;
}

function create<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  fields: Partial<HTMLElementTagNameMap[Tag]>,
) {
  return Object.assign(document.createElement(tag), fields);
}
