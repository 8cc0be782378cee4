import type { DesktopPushes } from "@ombrelay/types/desktop/channels";
import type { BrowserWindow, WebContents } from "electron";

/** The channel of a push, and its payload if it has one. */
export type Push = {
  [Channel in keyof DesktopPushes]: undefined extends DesktopPushes[Channel]
    ? [channel: Channel, payload?: DesktopPushes[Channel]]
    : [channel: Channel, payload: DesktopPushes[Channel]];
}[keyof DesktopPushes];

export function pushTo(window: BrowserWindow | undefined, ...push: Push) {
  if (window && !window.isDestroyed()) pushToPage(window.webContents, ...push);
}

export function pushToPage(page: Pick<WebContents, "send">, ...[channel, payload]: Push) {
  try {
    page.send(channel, payload);
  } catch {
    // The window is closing, and its page has no use for the push.
  }
}
