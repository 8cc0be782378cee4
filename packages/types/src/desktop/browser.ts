// The built-in browser, as the window's page sees it. A request without a tab id means the active tab.
import type { Bounds, Point, Still } from "./native-views.ts";

/** The page of a tab that has loaded nothing yet. */
export const BROWSER_DEFAULT_URL = "about:blank";

export type TabFailureReason =
  | "address_not_found"
  | "connection_refused"
  | "offline"
  | "timed_out"
  | "certificate"
  | "load_failed"
  | "crashed";

export type PanelTab = {
  id: string;
  type: "browser";
  label: string;
  url: string;
  favicon: string | null;
  status: "unresponsive" | "loading" | "failed" | "crashed" | "ready";
  /** Stays until a page commits, so also while the tab loads again. */
  reason: TabFailureReason | null;
  canGoBack: boolean;
  canGoForward: boolean;
  /** Null for a tab that every chat's panel lists. */
  chatId: string | null;
};

export type BrowserState = { activeTabId: string | null; tabs: PanelTab[] };

/** The chat in view, and what its side panel shows. */
export type ScreenReport = { chatId: string | null; panel: "closed" | "browser" | "other" };

export type SiteQuestion = { id: string; site: string } & (
  | { kind: "sign-in" }
  | { kind: "certificate"; certificates: { id: string; name: string; issuer: string }[] }
);

/** Null declines. */
export type SiteReply = { username: string; password: string } | { certificate: string } | null;

export type MessageMenuFacts = Partial<
  Record<"selected" | "canCopyMessage" | "canQuote" | "canBranch" | "openInNewWindow", boolean>
>;

/** The texts that the shell draws itself. The page sends them in the app's language. */
export const ENGLISH_PANEL_TEXT = {
  newTab: "New tab",
  copyLink: "Copy link",
  openInBrowser: "Open in browser",
  closeTab: "Close tab",
  closeAllTabs: "Close all tabs",
  tabMenu: "Tab menu",
  undo: "Undo",
  redo: "Redo",
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  selectAll: "Select all",
  copyLinkAddress: "Copy link address",
  copyImage: "Copy image",
  copyMessage: "Copy message",
  quoteInReply: "Quote in reply",
  branchInNewChat: "Continue from here in a new chat",
  openInNewWindow: "Open in new window",
  textMenu: "Text menu",
  sentToArtifact: "Artifact opened in its own tab",
  sentToArtifactPage:
    "This link is a published Artifact, so it opened in a tab of its own in the side panel.",
};

export type PanelText = typeof ENGLISH_PANEL_TEXT;

export type BrowserCommands = {
  /** Whether the agent may use the browser. It is on after each start, until the page says this. */
  __setBrowserSwitchedOn(on: boolean): boolean;
};

export type BrowserChannels = {
  /** `windowName` is "app:" and a window's id, or a pane window's name; else the sending window. */
  "ombrelay:browser:show"(bounds: Bounds, tabId?: string, windowName?: string): void;
  /** Without a tab id, hides every tab. */
  "ombrelay:browser:hide"(tabId?: string): void;
  "ombrelay:browser:still"(tabId?: string): Still | null;
  "ombrelay:browser:screen"(report: ScreenReport): void;
  /** Takes what the member typed: an address, or words to search for. */
  "ombrelay:browser:navigate"(typed: string, tabId?: string): void;
  "ombrelay:browser:back"(tabId?: string): void;
  "ombrelay:browser:forward"(tabId?: string): void;
  "ombrelay:browser:reload"(tabId?: string): void;
  "ombrelay:browser:stop"(tabId?: string): void;
  "ombrelay:browser:bounds"(bounds: Bounds, tabId?: string): void;
  "ombrelay:browser:state"(): BrowserState;
  "ombrelay:browser:setText"(words: Partial<PanelText>): void;
  "ombrelay:browser:createTab"(url?: string, chatId?: string): { tabId: string };
  "ombrelay:browser:closeTab"(tabId?: string): string | null;
  /** Closes what that chat's panel lists: the chat's tabs and those of no chat. */
  "ombrelay:browser:closeAllTabs"(chatId?: string): string[];
  /** For a chat that is archived or deleted. */
  "ombrelay:browser:closeChatTabs"(chatId: string): string[];
  "ombrelay:browser:selectTab"(tabId: string): string | null;
  "ombrelay:browser:reorderTabs"(tabIds: string[]): PanelTab[];
  "ombrelay:browser:listTabs"(): PanelTab[];
  "ombrelay:browser:siteQuestions"(): SiteQuestion[];
  "ombrelay:browser:answerSiteQuestion"(id: string, reply: SiteReply): void;
  /** `pointer` is false for a menu that was opened from the keyboard. */
  "ombrelay:browser:tabContextMenu"(
    tabId: string,
    point: Point,
    chatId: string | undefined,
    pointer: boolean,
  ): void;
  /** Returns the id of the chosen row. The shell does "copy"; the page does every other row. */
  "ombrelay:browser:messageContextMenu"(point: Point, facts: MessageMenuFacts): string | null;
  "ombrelay:browser:destroy"(): void;
};

export type BrowserPushes = {
  "ombrelay:browser:state": BrowserState;
  "ombrelay:browser:site-questions": SiteQuestion[];
  "ombrelay:browser:panel-opened": { chatId: string | null; tabId: string };
  "ombrelay:browser:panel-closed": undefined;
  "ombrelay:browser:link-copied": undefined;
  /** Another window has taken the tab with this id. */
  "ombrelay:browser:shown-elsewhere": string;
};
