// Makes tabs and their views.
import { BROWSER_DEFAULT_URL } from "@ombrelay/types/desktop/browser";
import type {
  WebContents,
  WebContentsView,
  WebContentsViewConstructorOptions,
  WebPreferences,
} from "electron";
import { normalizeBrowserUrl } from "../addresses.ts";
import { BROWSER_SESSION_PARTITION } from "../partition.ts";
import { inNotice, type Notices } from "./notices.ts";
import type { Selection } from "./selection.ts";
import type { NewTab, TabStore } from "./store.ts";
import {
  type AgentsTab,
  type BrowserTab,
  isAgentsTab,
  lastUseOf,
  livePageOf,
  shownUrlOf,
  startLoad,
} from "./tab.ts";
import type { TabViews } from "./views.ts";

const CHAT_TAB_LIMIT = 6;
/**
 * How many tabs stay open, over all chats, once their agents have stopped. Each costs as much memory as
 * a small program, and the app may run for weeks without a chat being archived.
 */
const LEFT_TAB_LIMIT = 20;

export type ViewNeeds = {
  createView(options: WebContentsViewConstructorOptions): WebContentsView;
  tabBridgeScript: string;
};

type Needs = ViewNeeds & {
  store: TabStore;
  views: TabViews;
  selection: Selection;
  notices: Notices;
  /** Installs the listeners on a tab's new view. */
  followPage(tab: BrowserTab, view: WebContentsView): void;
  sendBrowserState(): void;
};

type TabOptions = NewTab & {
  select?: boolean;
  /** The page that the web view has made for a pop-up, and is already loading. */
  popup?: WebContents;
};

export type Tabs = ReturnType<typeof createTabs>;

export function createTabs(needs: Needs) {
  const { store, views, selection, sendBrowserState } = needs;

  const preferencesOf = (tab: BrowserTab): WebPreferences => ({
    partition: BROWSER_SESSION_PARTITION,
    preload: needs.tabBridgeScript,
    sandbox: true,
    contextIsolation: true,
    nodeIntegration: false,
    // An agent's tab works unseen.
    backgroundThrottling: !isAgentsTab(tab),
    // Each tab has its own zoom, and the other tabs of its site keep theirs.
    zoomMode: "isolated",
    // From a page's second alert on, the member can turn off the others.
    safeDialogs: true,
    // The PDF viewer.
    plugins: true,
    // A page's full screen fills its view and leaves the window alone.
    disableHtmlFullscreenWindowResize: true,
  });

  function initializeBrowserTab(tab: BrowserTab, popup?: WebContents): WebContentsView {
    if (tab.view) return tab.view;
    const webPreferences = preferencesOf(tab);
    const view = needs.createView({ webPreferences, ...(popup && { webContents: popup }) });
    Object.assign(tab, { view, contents: view.webContents });
    needs.followPage(tab, view);
    // So that the stored partition never brings an earlier page back by itself.
    if (!popup) void startLoad(view.webContents, BROWSER_DEFAULT_URL);
    return view;
  }

  function makeRoomInChat(chatId: string) {
    const held = store.agentTabsOf(chatId);
    if (held.length < CHAT_TAB_LIMIT) return;
    const oldest = held.find((tab) => !tab.holdsMembersText) ?? held[0]!;
    const why = `a chat keeps at most ${CHAT_TAB_LIMIT} tabs, and it was this chat's least recently used`;
    closeForRoom(oldest, why);
  }

  /** A restart closes them all. Until then, those go that nobody has used for longest. */
  function closeLongLeft() {
    const left = store.all().filter(isAgentsTab).filter(isLeft);
    const longestFirst = left.sort((one, other) => lastUseOf(one) - lastUseOf(other));
    for (const tab of longestFirst.slice(0, -LEFT_TAB_LIMIT)) {
      closeForRoom(tab, "it had not been used for long, and other chats have opened pages since");
    }
  }

  const isLeft = (tab: BrowserTab) =>
    tab.holder !== "agent" &&
    !tab.usedBy &&
    !tab.holdsMembersText &&
    !views.hasPane(tab) &&
    tab !== store.active();

  function closeForRoom(tab: AgentsTab, why: string) {
    const line = `Browser tab ${tab.tabId} (${inNotice(shownUrlOf(tab))}) was closed: ${why}.`;
    needs.notices.tell(tab, `closed ${tab.tabId}`, line);
    selection.closeBrowserTab(tab);
  }

  function createBrowserTab(
    address: unknown,
    { select = true, popup, ...fields }: TabOptions = {},
  ) {
    if (fields.chatId && fields.owner === "agent") {
      makeRoomInChat(fields.chatId);
      closeLongLeft();
    }
    const tab = store.add(fields);
    if (!tab.restored) initializeBrowserTab(tab, popup);
    views.putAway(tab);
    if (select || (!store.active() && tab.chatId === null)) selection.selectBrowserTab(tab);
    else sendBrowserState();
    const url = normalizeBrowserUrl(address);
    if (tab.contents && url !== BROWSER_DEFAULT_URL) {
      tab.isArriving = true;
      void startLoad(tab.contents, url);
    }
    return tab;
  }

  /** A restored tab costs no page until it is first shown or reloaded. */
  function wake(tab: BrowserTab): WebContentsView {
    const view = initializeBrowserTab(tab);
    const { restored } = tab;
    if (!restored || restored.isLoading) return view;
    restored.isLoading = true;
    void startLoad(view.webContents, restored.url).then(() => {
      if (tab.restored !== restored) return;
      tab.restored = undefined;
      sendBrowserState();
    });
    return view;
  }

  function reloadBrowserTab(tab: BrowserTab) {
    if (!tab.view) return void wake(tab);
    if (!tab.unresponsive) return livePageOf(tab)?.reload();
    // A page that hangs would ignore a reload. It loads again once its renderer is gone.
    tab.restarting = true;
    livePageOf(tab)?.forcefullyCrashRenderer();
  }

  return { createBrowserTab, initializeBrowserTab, wake, reloadBrowserTab, preferencesOf };
}
