// The panel's record of one tab.
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { Rectangle, WebContents, WebContentsView } from "electron";
import type { PageHolder } from "../../windows/unsaved-text.ts";
import { withoutSignIn } from "../addresses.ts";
import type { PopupGate } from "../popup-gate.ts";
import type { TabFailure } from "../tab-failure.ts";

/** The layout of an agent's tab, whatever the panel shows of it. */
export const AGENT_TAB_SIZE = { width: 1280, height: 800 };

/** An alert or confirm that the page of an agent's tab waits on. */
export type PageDialog = {
  type: string;
  message: string;
  /** Whether its OK counts as a click, after which the page may open a window. */
  isOkClick: boolean;
  answer(accept: boolean, text: string): void;
  /** Shows it to the member instead. */
  askMember(): void;
};

export type BrowserTab = PageHolder & {
  readonly tabId: string;
  /** The chat whose panel lists the tab; null for a member's tab that every panel lists. */
  readonly chatId: string | null;
  /** An agent's tab belongs to that chat, whose agent and sub-agents alone may drive it. */
  readonly owner: "member" | "agent";
  readonly popups: PopupGate;
  readonly onDialog: Set<(dialog: PageDialog) => void>;

  /** Missing for a restored tab until it is first shown. */
  view?: WebContentsView;
  /** Kept here because a view forgets its page once that is destroyed. */
  contents?: WebContents;
  /**
   * Who has the tab now, and so hears what its page asks. Nobody has a tab that the agent left before
   * the member ever saw it.
   */
  holder: "member" | "agent" | "nobody";
  /** Whether a window has shown it to the member. */
  wasShown?: boolean;
  /** The agent at work that used it last, by its own chat: a sub-agent's lies below the owner. */
  usedBy?: string;
  /** Whether the last to use it was the owner's agent itself, which may want to go on in its page. */
  isMainAgents?: boolean;
  /** The scratch folder of an agent's chat, which changes when the chat moves to another project. */
  downloadsTo?: string;

  /** The tab whose page opened this one as a pop-up. */
  openerId?: string;
  /** The tab that the member was looking at when this one came forward. */
  cameOverId?: string;
  /** The address it was opened for hasn't become a page yet, and may turn out to be a file. */
  isArriving?: boolean;
  /** That address was a file, whose download has ended. */
  wasFile?: boolean;

  /** What the view was last given, in its window's pixels. */
  bounds?: Rectangle;
  /** What a tab of an earlier run is listed as, until its page has loaded. */
  restored?: { url: string; label: string; isLoading?: boolean };
  /** A tick of the store's counter, which orders two uses in the same millisecond. */
  usedAt: number;
  favicon?: string;

  failure?: TabFailure;
  unresponsive?: boolean;
  /** The member's Reload is ending a renderer that hangs, which is then no crash. */
  restarting?: boolean;

  /** A navigation since the agent's last load led to a published artifact's link. */
  divertedToArtifact?: boolean;
  /** The address of the page that was last loaded in place of such a link. */
  artifactNotice?: string;

  /** When the member or the agent last clicked, pressed a key or asked for a page. */
  askedAt: number;
  /** When the agent last did, unless the member has since. A file may come after its turn. */
  agentAskedAt?: number;
  /** Whether the page may begin one download on its own. */
  freeDownload: boolean;
  /**
   * The agent's last load may have been a file: until `until`, a download of it is the agent's own.
   */
  agentsAddress?: { url: string; until: number };
  /** The member's Stop aborts it. */
  agentsLoad?: AbortController;

  dialog?: PageDialog;
};

export type AgentsTab = BrowserTab & { chatId: string; downloadsTo: string };

export const isAgentsTab = (tab: BrowserTab | undefined): tab is AgentsTab =>
  tab?.owner === "agent";

export const livePageOf = (tab: BrowserTab | undefined) =>
  tab?.contents?.isDestroyed() ? undefined : tab?.contents;

/** Notes that the member or the agent used the tab, after which its page may begin downloads. */
export function noteUse(tab: BrowserTab) {
  tab.askedAt = steadyNow();
  if (tab.holder === "member") tab.agentAskedAt = undefined;
  tab.freeDownload = true;
}

/** When the member or the agent last used the tab. */
export const lastUseOf = ({ askedAt, agentAskedAt = askedAt }: BrowserTab) =>
  Math.max(askedAt, agentAskedAt);

/** For what may leave the tab's page: taken once more if the page asks first and the member agrees. */
export function takeStep(tab: BrowserTab, step: () => unknown) {
  tab.step = step;
  step();
}

/** Notes a click or a key in the tab, which also allows one pop-up. */
export function noteClickOrKey(tab: BrowserTab) {
  tab.popups.input();
  noteUse(tab);
}

export const showsArtifactNotice = (tab: BrowserTab) =>
  tab.artifactNotice !== undefined && livePageOf(tab)?.getURL() === tab.artifactNotice;

/**
 * The address that the member sees, which is also saved and so has no password in it. A failure is
 * announced before the page has that address.
 */
export function shownUrlOf(tab: BrowserTab): string {
  if (!tab.failure?.url && showsArtifactNotice(tab)) return "";
  return withoutSignIn(tab.failure?.url || (tab.restored?.url ?? livePageOf(tab)?.getURL() ?? ""));
}

/** Nobody waits for this load. If it fails, the page's events make the tab show why. */
export const startLoad = (page: WebContents, url: string): Promise<void> =>
  page.loadURL(url).catch(() => {});
