// The agent's loads. One may end as a page, a file, a question to the member or an artifact's link.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { WebContents } from "electron";
import { normalizeBrowserUrl } from "../addresses.ts";
import { ARTIFACT_LINK_NOTICE } from "../artifact-link.ts";
import { SITE_ASKS_THE_MEMBER, type SiteQuestions } from "../site-questions.ts";
import { LOAD_BECAME_DOWNLOAD, LOAD_REPLACED, type LoadError, TAB_CLOSED } from "../tab-failure.ts";
import { DOWNLOAD_ANNOUNCED_MS, type Downloads } from "./downloads/downloads.ts";
import type { LinkNeeds } from "./page-links.ts";
import type { Selection } from "./selection.ts";
import type { TabStore } from "./store.ts";
import { type BrowserTab, livePageOf } from "./tab.ts";
import type { Chat, TabLife } from "./tab-life.ts";
import type { Tabs } from "./tabs.ts";

/** A slower page is still loading when the agent's call returns; the agent can then wait for it. */
const OPEN_ANSWER_MS = 500;

type Needs = Pick<LinkNeeds, "openArtifactLink"> & {
  store: TabStore;
  tabs: Tabs;
  selection: Selection;
  life: TabLife;
  siteQuestions: SiteQuestions;
  downloads: Downloads;
};

/** A new tab lacks a sign-in that the site keeps only in the tab where it was made. */
const besideMembersText = ({ tabId }: BrowserTab) =>
  `The member has typed in browser tab ${tabId}, so this address has a tab of its own. If they only signed in there, and this page doesn't know them, close this tab with web_act and load the address in ${tabId} with web_navigate.`;

type Outcome = { asksMember?: boolean; isFile?: boolean; failed?: LoadError };
type Opened = { tab_id?: string; url?: string; message?: string; failed?: LoadError };

export function createLoads({ store, tabs, selection, life, downloads, ...needs }: Needs) {
  /** The tabs of opens that haven't returned yet. */
  const opening = new Set<BrowserTab>();

  async function loadForAgent(tab: BrowserTab, url: string, signal?: AbortSignal) {
    const page = tab.contents!;
    const load = new AbortController();
    let hasArrived = false;
    const arrived = () => {
      hasArrived = true;
      tab.freeDownload = true;
    };
    const stop = () => livePageOf(tab)?.stop();
    // The page that is being left may not begin a download while this load is on its way.
    Object.assign(tab, { agentsAddress: undefined, freeDownload: false, agentsLoad: load });
    tab.agentAskedAt = steadyNow();
    page.once("did-navigate", arrived);
    signal?.addEventListener("abort", stop);
    try {
      await page.loadURL(url);
    } catch (error) {
      const wasStopped = signal?.aborted || load.signal.aborted || tab.divertedToArtifact;
      if (!hasArrived && !wasStopped && (error as LoadError).errno === LOAD_BECAME_DOWNLOAD) {
        tab.agentsAddress = { url, until: steadyNow() + DOWNLOAD_ANNOUNCED_MS };
      }
      throw error;
    } finally {
      page.off("did-navigate", arrived);
      signal?.removeEventListener("abort", stop);
    }
  }

  /** With `ms`, returns after that time at the latest, unless the address is a file by then. */
  async function load(tab: BrowserTab, url: string, signal?: AbortSignal, ms?: number) {
    const earlierDownloads = downloads.countOf(tab);
    tab.divertedToArtifact = false;
    const loading = needs.siteQuestions.untilAsked(tab.contents!, loadForAgent(tab, url, signal));
    let outcome: Outcome = {};
    try {
      outcome = { asksMember: await firstOf(loading, { ms }) };
    } catch (error) {
      const failed = error as LoadError;
      if (!tab.divertedToArtifact && failed.errno !== LOAD_REPLACED) {
        const isFile =
          failed.errno === LOAD_BECAME_DOWNLOAD &&
          (await downloads.becameDownload(tab, earlierDownloads));
        outcome = isFile ? { isFile } : { failed };
      }
    }
    return outcome;
  }

  /** A parallel open gets a tab of its own, or it would replace the page of the other. */
  function tabFor(chat: Chat) {
    const tab = life.tabToOpenIn(chat);
    return tab && !opening.has(tab) ? tab : undefined;
  }

  function newTabFor(chat: Chat | undefined) {
    if (!chat) {
      const tab = tabs.createBrowserTab(undefined, { select: false });
      tab.isArriving = true;
      return tab;
    }
    return tabs.createBrowserTab(undefined, { chatId: chat.id, owner: "agent", select: false });
  }

  /** Loads into the agent's current tab or a new one. Without a chat, into a new tab of the member. */
  async function openForAgent(address: string, chat?: Chat, signal?: AbortSignal): Promise<Opened> {
    const url = normalizeBrowserUrl(address);
    if (needs.openArtifactLink(url)) return { message: ARTIFACT_LINK_NOTICE };
    const current = chat && tabFor(chat);
    const former = chat && life.currentTabOf(chat);
    const tab = current ?? newTabFor(chat);
    if (chat) life.useForAgent(tab, chat);
    if (!chat || selection.mayComeForward(chat.id)) selection.bringForward(tab);

    opening.add(tab);
    const { asksMember, failed } = await load(tab, url, signal, OPEN_ANSWER_MS).finally(() =>
      opening.delete(tab),
    );
    if (tab.divertedToArtifact) {
      // The agent was never given the id of a new tab.
      if (!current) selection.closeBrowserTab(tab);
      return { message: ARTIFACT_LINK_NOTICE };
    }
    if (chat && !store.holds(tab)) throw new Error(TAB_CLOSED);
    const opened = { tab_id: tab.tabId, url };
    if (failed) return { ...opened, failed };
    if (asksMember) return { ...opened, message: SITE_ASKS_THE_MEMBER };
    const keptForText = !current && former?.holdsMembersText;
    return keptForText ? { ...opened, message: besideMembersText(former) } : opened;
  }

  /** Waits for the whole load, and throws its error. */
  async function navigateForAgent(page: WebContents, address: string, signal: AbortSignal) {
    const tab = store.browserTabOf(page);
    if (!tab) throw new Error(TAB_CLOSED);
    const url = normalizeBrowserUrl(address);
    if (needs.openArtifactLink(url)) return { message: ARTIFACT_LINK_NOTICE };

    const { asksMember, isFile, failed } = await load(tab, url, signal);
    if (!store.holds(tab)) throw new Error(TAB_CLOSED);
    if (failed) throw failed;
    if (tab.divertedToArtifact) return { message: ARTIFACT_LINK_NOTICE };
    if (asksMember) return { message: SITE_ASKS_THE_MEMBER };
    if (isFile) return { message: "The address is a file, so the tab stayed on its page." };
    return { url, title: page.getTitle() };
  }

  return { openForAgent, navigateForAgent };
}
