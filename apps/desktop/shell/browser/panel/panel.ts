// The owner of the built-in browser: it puts the panel's modules together around one store of tabs.
import { ENGLISH_PANEL_TEXT } from "@ombrelay/types/desktop/browser";
import type { WebContents, WebContentsView } from "electron";
import type { Push } from "../../bridge/push.ts";
import type { UnsavedText } from "../../windows/unsaved-text.ts";
import { onCloseKey, onReloadKey } from "../menu-keys.ts";
import { createMenus, type MenuNeeds } from "../menus/menus.ts";
import { createMenuOverlay, type OverlayNeeds } from "../menus/overlay.ts";
import { installPageZoom } from "../page-zoom.ts";
import { onPaneKey } from "../pane-key.ts";
import { onClickOrKey } from "../popup-gate.ts";
import { createSiteQuestions } from "../site-questions.ts";
import { type ChannelNeeds, createBrowserChannels } from "./channels.ts";
import { createDownloads } from "./downloads/downloads.ts";
import { createAgentAccess } from "./for-agent.ts";
import { browserStatePayload } from "./listing.ts";
import { createLoads } from "./loads.ts";
import { createNotices } from "./notices.ts";
import { takeOverDialogs } from "./page-dialogs.ts";
import { followPageHealth } from "./page-health.ts";
import { createLinkRules, type LinkNeeds } from "./page-links.ts";
import { createSavedTabs } from "./saved-tabs.ts";
import { createSelection } from "./selection.ts";
import { createTabStore } from "./store.ts";
import { type BrowserTab, isAgentsTab, livePageOf, noteClickOrKey, takeStep } from "./tab.ts";
import { createTabLife } from "./tab-life.ts";
import { createTabs, type Tabs, type ViewNeeds } from "./tabs.ts";
import { createTabViews, type WindowNeeds } from "./views.ts";

// biome-ignore format: one subject a line
export type PanelNeeds =
  & ChannelNeeds
  & LinkNeeds
  & MenuNeeds
  & OverlayNeeds
  & ViewNeeds
  & WindowNeeds
  & {
    savedTabsFile: string;
    unsavedText: UnsavedText;
    /** Sends to every app window. */
    broadcast(...push: Push): void;
    clearPartition(): Promise<void>;
  };

export type BrowserPanel = ReturnType<typeof createBrowserPanel>;

/** Makes no window and no view yet. */
export function createBrowserPanel(needs: PanelNeeds) {
  const isMac = needs.platform === "darwin";
  const store = createTabStore();
  const notices = createNotices();
  const text = { ...ENGLISH_PANEL_TEXT };
  const savedTabs = createSavedTabs(needs.savedTabsFile);
  /** From the restore until the last window closes, so the file keeps the tabs of that moment. */
  let savingTabs = false;

  const overlay = createMenuOverlay({ ...needs, isAgentsTurn: store.isAgentsTurn });
  const siteQuestions = createSiteQuestions({
    send: (questions) => needs.broadcast("ombrelay:browser:site-questions", questions),
  });
  const shared = { ...needs, store, notices, text, overlay, siteQuestions, sendBrowserState };
  const menus = createMenus(shared);
  const views = createTabViews({ ...shared, wake: (tab) => tabs.wake(tab) });
  const selection = createSelection({ ...shared, views });
  const tabs: Tabs = createTabs({ ...shared, views, selection, followPage });
  const life = createTabLife({ ...shared, ...selection });
  const parts = { ...shared, views, selection, tabs, life };
  const installLinkRules = createLinkRules(parts);
  const downloads = createDownloads({ ...parts, asksMember: siteQuestions.asks });

  function sendBrowserState() {
    const state = browserStatePayload(store, text);
    needs.broadcast("ombrelay:browser:state", state);
    if (!savingTabs) return;
    savedTabs.saveMemberTabs({
      ...state,
      tabs: state.tabs.filter(({ id }) => store.byId(id)?.owner === "member"),
    });
  }

  function followPage(tab: BrowserTab, view: WebContentsView) {
    const page = view.webContents;
    siteQuestions.watch(page, tab);
    menus.attachEditMenu(page, { surface: "page", host: () => views.windowOf(tab), view });
    takeOverDialogs(tab, page);
    needs.unsavedText.watch(tab, page, () => tab.holder === "member");
    onClickOrKey(page, () => noteClickOrKey(tab));
    installPageZoom(page, isMac);
    onCloseKey(page, isMac, {
      press() {
        views.passKeyboardOn(tab);
        void selection.closeForMember(tab);
      },
    });
    const reload = () => tabs.reloadBrowserTab(tab);
    onReloadKey(page, isMac, { press: () => takeStep(tab, reload) });
    onPaneKey(page, () => views.windowOf(tab)?.webContents);
    installLinkRules(tab, page);
    followPageHealth(tab, view, sendBrowserState);
    page.once("destroyed", () => selection.forgetEndedTab(tab));
  }

  /** For the first app window. The tabs keep their ids, by which the window's page knows them. */
  function restoreTabs() {
    const { tabs: saved, activeTabId } = savedTabs.read();
    for (const { id: tabId, url, label, chatId } of saved) {
      if (store.byId(tabId)) continue;
      const fields = { tabId, chatId, restored: { url, label } };
      tabs.createBrowserTab(undefined, { ...fields, select: tabId === activeTabId });
    }
    savingTabs = true;
  }

  /** For the last app window's close. Where the app outlives it, a scheduled run needs its tabs. */
  function destroy({ keepAgentTabs = false } = {}) {
    savedTabs.saveMemberTabsNow();
    savingTabs = false;
    store.forgetScreens();
    overlay.destroy();
    for (const tab of store.all()) if (!isAgentsTab(tab) || !keepAgentTabs) selection.discard(tab);
    store.setActive(undefined);
    views.hideAll();
    if (!keepAgentTabs) views.destroyParking();
    sendBrowserState();
  }

  /** Leaves nothing of the member. Tabs close first, so that no page writes its storage back. */
  async function endSession() {
    downloads.cancelAll();
    selection.closeAllBrowserTabs();
    notices.dropAll();
    // Also without a window, or the next one would bring the tabs back.
    savedTabs.saveMemberTabs({ tabs: [], activeTabId: null });
    savedTabs.saveMemberTabsNow();
    await needs.clearPartition();
  }

  return {
    attachEditMenu: menus.attachEditMenu,
    /** For an app window, whose own page has the address bar. */
    listenToKeys(page: WebContents, windowName: string) {
      const showsTab = () => store.screen(windowName).panel === "browser" && store.all().length > 0;
      onCloseKey(page, isMac, {
        isForPage: showsTab,
        press: () => selection.closeForMember(views.tabInFrontOf(windowName)),
      });
      onPaneKey(page, () => {
        const tab = showsTab() ? views.tabInFrontOf(windowName) : undefined;
        return tab && views.isShown(tab) && !tab.failure ? livePageOf(tab) : undefined;
      });
    },
    hideWindow(name: string) {
      store.forgetScreen(name);
      views.hideWindow(name);
    },
    handleDownloads: downloads.handleDownloads,
    restoreTabs,
    destroy,
    endSession,
    channels: createBrowserChannels({ ...parts, menus, destroy }),
    listenToMenuOverlay: overlay.listen,

    ...createAgentAccess(parts),
    ...createLoads({ ...parts, downloads }),
    asksMember: siteQuestions.asks,
    takeNotices: notices.takeNotices,
    downloadsSettled: downloads.downloadsSettled,
    /** Sets the one listener that is called when the view of a chat's tab is given a size. */
    onPlaced: views.onPlaced,
  };
}
