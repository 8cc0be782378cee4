import type { DesktopPushes } from "@ombrelay/types/desktop/channels";
import type { BrowserWindow } from "electron";

/** The channel of a push, and its payload if it has one. */
export type Push = {
  [Channel in keyof DesktopPushes]: undefined extends DesktopPushes[Channel]
    ? [channel: Channel, payload?: DesktopPushes[Channel]]
    : [channel: Channel, payload: DesktopPushes[Channel]];
}[keyof DesktopPushes];

export function pushTo(window: BrowserWindow | undefined, ...[channel, payload]: Push) {
  if (!window || window.isDestroyed()) return;
  try {
    window.webContents.send(channel, payload);
  } catch {
    // The window is closing, and its page has no use for the push.
  }
}
