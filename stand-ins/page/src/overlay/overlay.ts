// The page of a menu that must be drawn above native views. The shell sizes its view from the
// measures in overlay.css, so those are fixed.
import "../ui/theme.css";
import "./overlay.css";
import {
  MENU_OVERLAY_GLOBAL,
  type MenuOverlayBridge,
  type OverlayMenu,
  type OverlayMenuItem,
} from "@ombrelay/types/desktop/menu-overlay";
import { focusNeighbour } from "../ui/focus.ts";

const overlay: MenuOverlayBridge = Reflect.get(window, MENU_OVERLAY_GLOBAL);
overlay.onShow(show);
overlay.ready();

function show(menu: OverlayMenu) {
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

function rowOf(menu: OverlayMenu, { id, label, shortcut = "", disabled = false }: OverlayMenuItem) {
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
