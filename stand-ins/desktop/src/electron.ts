// What the name "electron" resolves to while an app runs on the stand-in.
import { API_KEY } from "./settings.ts";

const electron: typeof Electron.CrossProcessExports = Reflect.get(globalThis, API_KEY);

export const {
  app,
  autoUpdater,
  BrowserWindow,
  clipboard,
  dialog,
  ipcMain,
  Menu,
  MenuItem,
  nativeImage,
  nativeTheme,
  net,
  Notification,
  powerMonitor,
  protocol,
  safeStorage,
  screen,
  session,
  shell,
  systemPreferences,
  View,
  webContents,
  WebContentsView,
} = electron;

// The second name makes `require("electron")` return the same object.
export { electron as default, electron as "module.exports" };
