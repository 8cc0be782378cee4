// Makes app windows. All of them are equal: the same page, the same bridge object, the same trust.
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import type { BrowserWindow, BrowserWindowConstructorOptions, Rectangle } from "electron";
import { pushTo } from "../bridge/push.ts";
import type { Appearance } from "./appearance.ts";
import { bringToFront } from "./bring-forward.ts";
import type { OwnPages } from "./own-pages.ts";
import { cascadeFrom } from "./placement.ts";
import type { Popouts } from "./popouts.ts";
import type { WindowRegistry } from "./registry.ts";
import { asExtraWindow, newChatRouteOf, withRoute } from "./routes.ts";
import type { WindowPlace } from "./saved-windows.ts";

type Needs = {
  platform: NodeJS.Platform;
  newWindow(options: BrowserWindowConstructorOptions): BrowserWindow;
  /** The work area of the screen on which most of these bounds lie. */
  workAreaAround(bounds: Rectangle): Rectangle;
  registry: WindowRegistry;
  ownPages: OwnPages;
  popouts: Pick<Popouts, "closeAll">;
  appearance: Pick<Appearance, "appWindowOptions">;
  saveAppWindows(): void;
  displayName(): string;
  /** The address of the app's page, without a route. */
  startUrl: string;
  /** Whether the first window comes up in front of every other app. */
  startsInFront: boolean;
};

/** `isFirst`: no other app window was open. */
type WindowListener = (window: BrowserWindow, facts: { isFirst: boolean }) => void;

export type AppWindows = ReturnType<typeof createAppWindows>;

export function createAppWindows(needs: Needs) {
  const { platform, registry, ownPages, popouts } = needs;
  const listeners: WindowListener[] = [];

  /** Resolves once the page has loaded. If the load fails, the window stays open and registered. */
  async function createAppWindow({
    route,
    from = registry.mainWindow(),
    bounds = boundsBeside(from),
    maximized = false,
  }: WindowPlace & { from?: BrowserWindow } = {}) {
    const isFirst = registry.liveAppWindows().length === 0;
    const window = needs.newWindow({ ...needs.appearance.appWindowOptions(), ...bounds });
    // Before the first wait, so that whoever needs a window meanwhile finds this one.
    registry.markWindowUsed(window);
    followWindow(window);
    followPage(window);
    window.once("ready-to-show", () => showFirstPaint(window, { maximized, isFirst }));
    // Where a second start, for one, shows the window before its first paint, it is never ready to show.
    window.once("show", () => takePlace(window, maximized));
    ownPages.guardMainWindowNavigation(window.webContents);
    for (const listener of listeners) listener(window, { isFirst });

    const url = withRoute(needs.startUrl, isFirst ? route : asExtraWindow(route));
    try {
      await ownPages.loadMainWindowPage(url, window);
    } catch (error) {
      // The page has loaded itself anew, as it does for another language. The window is fine.
      const isReloaded = errorCodeOf(error) === "ERR_ABORTED";
      // The member may have closed it before it had loaded.
      if (!isReloaded && !window.isDestroyed()) throw error;
    }
    return window;
  }

  function boundsBeside(from: BrowserWindow | undefined) {
    if (!from || from.isDestroyed() || from.isMaximized()) return undefined;
    const taken = registry.liveAppWindows().map((window) => window.getBounds());
    let bounds = from.getBounds();
    const area = needs.workAreaAround(bounds);
    // Further on while another window is there, which the new one would cover exactly.
    for (const _window of taken) {
      bounds = cascadeFrom(bounds, area);
      if (!taken.some(({ x, y }) => x === bounds.x && y === bounds.y)) return bounds;
    }
    // Windows as large as the screen leave only two such places.
    return undefined;
  }

  function followWindow(window: BrowserWindow) {
    window.on("focus", () => registry.markWindowUsed(window));
    window.on("page-title-updated", (event) => {
      event.preventDefault();
      window.setTitle(needs.displayName());
    });
    window.on("enter-full-screen", () => pushTo(window, "ombrelay:window:fullScreen", true));
    window.on("leave-full-screen", () => pushTo(window, "ombrelay:window:fullScreen", false));
    window.on("close", (event) => {
      // The quit that follows the last window's close finds no window left to save.
      if (!event.defaultPrevented && registry.closesAsLast(window)) needs.saveAppWindows();
    });
    window.on("closed", () => {
      registry.forgetWindow(window);
      popouts.closeAll(window);
    });
  }

  function followPage(window: BrowserWindow) {
    const page = window.webContents;
    const documentEnded = () => {
      registry.markPageUnloaded(window);
      popouts.closeAll(window);
    };
    page.on("did-finish-load", () => registry.markPageLoaded(window));
    page.on("did-navigate", documentEnded);
    page.on("render-process-gone", documentEnded);
    // A link sent now would reach the document that is about to go. A navigation that the guard
    // refuses raises this event too, but its document stays.
    page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
      if (isMainFrame && !isSameDocument && ownPages.isMainWindowAllowedNavigation(url)) {
        registry.markPageUnloaded(window);
      }
    });
    page.on("console-message", ({ level, message }) => {
      const isSerious = level === "warning" || level === "error";
      if (isSerious && message.startsWith("[brivane]")) console.warn("%s", `window: ${message}`);
    });
  }

  function takePlace(window: BrowserWindow, maximized: boolean) {
    if (platform === "win32") window.setSkipTaskbar(false);
    if (maximized) window.maximize();
  }

  function showFirstPaint(window: BrowserWindow, how: { maximized: boolean; isFirst: boolean }) {
    window.setTitle(needs.displayName());
    takePlace(window, how.maximized);
    if (how.isFirst && needs.startsInFront) bringToFront(window, platform);
    else window.show();
    registry.markPageLoaded(window);
  }

  return {
    createAppWindow,
    /** The window used last, or a new one when none is open. */
    createMainWindow: async () => registry.mainWindow() ?? createAppWindow(),
    /** Another window, at a new chat in the project that `from` shows. */
    openNewChatWindow: (from = registry.mainWindow()) =>
      createAppWindow({ route: newChatRouteOf(from?.webContents.getURL()), from }),
    /** Lets a feature attach itself to every app window, before the window's page loads. */
    onAppWindow: (listener: WindowListener) => void listeners.push(listener),
  };
}
