// The transparent view in which menus are drawn, and whether its page can draw yet.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import type { WebContentsView, WebContentsViewConstructorOptions } from "electron";

const MENU_OVERLAY_READY_TIMEOUT_MS = 2000;

export type OverlayPageNeeds = {
  createView(options: WebContentsViewConstructorOptions): WebContentsView;
  overlayBridgeScript: string;
  /** The address of "overlay.html". */
  overlayUrl(): string;
};

export type OverlayPage = ReturnType<typeof createOverlayPage>;

export function createOverlayPage(needs: OverlayPageNeeds) {
  const view = needs.createView({
    webPreferences: {
      preload: needs.overlayBridgeScript,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      backgroundThrottling: false,
    },
  });
  const contents = view.webContents;
  let loadStarted = false;
  let isReady = false;
  let readiness = Promise.withResolvers<boolean>();

  function expectReady() {
    isReady = false;
    readiness = Promise.withResolvers();
  }

  view.setBackgroundColor("#00000000");
  view.setVisible(false);
  contents.setWindowOpenHandler(() => ({ action: "deny" }));
  contents.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument && isReady) expectReady();
  });
  contents.on("render-process-gone", () => {
    loadStarted = false;
    expectReady();
  });
  contents.once("destroyed", () => readiness.resolve(false));

  return {
    view,
    contents,
    markReady() {
      isReady = true;
      readiness.resolve(true);
    },
    /** Resolves when the page can draw, or to false when it is gone. */
    readiness: () => readiness.promise,
    /** Call it once the view is visible in a window: a load begun earlier would never finish. */
    async loadAndWait(): Promise<boolean> {
      if (!loadStarted) {
        loadStarted = true;
        contents.loadURL(needs.overlayUrl()).catch((error) => {
          loadStarted = false;
          console.warn("[menu-overlay] renderer did not load", error);
        });
      }
      return (await firstOf(readiness.promise, { ms: MENU_OVERLAY_READY_TIMEOUT_MS })) === true;
    },
  };
}
