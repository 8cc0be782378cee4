// The native application menu: what the page tells it, and what it asks of the page.

/** Which items the macOS menu offers. */
export type MacMenuState = {
  /** Whether the page can run actions now; until then their items are disabled. */
  ready: boolean;
  artifacts: boolean;
  docs: boolean;
  feedback: boolean;
  support: boolean;
  sidebarOpen: boolean;
};

export type MenuZoom = "reset" | "in" | "out";

export type MenuAction =
  | "new-chat"
  | "new-project"
  | "search-chats"
  | "all-actions"
  | "artifacts"
  | "projects"
  | "extensions"
  | "getting-started"
  | "report-bug"
  | "request-feature"
  | "get-support"
  | "keyboard-shortcuts";

export type MenuCommands = {
  __setApplicationMenuVisible(visible: boolean): boolean;
  __setApplicationMenuSettingsShown(shown: boolean): boolean;
  __setApplicationMenuMacState(state: Partial<MacMenuState>): MacMenuState;
  /** Labels by key or by role name; "{appName}" in a role's label stands for the app's name. */
  __setApplicationMenuText(words: Record<string, string>): void;
};

export type MenuPushes = {
  "ombrelay:menu:openSettings": undefined;
  "ombrelay:menu:checkForUpdates": undefined;
  "ombrelay:menu:toggleSidebar": undefined;
  "ombrelay:menu:zoom": MenuZoom;
  "ombrelay:menu:action": MenuAction;
};
