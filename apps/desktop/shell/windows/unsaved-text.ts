// A page may keep its window open for the text that the member has typed in it. The web view says
// nothing about it: the window would stay as if the click on its cross had been lost.
import type { BrowserWindow, WebContents } from "electron";

type Needs = {
  isQuitting(): boolean;
  mayLeave(window: BrowserWindow, page: WebContents): Promise<boolean>;
};

/** Asks the member at the window's close. A quit no longer asks, since its shutdown has already run. */
export function askForUnsavedText(window: BrowserWindow, { isQuitting, mayLeave }: Needs) {
  const page = window.webContents;
  let state: "open" | "closing" | "asking" | "agreed" = "open";

  async function ask() {
    state = "asking";
    const agreed = await mayLeave(window, page).catch(() => false);
    state = agreed ? "agreed" : "open";
    if (agreed && !window.isDestroyed()) window.close();
  }

  window.on("close", (event) => {
    if (state === "open" && !event.defaultPrevented) state = "closing";
  });
  // Preventing this event leaves the page.
  page.on("will-prevent-unload", (event) => {
    if (isQuitting() || state === "agreed") event.preventDefault();
    else if (state === "closing") void ask();
  });
}
