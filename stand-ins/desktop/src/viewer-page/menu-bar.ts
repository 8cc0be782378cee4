// The application menu. It is always offered, because the browser keeps some shortcuts for itself.
import type { MenuEntry } from "../remote/messages.ts";
import { byId, element, whenChanged } from "./dom.ts";
import { focusApp } from "./keyboard.ts";
import { control } from "./link.ts";

/**
 * Turns a tree of menu entries into nested buttons and reports a clicked item as its path of
 * labels, such as "File" then "Save". No variable holds which menu is open: reveal writes it into
 * the DOM, as hidden on the menus and aria-expanded on the button before each, and isOpen reads it
 * back from there. Hovering, clicking, arrow keys and F10 all end in reveal, while close also
 * hands the focus back to the app. A changed menu replaces the whole bar.
 */
const COMMAND_KEY = navigator.platform.startsWith("Mac") ? "Cmd" : "Ctrl";

const shortcutText = (accelerator: string) =>
  accelerator
    .replace(/CmdOrCtrl|CommandOrControl/, COMMAND_KEY)
    .replace("Control", "Ctrl")
    .replace("Command", "Cmd")
    .replace("Plus", "+");

export function createMenuBar() {
  const bar = byId("menus");
  const itemsOf = (menu: Element) => [
    ...menu.querySelectorAll<HTMLButtonElement>(":scope > .menu-holder > button:enabled"),
  ];
  // An item's own role, menuitem, also starts with "menu", so without the exclusion of buttons
  // closest would return the item itself.
  const menuOf = (item: Element) => item.closest("[role^=menu]:not(button)")!;
  const isOpen = () => bar.querySelector("[aria-expanded=true]") !== null;

  /** Shows exactly the menus that lead to this item, and its own submenu. */
  function reveal(item?: HTMLElement) {
    for (const menu of bar.querySelectorAll<HTMLElement>("[role=menu]")) {
      // A menu's parent is the holder that also contains its button. So the item that owns a
      // submenu opens it, and the menus around the item stay open. Without an item, all of them
      // hide.
      menu.hidden = !item || !menu.parentElement!.contains(item);
      menu.previousElementSibling!.ariaExpanded = String(!menu.hidden);
    }
    item?.focus();
  }

  function close() {
    reveal();
    focusApp();
  }

  function drawEntry(entry: MenuEntry, above: string[]): HTMLElement {
    if (entry.type === "separator") return element("hr");
    const { label, submenu, accelerator, checked } = entry;
    const labels = [...above, label];
    const isTop = above.length === 0;
    const hint = submenu ? "›" : checked ? "✓" : shortcutText(accelerator ?? "");
    const item = element(
      "button",
      { role: "menuitem", disabled: !entry.enabled, ariaLabel: label },
      label,
      !isTop && element("kbd", {}, hint),
    );
    // Hovering only moves between menus once one is open; the first needs a click or a key.
    item.onmouseenter = () => isOpen() && reveal(item);
    item.onclick = () => {
      if (submenu) return reveal(item);
      close();
      return control("clickMenu", ...labels);
    };
    const entries = submenu?.map((child) => drawEntry(child, labels));
    const menu = entries && element("div", { role: "menu", hidden: true }, ...entries);
    return element("div", { className: "menu-holder" }, item, menu);
  }

  function neighbour(item: HTMLButtonElement, step: number) {
    const items = itemsOf(menuOf(item));
    // Wraps at both ends. With three items, one step back from the first gives -1, which at()
    // reads as the last; one step on from the last gives 3 % 3 = 0.
    return items.at((items.indexOf(item) + step) % items.length);
  }

  /** Where an arrow key leads from this item. */
  function next(item: HTMLButtonElement, key: string): HTMLElement | undefined {
    const top = itemsOf(bar).find((it) => it.parentElement!.contains(item))!;
    const child = item.nextElementSibling ? itemsOf(item.nextElementSibling)[0] : undefined;
    const parent = menuOf(item).previousElementSibling as HTMLElement | null;
    if (key === "ArrowDown") return item === top ? child : neighbour(item, 1);
    if (key === "ArrowUp") return item === top ? item : neighbour(item, -1);
    if (key === "ArrowRight") return (item !== top && child) || neighbour(top, 1);
    // Left goes up one level only from a nested submenu. Directly below the bar the parent is the
    // top item, so the previous top menu opens instead.
    if (key === "ArrowLeft") return item !== top && parent !== top ? parent! : neighbour(top, -1);
  }

  bar.addEventListener("keydown", (event) => {
    if (event.key === "Escape") return close();
    const target = next(event.target as HTMLButtonElement, event.key);
    if (target) reveal(target);
  });
  bar.addEventListener("focusout", ({ relatedTarget }) => {
    if (relatedTarget && !bar.contains(relatedTarget as Node)) reveal();
  });
  addEventListener("keydown", (event) => {
    if (event.key !== "F10") return;
    event.preventDefault();
    if (isOpen()) close();
    else reveal(itemsOf(bar)[0]);
  });
  // The click that closes a menu doesn't reach the app.
  const onPress = (event: MouseEvent) => {
    if (!isOpen() || bar.contains(event.target as Node)) return;
    event.stopPropagation();
    event.preventDefault();
    close();
  };
  // Capturing on the window lets this run before the listeners further in, so stopping the event
  // keeps the press from them.
  addEventListener("mousedown", onPress, true);

  return whenChanged((menu: MenuEntry[]) => {
    // Has to be read before the redraw, which removes the focused button.
    const hadFocus = bar.contains(document.activeElement);
    bar.replaceChildren(...menu.map((entry) => drawEntry(entry, [])));
    if (hadFocus) focusApp();
  });
}
