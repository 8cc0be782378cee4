// Whose an agent's tab is, who has it now, and when it ends. It belongs to the topmost chat above the
// agent that opened it, so that a sub-agent works in the tabs that the member sees in that chat.
import type { Notices } from "./notices.ts";
import { passDialogOn } from "./page-dialogs.ts";
import type { TabStore } from "./store.ts";
import type { BrowserTab } from "./tab.ts";

/** For whom a call of an agent is made. */
export type Chat = {
  /** The topmost chat, which owns the tabs. */
  id: string;
  /** The agent's own chat: that one, or a sub-agent's somewhere below it. */
  agent: string;
  /** The scratch folder of the project that the chat is in now. */
  directory: string;
};

type Needs = {
  store: TabStore;
  notices: Notices;
  closeBrowserTab(tab: BrowserTab): unknown;
};

export type TabLife = ReturnType<typeof createTabLife>;

export function createTabLife({ store, notices, closeBrowserTab }: Needs) {
  /**
   * The tab that this agent used last or else the latest that no other agent at work uses. A sub-agent
   * leaves the main agent's alone, where a form may be half filled in since an earlier turn.
   */
  const ownTabOf = ({ id, agent }: Chat) => {
    const tabs = store.agentTabsOf(id);
    const isFree = (tab: BrowserTab) => !tab.usedBy && (agent === id || !tab.isMainAgents);
    return tabs.findLast((tab) => tab.usedBy === agent) ?? tabs.findLast(isFree);
  };

  return {
    /**
     * What an open of the agent loads into, unless it needs a new tab. It never takes away a page in
     * which the member has typed.
     */
    tabToOpenIn(chat: Chat) {
      const tab = ownTabOf(chat);
      return tab?.holdsMembersText ? undefined : tab;
    },
    /** What a verb without a tab id acts on. */
    currentTabOf: (chat: Chat) => ownTabOf(chat) ?? store.agentTabsOf(chat.id).at(-1),

    /** Makes it the agent's current tab, and takes it back from the member. */
    useForAgent(tab: BrowserTab, { id, agent, directory }: Chat) {
      store.markUsed(tab);
      Object.assign(tab, { holder: "agent", usedBy: agent, isMainAgents: agent === id });
      // Any of them may be saving a download next.
      for (const other of store.agentTabsOf(id)) other.downloadsTo = directory;
    },

    /** The agent has stopped until the member writes again; a sub-agent has stopped for good. */
    turnEnded(agent: string) {
      for (const tab of store.all()) if (tab.usedBy === agent) tab.usedBy = undefined;
      for (const tab of store.agentTabsOf(agent)) {
        // A sub-agent that was stopped with it may not have said so.
        tab.usedBy = undefined;
        tab.holder = tab.wasShown ? "member" : "nobody";
        if (tab.isArriving && tab.wasFile) closeBrowserTab(tab);
        else passDialogOn(tab);
      }
    },

    /** The member's own tabs in the chat's panel stay. */
    closeAgentTabs(chatId: string) {
      notices.drop(chatId);
      store.agentTabsOf(chatId).forEach(closeBrowserTab);
    },
  };
}

/** Call it before the tab is given its size in the window, which depends on who has it. */
export function showToMember(tab: BrowserTab) {
  tab.wasShown = true;
  if (tab.holder !== "nobody") return;
  tab.holder = "member";
  passDialogOn(tab);
}
