// What becomes of a link with a target, or of `window.open`, in an app window's page.
import { fileURLToPath } from "node:url";
import type {
  BrowserWindow,
  BrowserWindowConstructorOptions,
  WindowOpenHandlerResponse,
} from "electron";
import type { Popouts } from "./popouts.ts";

type Needs = {
  popouts: Pick<Popouts, "adopt">;
  paneWindowOptions(): BrowserWindowConstructorOptions;
  openExternalUrl(url: string): Promise<unknown>;
  openLocalPath(path: string): Promise<unknown>;
  /** Returns true for a published artifact's link, which then opens in the side panel. */
  openArtifactLink(url: string): boolean;
};

/** Returns the function that sets the rule on one app window. */
export function createWindowOpenRule(needs: Needs) {
  function openFromAppWindow(url: string, pageUrl: string): WindowOpenHandlerResponse {
    if (isOwnPageUrl(url, pageUrl) || needs.openArtifactLink(url)) return { action: "deny" };
    if (isLoopbackHttpUrl(url)) return { action: "allow" };
    if (url.startsWith("file://")) {
      const path = localFileUrlPath(url);
      if (path) void needs.openLocalPath(path);
    } else {
      void needs.openExternalUrl(url);
    }
    return { action: "deny" };
  }

  return (window: BrowserWindow) => {
    const page = window.webContents;
    page.setWindowOpenHandler((request) =>
      isPopoutRequest(request)
        ? { action: "allow", overrideBrowserWindowOptions: needs.paneWindowOptions() }
        : openFromAppWindow(request.url, page.getURL()),
    );
    page.on("did-create-window", (pane, request) => {
      if (!isPopoutRequest(request)) return;
      needs.popouts.adopt(request.frameName, pane, window);
      pane.webContents.setWindowOpenHandler(({ url }) => openFromAppWindow(url, page.getURL()));
      // It stays the blank page that its opener fills.
      pane.webContents.on("will-navigate", (event) => event.preventDefault());
      pane.webContents.on("will-redirect", (event) => {
        if (event.isMainFrame) event.preventDefault();
      });
    });
  };
}

/** Whether the page opens a pane of its own, which it draws itself. */
export const isPopoutRequest = ({ url, frameName }: { url: string; frameName: string }) =>
  url === "about:blank" && /^brivane-popout-[A-Za-z0-9-]{1,64}$/.test(frameName);

function isOwnPageUrl(url: string, pageUrl: string): boolean {
  const [asked, own] = [url, pageUrl].map((address) => URL.parse(address)?.href.split("#", 1)[0]);
  return asked !== undefined && asked === own;
}

function isLoopbackHttpUrl(url: string): boolean {
  const parsed = URL.parse(url);
  return parsed?.protocol === "http:" && ["localhost", "127.0.0.1"].includes(parsed.hostname);
}

/** None for a file on another computer: Windows would send that computer the member's credentials. */
function localFileUrlPath(url: string): string | undefined {
  // A "%" that escapes nothing is the name's own.
  const escaped = url.replace(/%(?![\da-f]{2})/gi, "%25");
  try {
    return new URL(escaped).host === "" ? fileURLToPath(escaped) : undefined;
  } catch {
    return undefined;
  }
}
