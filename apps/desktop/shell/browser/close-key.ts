// The key that closes a tab. Left to the menu, it would close the window, and with the last window the
// app.
import type { Input, WebContents } from "electron";

/** While `isForTab` returns false, the key is the menu's. */
export function onCloseKey(
  page: WebContents,
  mac: boolean,
  isForTab: () => boolean,
  close: () => void,
) {
  page.on("before-input-event", (event, input) => {
    if (!isCloseKey(input, mac)) return;
    // Held down, it closes one tab and nothing after it.
    if (input.isAutoRepeat) return event.preventDefault();
    if (!isForTab()) return;
    event.preventDefault();
    // On the next turn, since a page can't end inside its own event.
    setImmediate(close);
  });
}

type Key = Pick<Input, "type" | "key" | "code" | "control" | "meta" | "alt" | "shift">;

export function isCloseKey({ type, key, code, control, meta, alt, shift }: Key, mac: boolean) {
  if (type !== "keyDown" || alt || shift || !(mac ? meta : control)) return false;
  // Where the keyboard types no Latin letters, the menu goes by the key's place too.
  return /^[a-z]$/i.test(key) ? key.toLowerCase() === "w" : code === "KeyW";
}
