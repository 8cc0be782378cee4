// The bridge script of the app windows. It runs at every load, before the page's own scripts.
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import { BRIDGE_GLOBAL } from "@ombrelay/types/desktop/bridge";
import { contextBridge, ipcRenderer, webUtils } from "electron";
import { createBridgeObject, createPageIpc } from "./bridge-object.ts";
import {
  applyShellDocumentMarkers,
  installMenuOverlayDismissListeners,
  type PageWindow,
} from "./page-document.ts";

declare const window: PageWindow;

/**
 * One wrapper serves the bridge object and both helpers below, so none of them is handed
 * `ipcRenderer` itself.
 */
const ipc = createPageIpc(ipcRenderer);

contextBridge.exposeInMainWorld(
  BRIDGE_GLOBAL,
  createBridgeObject({
    ipc,
    // The cast checks nothing at run time. A value that is no file makes this throw or return "",
    // and `pathForFile` turns both into null.
    getPathForFile: (file) => webUtils.getPathForFile(file as File),
    platform: process.platform,
    runtimeVersion: process.versions.electron,
    evalProbes: trustSwitch.devMode() || trustSwitch.evalProbes(),
  }),
);
applyShellDocumentMarkers(window, process.platform, ipc);
installMenuOverlayDismissListeners(window, ipc);
