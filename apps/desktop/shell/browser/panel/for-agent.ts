// The few operations through which the browser agent drives a chat's tabs. It knows a tab by its page.
import type { WebContents } from "electron";
import { NO_GESTURE_KEYS } from "../popup-gate.ts";
import type { TabFailure } from "../tab-failure.ts";
import type { Selection } from "./selection.ts";
import type { TabStore } from "./store.ts";
import {
  AGENT_TAB_SIZE,
  isAgentsTab,
  noteClickOrKey,
  type PageDialog,
  showsArtifactNotice,
} from "./tab.ts";
import type { Chat, TabLife } from "./tab-life.ts";

type Needs = { store: TabStore; selection: Selection; life: TabLife };

export function createAgentAccess({ store, selection, life }: Needs) {
  const tabOf = store.browserTabOf;
  return {
    tabContents: (tabId: string) => store.byId(tabId)?.contents,
    currentTabOf: (chat: Chat) => life.currentTabOf(chat)?.contents,
    /** The tab that the agent's next open may load into. */
    tabToOpenIn: (chat: Chat) => life.tabToOpenIn(chat)?.contents,
    agentTabsOf: (chatId: string) => store.agentTabsOf(chatId).flatMap((tab) => tab.contents ?? []),
    chatsWithAgentTabs: () =>
      new Set(store.all().flatMap((tab) => (isAgentsTab(tab) && tab.chatId) || [])),
    ownsContents: (page: WebContents) => tabOf(page) !== undefined,
    /** The chat whose agent owns the tab. None for a member's tab, whichever panel lists it. */
    chatOf(page: WebContents) {
      const tab = tabOf(page);
      return isAgentsTab(tab) ? tab.chatId : undefined;
    },
    /** A failed load ends to count when the next one begins, whose page isn't there yet. */
    failureOf(page: WebContents): TabFailure | undefined {
      const tab = tabOf(page);
      if (tab?.unresponsive) return { status: "unresponsive" };
      return tab?.failure?.status === "failed" && page.isLoading() ? undefined : tab?.failure;
    },
    showsArtifactNotice(page: WebContents) {
      const tab = tabOf(page);
      return tab !== undefined && showsArtifactNotice(tab);
    },
    /** The agent's layout, the factor at which it fits the view's width, and the view's own size. */
    viewportOf(page: WebContents) {
      const { width, height } = tabOf(page)?.bounds ?? AGENT_TAB_SIZE;
      const scale = Math.min(1, width / AGENT_TAB_SIZE.width);
      return { ...AGENT_TAB_SIZE, scale, view: { width, height } };
    },

    dialogOf: (page: WebContents) => tabOf(page)?.dialog,
    /** Returns a function that removes the listener. */
    onDialog(page: WebContents, listener: (dialog: PageDialog) => void) {
      const listeners = tabOf(page)?.onDialog.add(listener);
      return () => void listeners?.delete(listener);
    },

    useForAgent(page: WebContents, chat: Chat) {
      const tab = tabOf(page);
      if (tab) life.useForAgent(tab, chat);
    },
    /** False also for a tab that nobody has, whose page may ask the member nothing. */
    isMembersTurn: (page: WebContents) => tabOf(page)?.holder === "member",
    holdsMembersText: (page: WebContents) => tabOf(page)?.holdsMembersText === true,
    /** The member has clicked or typed in it. */
    giveToMember(page: WebContents) {
      const tab = tabOf(page);
      if (tab) Object.assign(tab, { holder: "member", agentAskedAt: undefined });
    },
    /** The agent clicks, or presses that key: the page may then open a pop-up and download. */
    inputForAgent(page: WebContents, key = "") {
      const tab = tabOf(page);
      if (!tab || NO_GESTURE_KEYS.has(key)) return;
      noteClickOrKey(tab);
      tab.agentAskedAt = tab.askedAt;
    },
    closeForAgent: (page: WebContents) => selection.closeBrowserTab(tabOf(page)),
    showForAgent(page: WebContents) {
      const tab = tabOf(page);
      if (tab) selection.bringForward(tab);
      return tab?.tabId;
    },
    turnEnded: life.turnEnded,
    closeAgentTabs: life.closeAgentTabs,
  };
}
