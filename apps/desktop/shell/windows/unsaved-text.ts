// A page may keep its window open for the text that the member has typed in it. The web view says
// nothing about it: the window would stay as if the click on its cross had been lost.
import type { BrowserWindow, WebContents } from "electron";
import { isTextKey, onClickOrKey } from "../browser/popup-gate.ts";
import { reveal } from "./bring-forward.ts";

type Needs = {
  /** The windows that show the app's own page, which keeps what is typed in it. */
  ownWindows(): BrowserWindow[];
  holdsUnsavedText(page: WebContents): Promise<boolean>;
  mayLeave(window: BrowserWindow, page: WebContents): Promise<boolean>;
};

export function createUnsavedText({ ownWindows, holdsUnsavedText, mayLeave }: Needs) {
  const typedIn = new Set<BrowserWindow>();
  const asking = new Set<BrowserWindow>();
  /** By a window that a page has opened: that page's window, which takes it along when it closes. */
  const openers = new WeakMap<BrowserWindow, BrowserWindow>();

  function ask(window: BrowserWindow): Promise<boolean> {
    asking.add(window);
    return mayLeave(window, window.webContents)
      .catch(() => false)
      .finally(() => asking.delete(window));
  }

  async function askAll(windows: BrowserWindow[]): Promise<boolean> {
    for (const window of windows) {
      if (window.isDestroyed()) continue;
      // The look at a page that has crashed may fail, and nothing is left to lose there.
      const holdsText = await holdsUnsavedText(window.webContents).catch(() => false);
      if (!holdsText || window.isDestroyed()) continue;
      // Another quit must not ask the same once more.
      if (asking.size > 0) return false;
      reveal(window);
      if (!(await ask(window))) return false;
    }
    for (const window of windows) typedIn.delete(window);
    return true;
  }

  return {
    /**
     * Asks the member at the window's close. Once the app is ending nothing asks any more, since its
     * shutdown has already run.
     */
    watch(window: BrowserWindow, isEnding: () => boolean) {
      const page = window.webContents;
      let state: "open" | "closing" | "agreed" = "open";
      onClickOrKey(page, (input) => isTextKey(input) && typedIn.add(window));
      page.on("did-create-window", (opened) => openers.set(opened, window));
      window.on("closed", () => typedIn.delete(window));
      window.on("close", (event) => {
        if (state === "open" && !event.defaultPrevented) state = "closing";
      });
      // Preventing this event leaves the page.
      page.on("will-prevent-unload", (event) => {
        if (isEnding() || state === "agreed") return event.preventDefault();
        if (state !== "closing" || asking.has(window)) return;
        void ask(window).then((agreed) => {
          state = agreed ? "agreed" : "open";
          if (agreed && !window.isDestroyed()) window.close();
        });
      });
    },

    /**
     * For what closes the windows of other programs' pages: a quit, or the close of the `opener`. True at once
     * if it loses nothing.
     */
    mayEnd(opener?: BrowserWindow): true | Promise<boolean> {
      const own = new Set(ownWindows());
      const windows = [...typedIn].filter(
        (window) => !own.has(window) && (!opener || openers.get(window) === opener),
      );
      return windows.length === 0 || askAll(windows);
    },
  };
}
