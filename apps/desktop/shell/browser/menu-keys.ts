// Keys of the app's menu that belong to the page in front while it has the keyboard. Left to the menu,
// Close would close the window, and with the last window the app; Reload would load the window's own
// page again.
import type { Input, WebContents } from "electron";

type Handler = {
  press(): unknown;
  /** While it returns false, the key is the menu's. */
  isForPage?(): boolean;
};

export function onCloseKey(page: WebContents, mac: boolean, handler: Handler) {
  onMenuKey(page, (input) => !input.shift && isMenuKey(input, "w", mac), handler);
}

/** With Shift, too, which is the menu's Force Reload. */
export function onReloadKey(page: WebContents, mac: boolean, handler: Handler) {
  onMenuKey(page, (input) => isMenuKey(input, "r", mac), handler);
}

/**
 * Keeps the menu from loading the page again, which still gets the key: a terminal searches its history
 * with it.
 */
export function leaveReloadKeyToPage(page: WebContents, mac: boolean) {
  page.on("before-input-event", (_event, input) => {
    // Until the next key, since the menu gets this one only when the page has left it unused.
    if (input.type === "keyDown") page.setIgnoreMenuShortcuts(isMenuKey(input, "r", mac));
  });
}

function onMenuKey(
  page: WebContents,
  isMeant: (input: Input) => boolean,
  { press, isForPage = () => true }: Handler,
) {
  page.on("before-input-event", (event, input) => {
    if (!isMeant(input)) return;
    // Held down, it does its work once: it closes one tab and nothing after it.
    if (input.isAutoRepeat) return event.preventDefault();
    if (!isForPage()) return;
    event.preventDefault();
    // On the next turn, since a page can't end inside its own event.
    setImmediate(press);
  });
}

type Key = Pick<Input, "type" | "key" | "code" | "control" | "meta" | "alt">;

function isMenuKey({ type, key, code, control, meta, alt }: Key, letter: string, mac: boolean) {
  if (type !== "keyDown" || alt || !(mac ? meta : control)) return false;
  // Where the keyboard types no Latin letters, the menu goes by the key's place too.
  if (/^[a-z]$/i.test(key)) return key.toLowerCase() === letter;
  return code === `Key${letter.toUpperCase()}`;
}
