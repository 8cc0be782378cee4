// The bridge script of "overlay.html".
import {
  MENU_OVERLAY_CHANNELS as CHANNELS,
  MENU_OVERLAY_GLOBAL,
  type MenuOverlayBridge,
  type OverlayMenu,
} from "@ombrelay/types/desktop/menu-overlay";
import { contextBridge, ipcRenderer } from "electron";

function createOverlayBridge(): MenuOverlayBridge {
  // Kept so that a menu sent before the page subscribes is handed over as soon as it does.
  let latest: OverlayMenu | undefined;
  let listener: ((menu: OverlayMenu) => void) | undefined;
  ipcRenderer.on(CHANNELS.show, (_event, menu: OverlayMenu) => {
    latest = menu;
    listener?.(menu);
  });

  return {
    ready: () => ipcRenderer.send(CHANNELS.ready),
    onShow(callback) {
      // There is one listener at a time: a later callback replaces the earlier one.
      listener = callback;
      if (latest) callback(latest);
      return () => {
        // A replaced subscriber may unsubscribe late, and this must not drop the listener that
        // took its place.
        if (listener === callback) listener = undefined;
      };
    },
    choose: (requestId, itemId) => ipcRenderer.send(CHANNELS.choose, { requestId, itemId }),
    close: (requestId) => ipcRenderer.send(CHANNELS.close, { requestId }),
  };
}

contextBridge.exposeInMainWorld(MENU_OVERLAY_GLOBAL, createOverlayBridge());
