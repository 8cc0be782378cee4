// The bridge script of browser tabs. They show any web page, so it gives the page nothing.
import { ipcRenderer } from "electron";
import { installMenuOverlayDismissListeners, type PageWindow } from "../bridge/page-document.ts";

declare const window: PageWindow;

installMenuOverlayDismissListeners(window, { send: (channel) => ipcRenderer.send(channel) });
