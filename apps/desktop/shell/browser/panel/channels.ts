// The requests through which the window's page uses the browser.
import { BROWSER_NEW_TAB_URL } from "@ombrelay/foundation/build/build-settings";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textOf } from "@ombrelay/foundation/values/texts";
import {
  BROWSER_DEFAULT_URL,
  type BrowserChannels,
  type PanelText,
} from "@ombrelay/types/desktop/browser";
import { rawText } from "../../bridge/arguments.ts";
import type { Handlers, RequestEvent } from "../../bridge/handlers.ts";
import { wholeBox } from "../../windows/native-views.ts";
import { addressBarUrl } from "../addresses.ts";
import type { Menus } from "../menus/menus.ts";
import type { SiteQuestions } from "../site-questions.ts";
import { browserStatePayload } from "./listing.ts";
import type { Selection } from "./selection.ts";
import type { TabStore } from "./store.ts";
import { type BrowserTab, livePageOf, noteUse, shownUrlOf, startLoad, takeStep } from "./tab.ts";
import type { Tabs } from "./tabs.ts";
import type { TabViews } from "./views.ts";

export type ChannelNeeds = {
  organisationSwitchedOff(): boolean;
  /** "app:" and the id of the app window whose page asks. */
  senderWindowName(event: RequestEvent): string | undefined;
};

type Needs = ChannelNeeds & {
  store: TabStore;
  views: TabViews;
  selection: Selection;
  tabs: Tabs;
  menus: Menus;
  siteQuestions: SiteQuestions;
  /**
   * The setText request overwrites the fields of this very object, so those who share it read the
   * new words. A copy would keep the old ones.
   */
  text: PanelText;
  sendBrowserState(): void;
  destroy(): void;
};

/**
 * Builds the handlers around one set of shared parts. A request with a tab's id is about that tab;
 * one without is about the active tab or the whole panel, depending on the channel. Arguments come
 * from the page unchecked, so the handlers convert them before use.
 */
export function createBrowserChannels(needs: Needs): Handlers<BrowserChannels> {
  const { store, views, selection, tabs, menus, text, senderWindowName, sendBrowserState } = needs;
  const state = () => browserStatePayload(store, text);
  // An id is looked up as it is and doesn't fall back to the active tab, so a late request for a
  // closed tab can't hit another one.
  const tabOrActive = (tabId: unknown) => (tabId ? store.byId(String(tabId)) : store.active());

  /** A window that has lost a tab to another may no longer hide or size it. */
  function tabOfSender(event: RequestEvent, tabId: unknown) {
    // An unknown tab and one that another window has taken look the same to the caller: undefined,
    // and nothing is done.
    const tab = store.byId(tabId);
    return tab && !views.isTakenFrom(tab, senderWindowName(event)) ? tab : undefined;
  }

  /** What the member loads in an agent's tab is theirs, also while the agent is at work there. */
  function steer(tab: BrowserTab | undefined, step: (tab: BrowserTab) => unknown) {
    if (!tab) return;
    // The tab changes hands before the step runs, so what the step loads already counts as the
    // member's.
    if (tab.holder !== "member") {
      tab.holder = "member";
      // Lays the page out for them.
      views.place();
    }
    noteUse(tab);
    takeStep(tab, () => step(tab));
  }

  /** Without a chat's id, it is a tab of the chat that the asking window shows. */
  function createMembersTab(event: RequestEvent, address?: string, id?: string) {
    const chatId = id ?? store.screen(senderWindowName(event)).chatId;
    // Both requests that can make a tab, navigate and createTab, come through here, so the switch
    // stops them before a tab exists.
    if (needs.organisationSwitchedOff()) {
      throw new Error("The organization's administrator has turned off the browser.");
    }
    return tabs.createBrowserTab(address, { chatId });
  }

  return {
    "ombrelay:browser:show"(event, bounds, tabId, name) {
      // An id means a pane with that one tab, and no id means the panel. With an unknown id
      // nothing is shown, because the return below doesn't depend on the tab being found.
      const [tab, box] = [store.byId(tabId), wholeBox(bounds)];
      // A name that the page passes wins over the name of the window that asks.
      const windowName = textOf(name) || senderWindowName(event);
      if (tab && box) views.showPane(tab, { box, windowName });
      if (tabId) return;
      views.showPanel(box);
      sendBrowserState();
    },
    "ombrelay:browser:hide"(event, tabId) {
      const tab = tabOfSender(event, tabId);
      if (tab) views.hideTab(tab);
      // This tests the id and not the tab. Otherwise a stale id, or a tab that another window has
      // taken, would hide everything.
      if (!tabId) views.hideAll();
    },
    "ombrelay:browser:bounds"(event, bounds, tabId) {
      const [tab, box] = [tabOfSender(event, tabId), wholeBox(bounds)];
      if (tab && box) views.resizePane(tab, box);
      if (!tabId) views.resizePanel(box);
    },
    "ombrelay:browser:still"(_event, tabId) {
      const tab = store.byId(tabId);
      // An id without a tab gives null, while no id at all leaves the choice of tab to the views.
      return tabId && !tab ? null : views.stillOfShownTab(tab);
    },
    "ombrelay:browser:screen": (event, report) => store.setScreen(report, senderWindowName(event)),

    "ombrelay:browser:navigate"(event, typed, tabId) {
      // A new tab is made when no tab is active, and also when the given id no longer has one.
      const tab = tabOrActive(tabId) ?? createMembersTab(event);
      // The typed address wins over the saved one.
      tab.restored = undefined;
      const url = addressBarUrl(typed);
      // The tab's view is set up inside the step, after the tab has become the member's.
      steer(tab, () => startLoad(tabs.initializeBrowserTab(tab).webContents, url));
    },
    "ombrelay:browser:back"(_event, tabId) {
      // The tab becomes the member's even when there is no page or nothing to go back to, because
      // steer settles that before it runs the step.
      steer(tabOrActive(tabId), (tab) => {
        const history = livePageOf(tab)?.navigationHistory;
        if (history?.canGoBack()) history.goBack();
      });
    },
    "ombrelay:browser:forward"(_event, tabId) {
      steer(tabOrActive(tabId), (tab) => {
        const history = livePageOf(tab)?.navigationHistory;
        if (history?.canGoForward()) history.goForward();
      });
    },
    "ombrelay:browser:reload"(_event, tabId) {
      steer(tabOrActive(tabId), tabs.reloadBrowserTab);
    },
    "ombrelay:browser:stop"(_event, tabId) {
      // Stopping doesn't go through steer, so the tab keeps its holder. The agent's pending load
      // is aborted as well as the page's own loading.
      const tab = tabOrActive(tabId);
      tab?.agentsLoad?.abort();
      livePageOf(tab)?.stop();
    },

    "ombrelay:browser:state": state,
    "ombrelay:browser:listTabs": () => state().tabs,
    "ombrelay:browser:setText"(_event, words) {
      // The loop goes over the known keys, so extra words from the page are ignored, and a missing
      // or empty one keeps its present text.
      for (const key of Object.keys(text) as (keyof PanelText)[]) {
        text[key] = textOf(fieldsOf(words)[key]) || text[key];
      }
      // The state is built with these words, so the page has to get it again.
      sendBrowserState();
    },

    "ombrelay:browser:createTab"(event, address, chatId) {
      // A blank address opens the new-tab page, and a blank chat id counts as none, so the asking
      // window's chat is used.
      const url = nonBlank(address) ?? BROWSER_NEW_TAB_URL;
      return { tabId: createMembersTab(event, url, nonBlank(chatId)).tabId };
    },
    "ombrelay:browser:closeTab": (_event, tabId) => selection.closeForMember(tabOrActive(tabId)),
    "ombrelay:browser:closeAllTabs": (_event, id) => selection.closeAllForMember(rawText(id)),
    "ombrelay:browser:closeChatTabs": (_event, id) => selection.closeChatTabs(rawText(id)),
    "ombrelay:browser:selectTab"(_event, tabId) {
      // The window may still list a tab that closed a moment ago.
      const tab = store.byId(rawText(tabId));
      if (tab) selection.selectBrowserTab(tab);
      // Null tells the window that the tab is gone.
      return tab?.tabId ?? null;
    },
    "ombrelay:browser:reorderTabs"(_event, tabIds) {
      store.reorderBrowserTabs(tabIds);
      sendBrowserState();
      // The answer is the list as the store now holds it, not the order that was sent.
      return state().tabs;
    },

    "ombrelay:browser:siteQuestions": needs.siteQuestions.list,
    "ombrelay:browser:answerSiteQuestion": (_event, id, reply) =>
      needs.siteQuestions.answer(id, reply),

    "ombrelay:browser:tabContextMenu"(_event, tabId, point, chatId, pointer) {
      const tab = store.byId(rawText(tabId));
      if (!tab) return;
      const url = shownUrlOf(tab);
      // The default page counts as no address, which the tab menu's rows expect as an empty
      // string.
      const about = {
        tabId: tab.tabId,
        url: url === BROWSER_DEFAULT_URL ? "" : url,
        close: () => selection.closeForMember(tab),
        closeAll: () => selection.closeAllForMember(rawText(chatId)),
      };
      // Only a real true counts, since the page could send any value here.
      menus.showBrowserTabContextMenu(about, point, pointer === true);
    },
    "ombrelay:browser:messageContextMenu": (_event, point, facts) =>
      menus.showMessageMenu(point, facts),
    "ombrelay:browser:destroy": () => needs.destroy(),
  };
}
