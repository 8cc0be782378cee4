// An agent's tab downloads into its chat's scratch folder without a dialog, and each download is
// reported in the agent's next tool result. The member's tabs keep the web view's own save dialog.
import { once } from "node:events";
import { setImmediate as nextTurn, setTimeout as wait } from "node:timers/promises";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { DownloadItem, Session, WebContents } from "electron";
import { sameAddress } from "../../addresses.ts";
import { inNotice, type Notices } from "../notices.ts";
import type { Selection } from "../selection.ts";
import type { TabStore } from "../store.ts";
import { type AgentsTab, type BrowserTab, isAgentsTab, livePageOf } from "../tab.ts";
import {
  AGENT_DOWNLOAD_MAX_BYTES,
  type Counted,
  type LastHour,
  quotaRefusal,
  type Reason,
  TOO_LARGE,
} from "./limits.ts";
import { pdfAsDownload } from "./pdf.ts";
import { freeFile, notDownloaded, saveDownload } from "./saving.ts";

/** The web view announces a download within this time after the load that became it has failed. */
export const DOWNLOAD_ANNOUNCED_MS = 100;
/** A site may build the file first, or respond with a page that downloads it. */
const DOWNLOAD_AFTER_ASKING_MS = 30_000;
const RESPONSE_WAIT_MS = 15_000;
const RESPONSE_POLL_MS = 50;
const DOWNLOAD_WAIT_MS = 30_000;
const NAMES_TOLD = 5;

type Needs = {
  store: Pick<TabStore, "browserTabOf" | "byId" | "agentTabsOf">;
  notices: Notices;
  selection: Pick<Selection, "leaveEmptyTab">;
  asksMember(page: WebContents): boolean;
};

const isRecent = (askedAt = Number.NEGATIVE_INFINITY) =>
  steadyNow() - askedAt <= DOWNLOAD_AFTER_ASKING_MS;

/** While the member has an agent's tab, what it downloads is theirs, unless the agent asked for it. */
const isAgentsNow = (tab: BrowserTab | undefined): tab is AgentsTab =>
  isAgentsTab(tab) && (tab.holder !== "member" || isRecent(tab.agentAskedAt));

type Ledger = {
  /** How many downloads have passed the gate. */
  taken: number;
  saved: Counted[];
  /** By notice topic: what was refused since the agent was last told. */
  refused: Map<string, { count: number; names: string[] }>;
};

type Running = {
  tab: AgentsTab;
  topic: string;
  file: string;
  item: DownloadItem;
  ended: Promise<void>;
  wasWaitedFor?: boolean;
};

export type Downloads = ReturnType<typeof createDownloads>;

export function createDownloads({ store, notices, selection, asksMember }: Needs) {
  const ledgers = new WeakMap<BrowserTab, Ledger>();
  /** Outlives the chat's tabs, so that closing a tab doesn't reset the chat's quota. */
  const savedByChat = new Map<string, Counted[]>();
  const running = new Set<Running>();

  function ledgerOf(tab: BrowserTab): Ledger {
    if (!ledgers.has(tab)) ledgers.set(tab, { taken: 0, saved: [], refused: new Map() });
    return ledgers.get(tab)!;
  }

  function lastHourOf(tab: AgentsTab): LastHour {
    if (!savedByChat.has(tab.chatId)) savedByChat.set(tab.chatId, []);
    return { tabId: tab.tabId, ofTab: ledgerOf(tab).saved, ofChat: savedByChat.get(tab.chatId)! };
  }

  /** All refusals for one reason share one line. */
  function tellRefusal(tab: AgentsTab, kind: string, name: string, reason: Reason) {
    const topic = `${kind} ${tab.tabId}`;
    const { refused } = ledgerOf(tab);
    const earlier = notices.isPending(tab, topic) ? refused.get(topic) : undefined;
    const count = (earlier?.count ?? 0) + 1;
    const names = [...(earlier?.names ?? []), name].slice(0, NAMES_TOLD);
    refused.set(topic, { count, names });
    const several = `${count} files (${names.join(", ")}${count > NAMES_TOLD ? ", …" : ""})`;
    const line =
      count === 1 ? notDownloaded(name, reason("it")) : notDownloaded(several, reason("them"));
    notices.tell(tab, topic, line);
  }

  /** Returns whether the download goes ahead. */
  function saveAgentDownload(tab: AgentsTab, item: DownloadItem): boolean {
    const [bytes, hour] = [item.getTotalBytes(), lastHourOf(tab)];
    const name = inNotice(item.getFilename());
    if (!passesGate(tab, item)) {
      tellRefusal(tab, "unasked", name, unaskedIn(tab));
      return false;
    }
    tab.freeDownload = false;
    const topic = `download ${tab.tabId} ${ledgerOf(tab).taken++}`;
    const tell = (line: string) => notices.tell(tab, topic, line);
    if (bytes > AGENT_DOWNLOAD_MAX_BYTES) {
      tell(notDownloaded(name, TOO_LARGE));
      return false;
    }
    const overQuota = quotaRefusal(hour, { files: 1, bytes });
    if (overQuota) {
      tellRefusal(tab, "full", name, overQuota);
      return false;
    }
    let file: string;
    try {
      file = freeFile(
        tab.downloadsTo,
        item.getFilename(),
        Array.from(running, (other) => other.file),
      );
    } catch (error) {
      const why = errorCodeOf(error) ?? messageOf(error);
      tell(notDownloaded(name, `its folder could not be made (${why}).`));
      return false;
    }
    const ended = saveDownload(item, file, hour).then((line) => {
      if (running.delete(download)) tell(line);
    });
    const download: Running = { tab, topic, file, item, ended };
    running.add(download);
    return true;
  }

  /** Whether a new tab has neither its page nor its file yet. */
  const isComing = (tab: AgentsTab) =>
    tab.isArriving && !tab.failure && !tab.wasFile && ledgerOf(tab).taken === 0;

  /** A link to a file becomes a download only once its site has responded. */
  async function waitForResponse(tab: AgentsTab) {
    const isWaiting = () => {
      const page = livePageOf(tab);
      // A page's dialog also holds up what the page has just opened.
      if (!page || asksMember(page) || store.byId(tab.openerId)?.dialog) return false;
      return page.isWaitingForResponse() || isComing(tab);
    };
    if (!isWaiting()) return;
    const deadline = steadyNow() + RESPONSE_WAIT_MS;
    while (isWaiting() && steadyNow() < deadline) await wait(RESPONSE_POLL_MS);
    await wait(DOWNLOAD_ANNOUNCED_MS);
  }

  /** Sites mostly open their files in new tabs, which have the time of the click that opened them. */
  const openedByLastClick = ({ chatId, tabId, askedAt }: AgentsTab) =>
    store.agentTabsOf(chatId).filter((tab) => tab.openerId === tabId && tab.askedAt === askedAt);

  /** Waits for the downloads that a verb began, so that its result can name the saved files. */
  async function downloadsSettled(page: WebContents) {
    const tab = store.browserTabOf(page);
    if (!isAgentsTab(tab)) return;
    const tabs = [tab, ...openedByLastClick(tab)];
    await Promise.all(tabs.map(waitForResponse));
    const begun = [...running].filter((one) => tabs.includes(one.tab) && !one.wasWaitedFor);
    await firstOf(Promise.all(begun.map(({ ended }) => ended)), { ms: DOWNLOAD_WAIT_MS });
    for (const download of begun.filter((one) => running.has(one))) {
      download.wasWaitedFor = true;
      const line = `Still downloading ${download.file}; a later answer says when it is done.`;
      notices.tell(tab, download.topic, line);
    }
  }

  return {
    downloadsSettled,
    countOf: (tab: BrowserTab) => ledgerOf(tab).taken,

    /**
     * For a load that failed with the error that a download causes; `earlier` is the tab's count
     * before that load.
     */
    async becameDownload(tab: BrowserTab, earlier: number): Promise<boolean> {
      await wait(DOWNLOAD_ANNOUNCED_MS);
      if (ledgerOf(tab).taken === earlier) return false;
      await downloadsSettled(tab.contents!);
      return true;
    },

    handleDownloads(partition: Pick<Session, "on" | "webRequest">) {
      partition.on("will-download", (event, item, page) => {
        const tab = store.browserTabOf(page);
        const isRefused = isAgentsNow(tab) && !saveAgentDownload(tab, item);
        if (isRefused) event.preventDefault();
        // A link to a file that opens a new tab would leave that tab behind, empty.
        if (tab?.isArriving) {
          void selection.leaveEmptyTab(tab, isRefused ? nextTurn() : once(item, "done"));
        }
      });
      partition.webRequest.onHeadersReceived(
        { urls: ["<all_urls>"], types: ["mainFrame"] },
        ({ webContents, responseHeaders }, answer) => {
          const changed =
            isAgentsNow(store.browserTabOf(webContents)) && pdfAsDownload(responseHeaders);
          answer(changed ? { responseHeaders: changed } : {});
        },
      );
    },

    /** At sign-out. No chat is told: its next tool result belongs to another sign-in. */
    cancelAll() {
      const cancelled = [...running];
      running.clear();
      for (const { item } of cancelled) item.cancel();
    },
  };
}

/**
 * Lets through the file that the agent's own load turned out to be, whatever follows a click or a
 * key, and one download of the page's own. The web view's mark of a user gesture is no help: the
 * agent's load lends one to every request of the page that is being left.
 */
function passesGate(tab: AgentsTab, item: DownloadItem): boolean {
  const { agentsAddress: own } = tab;
  if (own && steadyNow() <= own.until && sameAddress(item.getURLChain()[0] ?? "", own.url)) {
    tab.agentsAddress = undefined;
    return true;
  }
  return tab.freeDownload || isRecent(tab.askedAt);
}

const unaskedIn =
  ({ tabId }: AgentsTab): Reason =>
  (it) =>
    `the page in browser tab ${tabId} began ${it} on its own, with nothing clicked or pressed in the tab in the ${DOWNLOAD_AFTER_ASKING_MS / 1000} seconds before. To download a file, click its link or button.`;
