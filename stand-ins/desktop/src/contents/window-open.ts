// A page's requests for new windows. Chromium opens the window in any case; a refused one is closed
// again before it has loaded anything.
import type { BrowserWindow, HandlerDetails, WebContents } from "electron";
import { callSafely, emitSafely } from "../api/events.ts";
import type { Target } from "../chromium/browser.ts";
import type { ContentsFeature, Page } from "./page.ts";
import type { Pages } from "./pages.ts";

type Handler = Parameters<WebContents["setWindowOpenHandler"]>[0];
type Needs = {
  /**
   * A function, so the pages are looked up only when a window opens, not when the feature is
   * created.
   */
  pages: () => Pages;
  createWindow(options: Electron.BrowserWindowConstructorOptions, page: Page): BrowserWindow;
};

export function createWindowOpen({ pages, createWindow }: Needs): ContentsFeature {
  return (page) => {
    // Until the app sets a handler, every window is allowed with default options.
    let handler: Handler = () => ({ action: "allow" });

    // Asks the handler and tells the browser what to do with the target that Chromium opens
    // regardless. Each path calls `expectOpening` once; only the one that passes `adopt` leads to
    // a child page here.
    function decide(details: HandlerDetails, openerId: string | undefined) {
      const { browser } = page.target!;
      // A destroyed page doesn't ask its handler. The missing answer then counts as a refusal.
      const answer = page.isDestroyed ? undefined : callSafely(() => handler(details));
      if (answer?.action !== "allow") return browser.expectOpening({ openerId });

      // The real runtime gives the app no contents for a middle click: the app loads the address.
      if (answer.createWindow && !openerId) {
        browser.expectOpening({ openerId });
        callSafely(() => answer.createWindow?.({ ...answer.overrideBrowserWindowOptions }));
        return;
      }
      // The target doesn't exist yet at this point; `open` runs when the browser hands it over.
      browser.expectOpening({ openerId, adopt: (target) => open(target, details, answer) });
    }

    function open(target: Target, details: HandlerDetails, answer: ReturnType<Handler>) {
      const options = answer.overrideBrowserWindowOptions ?? {};
      // The child inherits the opener's preferences except its preload script, which it gets only
      // if the override names one. The session comes last, so no override can move the child out
      // of the opener's partition.
      const { preload: _, ...inherited } = page.preferences;
      const preferences = {
        ...inherited,
        ...options.webPreferences,
        session: page.partition.session,
      };
      // The target is already there, but `create` takes a promise of one.
      const child = pages().create(preferences, Promise.resolve(target));
      // By default the child is destroyed with its opener; `outlivesOpener` leaves this tie out.
      if (!answer.outlivesOpener) page.signals.once("closed", () => pages().destroy(child));
      if (answer.createWindow) {
        // The app builds its own window around the child's contents. This path returns before
        // "did-create-window", which is raised only for windows made by the runtime.
        const withContents = { ...options, webContents: child.contents };
        callSafely(() => answer.createWindow?.(withContents));
        return;
      }
      const window = createWindow(options, child);
      emitSafely(page.contents, "did-create-window", window, { ...details, options });
    }

    const detailsOf = (url: string): Omit<HandlerDetails, "disposition"> => ({
      url,
      frameName: "",
      features: "",
      referrer: { url: page.url, policy: "default" },
    });

    page.frames.on("Page.windowOpen", ({ url, windowName, windowFeatures }) => {
      // A size or `popup` makes it a window of its own: "width=300" and "height=200" give
      // "new-window" with the features "width=300,height=200". With "noopener" alone it is a
      // "foreground-tab", and the features are left empty.
      const isPopup = windowFeatures.some((feature) => /^(width|height|popup)/.test(feature));
      const details: HandlerDetails = {
        ...detailsOf(url || "about:blank"),
        frameName: windowName === "_blank" ? "" : windowName,
        features: isPopup ? windowFeatures.join() : "",
        disposition: isPopup ? "new-window" : "foreground-tab",
      };
      decide(details, page.target!.id);
    });
    // A middle click, or a click with Ctrl or Shift: the new target has no opener.
    page.frames.on("Page.frameRequestedNavigation", ({ url, disposition }) => {
      // Other dispositions, such as a link followed in the same tab, ask for no new window.
      if (disposition !== "newTab" && disposition !== "newWindow") return;
      const wanted = disposition === "newTab" ? "background-tab" : "new-window";
      decide({ ...detailsOf(url), disposition: wanted }, undefined);
    });

    // Only the latest handler is kept. `void` makes the setter return nothing.
    return { setWindowOpenHandler: (value) => void (handler = value) };
  };
}
