// Decides who may send a request. Any page of the app can reach a channel: a frame inside the app's
// page, a browser tab, a published artifact.
import type { BrowserWindow, IpcMain } from "electron";
import type { RequestEvent } from "./handlers.ts";

type Needs = {
  liveAppWindows(): Pick<BrowserWindow, "webContents">[];
  /** Whether the shell itself loaded this address into an app window. */
  isOwnPage(url: string): boolean;
};

/** Throws when the request must not reach its handler. */
type Guard = (channel: string, event: RequestEvent) => void;

type Handler = (event: RequestEvent, ...args: unknown[]) => unknown;

export function createGuards({ liveAppWindows, isOwnPage }: Needs) {
  const isFromAppPage = ({ sender, senderFrame }: RequestEvent) =>
    liveAppWindows().some((window) => window.webContents === sender) &&
    !!senderFrame &&
    isOwnPage(senderFrame.url);

  const topFrame: Guard = (channel, event) => {
    if (event.senderFrame?.parent === null) return;
    console.warn(`[ipc] blocked ${channel} from a non-top-level frame`);
    throw new Error("This action is not available from an embedded frame.");
  };

  const mainWindow: Guard = (channel, event) => {
    topFrame(channel, event);
    if (isFromAppPage(event)) return;
    console.warn(`[ipc] blocked ${channel} from a page other than the main window`);
    throw new Error("This action is available to the app's own window only.");
  };

  return {
    /** Passes the top frame of any page, a foreign web page's too. */
    topFrame,
    /** Passes only the top frame of an app window that shows one of the app's own pages. */
    mainWindow,
    isFromAppPage,
  };
}

/** Registers each handler on the channel that is its key. */
export function handleRequests(
  ipcMain: Pick<IpcMain, "handle">,
  handlers: Record<string, Handler>,
  guard?: Guard,
) {
  for (const [channel, handler] of Object.entries(handlers)) {
    ipcMain.handle(channel, async (event, ...args) => {
      guard?.(channel, event);
      return handler(event, ...args);
    });
  }
}

/** Handles the bridge script's synchronous reads. A read that fails returns null. */
export function handleReads(ipcMain: Pick<IpcMain, "on">, reads: Record<string, () => unknown>) {
  for (const [channel, read] of Object.entries(reads)) {
    ipcMain.on(channel, (event) => {
      try {
        event.returnValue = read();
      } catch (error) {
        console.warn(`[ipc] could not answer ${channel}`, error);
        // The page is blocked until a value is set.
        event.returnValue = null;
      }
    });
  }
}
