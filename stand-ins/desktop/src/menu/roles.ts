// The menu items that the runtime provides itself: their words, shortcuts and actions.
import type { App, BrowserWindow, WebContents } from "electron";

/**
 * Maps role names to the label, shortcut and action that a menu item falls back on. `createItem`
 * in menu.ts looks roles up here, and a click passes the app and whatever window and page have the
 * focus. Those two can be missing, so the actions on them do nothing without a target.
 */
export type RoleTarget = { app: App; window?: BrowserWindow; contents?: WebContents };

type Role = {
  label: string;
  accelerator?: string;
  /** The page carries out this shortcut by itself. */
  isEditing?: boolean;
  /** Missing for what only a real desktop can do; such a click is recorded. */
  run?(target: RoleTarget): void;
};

/**
 * These are also method names of `WebContents`, which lets `editing` call them by name.
 */
type EditCommand = "undo" | "redo" | "cut" | "copy" | "paste" | "delete" | "selectAll";
const editing = (command: EditCommand, label: string, accelerator?: string): Role => ({
  label,
  accelerator,
  isEditing: true,
  run: ({ contents }) => contents?.[command](),
});

/**
 * Keys must be lowercase, because `createItem` lowercases the role before the lookup. A name
 * without an entry makes the template fail.
 */
export const ROLES: Record<string, Role> = {
  undo: editing("undo", "Undo", "CmdOrCtrl+Z"),
  redo: editing("redo", "Redo", "CmdOrCtrl+Shift+Z"),
  cut: editing("cut", "Cut", "CmdOrCtrl+X"),
  copy: editing("copy", "Copy", "CmdOrCtrl+C"),
  paste: editing("paste", "Paste", "CmdOrCtrl+V"),
  pasteandmatchstyle: editing("paste", "Paste and Match Style"),
  delete: editing("delete", "Delete"),
  selectall: editing("selectAll", "Select All", "CmdOrCtrl+A"),
  reload: {
    label: "Reload",
    accelerator: "CmdOrCtrl+R",
    // Ctrl+Shift+R doesn't end up here: `matchesAccelerator` wants Shift to be exactly as written,
    // so that press goes to `forcereload`.
    run: ({ contents }) => contents?.reload(),
  },
  forcereload: {
    label: "Force Reload",
    accelerator: "CmdOrCtrl+Shift+R",
    run: ({ contents }) => contents?.reloadIgnoringCache(),
  },
  togglefullscreen: {
    label: "Toggle Full Screen",
    accelerator: "F11",
    run: ({ window }) => window?.setFullScreen(!window.isFullScreen()),
  },
  minimize: {
    label: "Minimize",
    accelerator: "CmdOrCtrl+M",
    run: ({ window }) => window?.minimize(),
  },
  zoom: {
    label: "Zoom",
    // Concerns the window's size, not the page's scale: a second click restores what the first one
    // maximized.
    run: ({ window }) => (window?.isMaximized() ? window.unmaximize() : window?.maximize()),
  },
  close: { label: "Close", accelerator: "CmdOrCtrl+W", run: ({ window }) => window?.close() },
  quit: { label: "Quit", accelerator: "CmdOrCtrl+Q", run: ({ app }) => app.quit() },
  toggledevtools: { label: "Toggle Developer Tools" },
  about: { label: "About" },
  services: { label: "Services" },
  hide: { label: "Hide" },
  hideothers: { label: "Hide Others" },
  unhide: { label: "Show All" },
  startspeaking: { label: "Start Speaking" },
  stopspeaking: { label: "Stop Speaking" },
  front: { label: "Bring All to Front" },
  window: { label: "Window" },
  help: { label: "Help" },
};
