// What the app's process shares with the viewer's page and with the control client. Types only.

export type Rect = { x: number; y: number; width: number; height: number };

export type MessageBox = {
  kind: "message-box";
  windowId: number | null;
  type: string;
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  defaultId: number;
  cancelId: number;
};

export type Picker = {
  kind: "picker";
  windowId: number | null;
  picks: "file" | "folder" | "save";
  multiple: boolean;
  title: string;
  buttonLabel: string;
  defaultPath: string;
  filters: { name: string; extensions: string[] }[];
};

export type ShownInput =
  | MessageBox
  | Picker
  | { kind: "notification"; title: string; body: string }
  | { kind: "opened-address"; url: string }
  | { kind: "opened-path"; path: string }
  | { kind: "revealed-path"; path: string }
  | { kind: "trashed"; path: string; movedTo: string }
  | { kind: "call"; name: string; args: unknown[] };

/** `open` is true while a message box, picker or notification waits for its answer. */
export type Shown = ShownInput & { id: number; open: boolean };
export type ShownOf<Kind extends Shown["kind"]> = Extract<Shown, { kind: Kind }>;

/** For a message box a `button` (index or label), for a picker `paths`, for a notification `click`. */
export type Answer = { button?: number | string; paths?: string[]; click?: boolean };

export type MenuEntry = {
  label: string;
  type: string;
  enabled: boolean;
  checked: boolean;
  role?: string;
  accelerator?: string;
  submenu?: MenuEntry[];
};

/** A window's own page, or a view above it. */
export type Layer = { pageId: number; url: string; bounds: Rect; trouble?: "crashed" | "hanging" };

export type WindowState = {
  id: number;
  title: string;
  /** True for a window of the member's browser, which the app doesn't see. */
  foreign: boolean;
  visible: boolean;
  minimized: boolean;
  focused: boolean;
  menuBarVisible: boolean;
  bounds: Rect;
  /** From bottom to top. */
  layers: Layer[];
};

export type Modifiers = { alt: boolean; control: boolean; meta: boolean; shift: boolean };
type Point = { x: number; y: number };

export type KeyInput = Modifiers & {
  type: "keyDown" | "keyUp";
  key: string;
  code: string;
  keyCode: number;
  isAutoRepeat: boolean;
  /** What the key types, if anything. */
  text?: string;
};

/** Points are in the pixels of the page's window or view. Buttons are numbered as in the DOM. */
export type MouseInput = Modifiers &
  Point & {
    type: "mouseDown" | "mouseUp" | "mouseMove" | "mouseWheel";
    button: number;
    buttons: number;
    clickCount: number;
    deltaX?: number;
    deltaY?: number;
  };

export type ViewerScreen = { width: number; height: number; density: number; isDark: boolean };

export type FromViewer =
  | { kind: "screen"; screen: ViewerScreen }
  | { kind: "drawn"; pageId: number }
  | { kind: "mouse"; pageId: number; input: MouseInput }
  | { kind: "drop"; pageId: number; point: Point; paths: string[] }
  | { kind: "key"; input: KeyInput }
  | { kind: "text"; text: string }
  | { kind: "paste"; text: string }
  | { kind: "revive"; pageId: number };

export type ViewerState = {
  appName: string;
  home: string;
  isDark: boolean;
  windows: WindowState[];
  menu: MenuEntry[];
  /** Message boxes, pickers and notifications that wait for an answer. */
  open: Shown[];
};

/** A picture comes as a binary message: the page's id in four bytes, then a PNG or JPEG file. */
export type ToViewer =
  | { kind: "state"; state: ViewerState }
  | { kind: "pointer"; pageId: number; cursor: string; tooltip: string }
  | { kind: "copied"; text: string }
  | { kind: "happened"; entry: Shown };

export type FolderListing = {
  path: string;
  parent: string;
  /** What to put between `path` and a name in it. */
  separator: string;
  /** The last part of the path that was asked for, when that was no folder. */
  name: string;
  entries: { name: string; isFolder: boolean }[];
};
