// The open app windows in the order of their last use. The one used last gets whatever names no
// window: a menu item, a link, a notification, a second start.
import type { BrowserWindow, WebContents } from "electron";
import { type Push, pushTo } from "../bridge/push.ts";
import { createDeepLinkQueue } from "./deep-links.ts";

export type WindowRegistry = ReturnType<typeof createWindowRegistry>;

export function createWindowRegistry() {
  const windowOrder = new Set<BrowserWindow>();
  const loadedWindows = new WeakSet<BrowserWindow>();
  const closingWindows = new WeakSet<BrowserWindow>();

  const liveAppWindows = () => [...windowOrder].filter((window) => !window.isDestroyed());
  const mainWindow = () => liveAppWindows().at(-1);
  const appWindowOf = (contents: WebContents) =>
    liveAppWindows().find((window) => window.webContents === contents);

  const sendToMainWindow = (...push: Push) => pushTo(mainWindow(), ...push);

  let holdsLinks = false;
  const deepLinks = createDeepLinkQueue({
    ready() {
      const window = mainWindow();
      return !holdsLinks && window !== undefined && loadedWindows.has(window);
    },
    send: (links) => sendToMainWindow("ombrelay:links:open", links),
  });

  return {
    liveAppWindows,
    mainWindow,
    /** The app window whose page this is. */
    appWindowOf,
    /** The name by which a page says in which window a native view is to be shown. */
    appWindowName(contents: WebContents) {
      const window = appWindowOf(contents);
      return window ? nameOfAppWindow(window) : null;
    },
    appWindowNamed: (name: string) =>
      liveAppWindows().find((window) => nameOfAppWindow(window) === name),

    /**
     * For a window's "close". Whether no other one stays open: the system may close all at once, and
     * each is gone only some time after its event.
     */
    closesAsLast(window: BrowserWindow): boolean {
      closingWindows.add(window);
      return liveAppWindows().every((one) => closingWindows.has(one));
    },
    closeWasRefused: (window: BrowserWindow) => void closingWindows.delete(window),

    /** Registers the window, or moves it to the end of the order. */
    markWindowUsed(window: BrowserWindow) {
      windowOrder.delete(window);
      windowOrder.add(window);
      deepLinks.flush();
    },
    forgetWindow(window: BrowserWindow) {
      windowOrder.delete(window);
      deepLinks.flush();
    },
    markPageLoaded(window: BrowserWindow) {
      loadedWindows.add(window);
      deepLinks.flush();
    },
    markPageUnloaded: (window: BrowserWindow) => void loadedWindows.delete(window),

    queueDeepLinks: deepLinks.queue,
    /** Keeps links until all these windows are open: the first one is soon behind the others. */
    async holdDeepLinks(openWindows: () => Promise<void>) {
      holdsLinks = true;
      try {
        await openWindows();
      } finally {
        holdsLinks = false;
        deepLinks.flush();
      }
    },
    sendToMainWindow,
    sendToAppWindows(...push: Push) {
      for (const window of liveAppWindows()) pushTo(window, ...push);
    },
  };
}

/** Whether `holder` names an app window, and not a pane window, other than the one named `own`. */
export const isOtherAppWindow = (holder: string | undefined, own: string | undefined): boolean =>
  holder?.startsWith("app:") === true && holder !== own;

export const nameOfAppWindow = (window: Pick<BrowserWindow, "id">) => `app:${window.id}`;
