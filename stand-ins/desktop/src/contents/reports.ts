// What the watcher inside each page reports, because the protocol has no event for it. Types only.

export type KeyPress = {
  key: string;
  control: boolean;
  meta: boolean;
  alt: boolean;
  shift: boolean;
};

export type MenuRequest = {
  /** In CSS pixels; missing when the click was in a frame. */
  point?: { x: number; y: number };
  isEditable: boolean;
  selectionText: string;
  linkURL: string;
  srcURL: string;
  mediaType: "none" | "image";
  menuSourceType: "mouse" | "keyboard";
  canUndo: boolean;
  canRedo: boolean;
};

export type PageReport =
  | { kind: "title"; title: string }
  | { kind: "icons"; urls: string[] }
  | { kind: "context-menu"; request: MenuRequest }
  | { kind: "unhandled-key"; press: KeyPress }
  | { kind: "pointer"; cursor: string; tooltip: string }
  | { kind: "copied"; text: string };
