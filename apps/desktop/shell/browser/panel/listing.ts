// The tabs as the window's page lists them.
import {
  BROWSER_DEFAULT_URL,
  type BrowserState,
  type PanelTab,
  type PanelText,
} from "@ombrelay/types/desktop/browser";
import { signInOf } from "../addresses.ts";
import type { TabStore } from "./store.ts";
import { type BrowserTab, shownUrlOf } from "./tab.ts";

/**
 * A tab that has no page yet stays in the list, since only a page that exists and is destroyed
 * drops its tab.
 */
const listedTabs = (store: TabStore) =>
  store.all().filter(({ contents }) => !contents?.isDestroyed());

export const browserStatePayload = (store: TabStore, text: PanelText): BrowserState => ({
  activeTabId: store.active()?.tabId ?? null,
  tabs: listedTabs(store).map((tab) => browserTabToPanelTab(tab, text)),
});

/**
 * Works for a tab without a page too: it then counts as not loading and can go neither back nor
 * forward.
 */
export function browserTabToPanelTab(tab: BrowserTab, text: PanelText): PanelTab {
  const { contents: page, failure } = tab;
  const url = shownUrlOf(tab);
  // The web view gives a page without a title its address for one.
  const name = [tab.restored?.label, page?.getTitle(), url].find(
    (candidate) => candidate && candidate !== BROWSER_DEFAULT_URL,
  );
  // An untitled page is named by its address, which may carry a sign-in, so this part is cut from
  // the label.
  const signIn = signInOf(page?.getURL() ?? "");
  // Loading hides an earlier failure in `status`, but `reason` still passes it on; unresponsive
  // outranks both.
  const isLoading = page?.isLoading() ?? false;
  return {
    id: tab.tabId,
    type: "browser",
    label: name?.replace(signIn, "") ?? text.newTab,
    url,
    favicon: tab.favicon ?? null,
    status: tab.unresponsive
      ? "unresponsive"
      : isLoading
        ? "loading"
        : (failure?.status ?? "ready"),
    reason: failure?.reason ?? null,
    canGoBack: page?.navigationHistory.canGoBack() ?? false,
    canGoForward: page?.navigationHistory.canGoForward() ?? false,
    chatId: tab.chatId,
  };
}
