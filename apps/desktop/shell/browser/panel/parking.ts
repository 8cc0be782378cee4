// A window that is never shown. In it an agent's tab goes on laying out and painting unseen.
import type { BrowserWindow, BrowserWindowConstructorOptions } from "electron";
import { AGENT_TAB_SIZE } from "./tab.ts";

export type CreateWindow = (options: BrowserWindowConstructorOptions) => BrowserWindow;

export function createParking(createWindow: CreateWindow) {
  let window: BrowserWindow | undefined;
  return {
    existing: () => window,
    ensure(): BrowserWindow {
      if (!window || window.isDestroyed()) {
        window = createWindow({ ...AGENT_TAB_SIZE, useContentSize: true, show: false });
      }
      return window;
    },
    /** Left open, it would keep the app from quitting with its last app window. */
    destroy() {
      if (window && !window.isDestroyed()) window.destroy();
      window = undefined;
    },
  };
}
