// Which tab is in front, when a tab may come forward by itself, and closing tabs.
import { pushTo } from "../../bridge/push.ts";
import { closePage } from "../../windows/native-views.ts";
import type { UnsavedText } from "../../windows/unsaved-text.ts";
import type { MenuOverlay } from "../menus/overlay.ts";
import type { Notices } from "./notices.ts";
import type { TabStore } from "./store.ts";
import { type BrowserTab, isAgentsTab } from "./tab.ts";
import type { TabViews, WindowNeeds } from "./views.ts";

type Needs = Pick<WindowNeeds, "getWindow" | "windowNamed"> & {
  store: TabStore;
  views: TabViews;
  notices: Notices;
  overlay: Pick<MenuOverlay, "hide">;
  unsavedText: Pick<UnsavedText, "mayEnd">;
  sendBrowserState(): void;
};

export type Selection = ReturnType<typeof createSelection>;

export function createSelection(needs: Needs) {
  const { store, views, getWindow, unsavedText, sendBrowserState } = needs;
  /** The window that shows the chat, or else the one used last. */
  const windowFor = (chatId: string | null) => needs.windowNamed(store.windowShowing(chatId));
  const tellPanelClosed = () => pushTo(getWindow(), "ombrelay:browser:panel-closed");

  function selectBrowserTab(tab: BrowserTab) {
    needs.overlay.hide();
    const former = store.active();
    store.setActive(tab);
    if (former && former !== tab && !views.hasPane(former)) views.putAway(former);
    views.place();
    sendBrowserState();
  }

  function discard(tab: BrowserTab) {
    views.forget(tab);
    store.remove(tab);
    closePage(tab.contents);
  }

  function activateFirstListed() {
    store.setActive(store.all().find(store.listedOnScreen));
  }

  function closeBrowserTab(tab: BrowserTab | undefined): string | null {
    if (!tab || !store.holds(tab)) return null;
    const [at, wasActive] = [store.all().indexOf(tab), tab === store.active()];
    discard(tab);
    if (wasActive) {
      const [before, after] = [store.all().slice(0, at), store.all().slice(at)];
      const next = after.find(store.listedOnScreen) ?? before.findLast(store.listedOnScreen);
      store.setActive(next);
      if (next) views.place();
      else views.hideAll();
      if (!next && store.listedOnScreen(tab)) tellPanelClosed();
    }
    sendBrowserState();
    return tab.tabId;
  }

  /** Closes what the chat's panel lists or, without a chat, every tab. */
  function closeAllBrowserTabs(chatId?: string): string[] {
    const closing = store.listedFor(chatId);
    if (closing.length === 0) return [];
    const hadActive = store.active() !== undefined;
    closing.forEach(discard);
    views.hideAll();
    if (hadActive && !store.active()) activateFirstListed();
    tellPanelClosed();
    sendBrowserState();
    return closing.map(({ tabId }) => tabId);
  }

  function showInPanel(tab: BrowserTab) {
    const { chatId, tabId } = tab;
    if (store.listedOnScreen(tab)) selectBrowserTab(tab);
    pushTo(windowFor(chatId), "ombrelay:browser:panel-opened", { chatId, tabId });
  }

  function bringForward(tab: BrowserTab) {
    const former = store.active();
    if (former && former !== tab && views.isShown(former)) tab.cameOverId = former.tabId;
    showInPanel(tab);
  }

  /** From a pop-up that was in front, back to the page that the member was on. */
  function returnFrom({ openerId, cameOverId }: BrowserTab, wasShown: boolean): boolean {
    if (!openerId) return false;
    const former = [cameOverId, openerId]
      .map(store.byId)
      .find((one) => one && store.listedOnScreen(one));
    if (!former) return false;
    if (wasShown) showInPanel(former);
    else selectBrowserTab(former);
    return true;
  }

  /** From a pop-up that has nothing more for the agent, back to the page that opened it. */
  function leadAgentBack(tab: BrowserTab, why: string) {
    const opener = store.byId(tab.openerId);
    if (!opener || !isAgentsTab(tab)) return;
    const latest = store.agentTabsOf(tab.chatId).findLast(({ usedBy }) => usedBy === tab.usedBy);
    // The agent may have gone on to another tab by itself.
    const current = latest && latest !== tab ? latest : opener;
    store.markUsed(current);
    const line = `The pop-up in browser tab ${tab.tabId} ${why}. This chat's current tab is ${current.tabId} again.`;
    needs.notices.tell(tab, `opened ${tab.tabId}`, line);
  }

  return {
    selectBrowserTab,
    closeBrowserTab,
    closeAllBrowserTabs,
    discard,

    /** For the member, who may want to keep a text that they have typed in the tab. */
    async closeForMember(tab: BrowserTab | undefined): Promise<string | null> {
      return (await unsavedText.mayEnd(tab ? [tab] : [])) ? closeBrowserTab(tab) : null;
    },
    async closeAllForMember(chatId: string): Promise<string[]> {
      return (await unsavedText.mayEnd(store.listedFor(chatId))) ? closeAllBrowserTabs(chatId) : [];
    },
    bringForward,

    /** Only for the chat in view, and never over a file or an artifact that the member looks at. */
    mayComeForward(chatId: string): boolean {
      const [window, screen] = [windowFor(chatId), store.screen(store.windowShowing(chatId))];
      if (!window || window.isDestroyed() || window.isMinimized() || !window.isVisible())
        return false;
      return chatId === screen.chatId && screen.panel !== "other";
    },

    /**
     * For a tab that was opened for an address which is a file. The web view may need the tab until
     * the download has ended.
     */
    async leaveEmptyTab(tab: BrowserTab, downloaded: Promise<unknown>) {
      if (tab === store.active()) returnFrom(tab, views.isShown(tab));
      if (tab.holder !== "member") {
        leadAgentBack(tab, "is a file and shows no page");
        // The first to go when the chat needs room.
        tab.usedAt = 0;
      }
      await downloaded;
      tab.wasFile = true;
      // The member may have gone on to a page in it meanwhile. The agent may be waiting in it.
      if (tab.isArriving && tab.holder !== "agent") closeBrowserTab(tab);
    },

    closeChatTabs(chatId: string): string[] {
      needs.notices.drop(chatId);
      return store.all().flatMap((tab) => (tab.chatId === chatId && closeBrowserTab(tab)) || []);
    },
    /** For a page that has ended by itself, such as a pop-up that closed its window. */
    forgetEndedTab(tab: BrowserTab) {
      if (!store.holds(tab)) return;
      const [wasActive, wasShown] = [tab === store.active(), views.isShown(tab)];
      leadAgentBack(tab, "has closed");
      discard(tab);
      if (wasActive && returnFrom(tab, wasShown)) return;
      if (wasActive) activateFirstListed();
      if (wasActive) views.place();
      sendBrowserState();
    },
  };
}
