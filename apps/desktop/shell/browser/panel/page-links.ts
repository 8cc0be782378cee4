// What a page may open, and where the links go that don't belong in a tab. Any page may be hostile,
// and nothing that it opens reaches the member's own browser.
import { isAppLink } from "@ombrelay/foundation/build/build-identity";
import { BROWSER_DEFAULT_URL, type PanelText } from "@ombrelay/types/desktop/browser";
import type { HandlerDetails, WebContents } from "electron";
import { isBrowsable, isMailAddress } from "../addresses.ts";
import { artifactLinkNoticeUrl } from "../artifact-link.ts";
import { inNotice, type Notices } from "./notices.ts";
import type { Selection } from "./selection.ts";
import type { TabStore } from "./store.ts";
import { type BrowserTab, isAgentsTab, livePageOf, startLoad } from "./tab.ts";
import type { Tabs } from "./tabs.ts";
import type { TabViews } from "./views.ts";

const RESET_AFTER_APP_LINK_MS = 200;

export type LinkNeeds = {
  openExternalUrl(url: string): Promise<unknown>;
  onDeepLink(links: string[]): void;
  /** Whether the address is a published artifact's link, which it then opens for the member. */
  openArtifactLink(url: string): boolean;
};

type Needs = LinkNeeds & {
  store: TabStore;
  views: TabViews;
  selection: Selection;
  tabs: Tabs;
  notices: Notices;
  text: PanelText;
};

export function createLinkRules(needs: Needs) {
  const { store, selection, tabs, notices, text } = needs;

  function pageMay(tab: BrowserTab, what: string, url: string): boolean {
    if (tab.popups.take()) return true;
    if (isAgentsTab(tab)) {
      const line = `The page in browser tab ${tab.tabId} tried to open ${what} (${inNotice(url)}) with nothing clicked or pressed in the tab just before, so it was refused.`;
      notices.tell(tab, `refused ${tab.tabId}`, line);
    }
    return false;
  }

  function openPopup(
    opener: BrowserTab,
    { url, disposition }: HandlerDetails,
    popup?: WebContents,
  ) {
    const { chatId, owner, usedBy, downloadsTo } = opener;
    // So that the opener is never the tab that is closed to make room for its pop-up.
    store.markUsed(opener);
    const tab = tabs.createBrowserTab(popup ? undefined : url, {
      ...{ chatId, owner, usedBy, downloadsTo },
      select: false,
      popup,
    });
    tab.openerId = opener.tabId;
    tab.isArriving = url !== BROWSER_DEFAULT_URL;
    tab.holder = opener.holder;
    tab.askedAt = opener.askedAt;
    tab.agentAskedAt = opener.agentAskedAt;
    if (disposition !== "background-tab" && (chatId === null || selection.mayComeForward(chatId))) {
      selection.bringForward(tab);
    }
    if (isAgentsTab(tab)) {
      const line = `A pop-up opened in browser tab ${tab.tabId} (${inNotice(url)}), which is now this chat's current tab.`;
      notices.tell(tab, `opened ${tab.tabId}`, line);
    }
    return tab.contents!;
  }

  function followAppLink(tab: BrowserTab, url: string) {
    needs.onDeepLink([url]);
    setTimeout(() => {
      const page = livePageOf(tab);
      if (page) void startLoad(page, BROWSER_DEFAULT_URL);
      if (needs.views.isShown(tab)) needs.views.hideTab(tab);
    }, RESET_AFTER_APP_LINK_MS);
  }

  function divertIfArtifact(tab: BrowserTab, url: string): boolean {
    if (!needs.openArtifactLink(url)) return false;
    tab.divertedToArtifact = true;
    // Stopping a navigation inside its own event brings the whole app down.
    setImmediate(() => {
      const page = livePageOf(tab);
      if (!page) return;
      page.stop();
      tab.artifactNotice = artifactLinkNoticeUrl(text.sentToArtifact, text.sentToArtifactPage);
      void startLoad(page, tab.artifactNotice);
    });
    return true;
  }

  /** Installs the rules on a tab's page. */
  return (tab: BrowserTab, page: WebContents) => {
    page.setWindowOpenHandler((request) => {
      const { url } = request;
      // A tab that was closed a moment ago, at sign-out perhaps, must not come back as its pop-up.
      if (!store.holds(tab) || !pageMay(tab, "a pop-up", url)) return { action: "deny" };
      if (isMailAddress(url)) void needs.openExternalUrl(url);
      if (!isBrowsable(url)) return { action: "deny" };
      return {
        action: "allow",
        outlivesOpener: true,
        overrideBrowserWindowOptions: { webPreferences: tabs.preferencesOf(tab) },
        // The typings lack the page that the runtime has made for a script's `window.open`.
        createWindow: (options) =>
          openPopup(tab, request, (options as { webContents?: WebContents }).webContents),
      };
    });

    page.on("will-navigate", (event) => {
      if (!isMailAddress(event.url)) return;
      event.preventDefault();
      if (pageMay(tab, "a mail window", event.url)) void needs.openExternalUrl(event.url);
    });

    page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument, initiator }) => {
      const isOwnPage = url === BROWSER_DEFAULT_URL || url.startsWith("data:");
      if (!isMainFrame || isSameDocument || isOwnPage) return;
      if (!isAppLink(url)) divertIfArtifact(tab, url);
      // A load by the member or the agent has no initiating frame.
      else if (!initiator || pageMay(tab, "an app link", url)) followAppLink(tab, url);
    });

    page.on("will-redirect", (event) => {
      if (event.isMainFrame && divertIfArtifact(tab, event.url)) event.preventDefault();
    });
  };
}
