// The ways in which a window is brought to the front.

import { setTimeout as wait } from "node:timers/promises";
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { App, BrowserWindow } from "electron";
import type { WindowRegistry } from "./registry.ts";
import { showsChat } from "./routes.ts";

/** Lets the browser show its page first, which would otherwise take the focus back. */
const AFTER_SIGN_IN_MS = 400;

type Needs = {
  platform: NodeJS.Platform;
  app: Pick<App, "focus">;
  registry: WindowRegistry;
  createMainWindow(): Promise<BrowserWindow>;
};

export function createBringForward({ platform, app, registry, createMainWindow }: Needs) {
  return {
    /** The window used last, or a new one: for a second start and a click on the Dock. */
    showMainWindow: async () => reveal(await createMainWindow()),

    /** After a sign-in, while the member's browser is in front. */
    async bringMainWindowForward() {
      try {
        await wait(AFTER_SIGN_IN_MS);
        const window = await createMainWindow();
        if (platform === "darwin") app.focus({ steal: true });
        bringToFront(window, platform);
        console.info("[brivane-auth] brought the app forward after sign-in");
      } catch (error) {
        console.warn(
          "[brivane-auth] could not bring the app forward after sign-in:",
          messageOf(error),
        );
      }
    },

    /** Opens a notification's link, in a window that already shows its chat if there is one. */
    async openFromNotification(link: string, sessionId?: string) {
      const showing = registry
        .liveAppWindows()
        .findLast((window) => showsChat(window.webContents.getURL(), sessionId));
      const window = showing ?? (await createMainWindow());
      reveal(window);
      registry.markWindowUsed(window);
      registry.queueDeepLinks([link]);
    },
  };
}

export function reveal(window: BrowserWindow) {
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

/** Also past another app. Windows lets a background app's window come up only as a topmost one. */
export function bringToFront(window: BrowserWindow, platform: NodeJS.Platform) {
  if (window.isMinimized()) window.restore();
  window.show();
  if (platform === "win32") window.setAlwaysOnTop(true);
  window.focus();
  if (platform === "win32") window.setAlwaysOnTop(false);
}
