// An app window's page can reach terminals, tokens and the member key through the bridge object. So
// the window shows only pages that the shell loaded into it; any other address is sent elsewhere.
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { BrowserWindow, WebContents } from "electron";

/** One click may be reported twice, and would open two mail windows. */
const MAIN_WINDOW_ROUTE_REPEAT_MS = 1000;

type Needs = {
  /** Hands a mail link to the member's mail app. */
  openExternalUrl(url: string): Promise<unknown>;
  /** Shows a web page that an app window refused. */
  openWebAddress(url: string): Promise<unknown>;
  now?(): number;
};

export type OwnPages = ReturnType<typeof createOwnPages>;

export function createOwnPages({ openExternalUrl, openWebAddress, now = steadyNow }: Needs) {
  const pageKeys = new Set<string>();
  let lastRoute: { url: string; at: number } | undefined;

  function isMainWindowAllowedNavigation(url: string): boolean {
    const key = pageKeyOf(url);
    return key !== undefined && pageKeys.has(key);
  }

  function routeBlockedMainWindowNavigation(url: string) {
    if (lastRoute?.url === url && now() - lastRoute.at < MAIN_WINDOW_ROUTE_REPEAT_MS) return;
    lastRoute = { url, at: now() };
    if (/^mailto:/i.test(url)) void openExternalUrl(url);
    if (!/^https?:\/\//i.test(url)) return;
    openWebAddress(url).catch((error) => {
      console.warn("[browser] failed to route blocked main-window navigation", error);
    });
  }

  /** For a navigation that no page started, such as one sent over the debugging port. */
  function stopAndRoute(contents: WebContents, url: string) {
    if (contents.isDestroyed()) return;
    try {
      contents.stop();
    } catch {
      // The navigation has ended by itself; the guards of the channels still refuse its page.
    }
    routeBlockedMainWindowNavigation(url);
  }

  return {
    isMainWindowAllowedNavigation,
    /** The only way for a page into an app window. */
    loadMainWindowPage(url: string, window: BrowserWindow): Promise<void> {
      const key = pageKeyOf(url);
      // The guard is asked about this very load, so the key comes first.
      if (key) pageKeys.add(key);
      return window.webContents.loadURL(url);
    },
    guardMainWindowNavigation(contents: WebContents) {
      contents.on("will-navigate", (event) => {
        if (isMainWindowAllowedNavigation(event.url)) return;
        event.preventDefault();
        routeBlockedMainWindowNavigation(event.url);
      });
      // A redirect is not the member's click, so its address is opened nowhere.
      contents.on("will-redirect", (event) => {
        if (event.isMainFrame && !isMainWindowAllowedNavigation(event.url)) event.preventDefault();
      });
      contents.on("did-start-navigation", ({ url, isMainFrame, isSameDocument, initiator }) => {
        if (!isMainFrame || isSameDocument || initiator) return;
        // Stopping a navigation inside its own event can crash the whole app.
        if (!isMainWindowAllowedNavigation(url)) setImmediate(stopAndRoute, contents, url);
      });
    },
  };
}

/** Without the fragment, which holds the route; with the query, which a data address may need. */
function pageKeyOf(address: string): string | undefined {
  try {
    const { protocol, host, pathname, search } = new URL(address);
    return JSON.stringify([protocol, host, decodeURIComponent(pathname), search]);
  } catch {
    return undefined;
  }
}
