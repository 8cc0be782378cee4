// F6 moves the keyboard from a window's own page into the tab that lies over it, and back. Tab never
// leaves either page.
import type { WebContents } from "electron";

/** While `otherPage` returns undefined, the key is the page's. */
export function onPaneKey(page: WebContents, otherPage: () => WebContents | undefined) {
  page.on("before-input-event", (event, { type, key, control, meta, alt }) => {
    if (type !== "keyDown" || key !== "F6" || control || meta || alt) return;
    const other = otherPage();
    if (!other) return;
    event.preventDefault();
    other.focus();
  });
}
