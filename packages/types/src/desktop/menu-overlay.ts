// The page "overlay.html", which draws the menus that must lie above native views.

/** The name of its bridge object in the page's global scope. */
export const MENU_OVERLAY_GLOBAL = "__OMBRELAY_MENU_OVERLAY__";

export const MENU_OVERLAY_CHANNELS = {
  show: "ombrelay:menu-overlay:show",
  ready: "ombrelay:menu-overlay:ready",
  choose: "ombrelay:menu-overlay:choose",
  close: "ombrelay:menu-overlay:close",
  /** Sent by every other page, at a click, a key or a turn of the wheel. */
  dismiss: "ombrelay:menu-overlay:dismiss",
} as const;

export type OverlayMenuItem = {
  id: string;
  label: string;
  shortcut?: string;
  disabled?: boolean;
  separatorBefore?: boolean;
  iconName?: "copy" | "external" | "close";
};

export type OverlayMenu = {
  id: string;
  source: "tab" | "page";
  /** The menu's name for a screen reader. */
  label: string;
  items: OverlayMenuItem[];
  theme: "dark" | "light";
  /** False for a menu that was opened from the keyboard. */
  pointer: boolean;
};

export type MenuOverlayBridge = {
  ready(): void;
  /** Replaces any earlier listener, and repeats the latest menu to it. Returns its remover. */
  onShow(callback: (menu: OverlayMenu) => void): () => void;
  choose(requestId: string, itemId: string): void;
  close(requestId: string): void;
};
