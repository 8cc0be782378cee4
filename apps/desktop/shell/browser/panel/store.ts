// All tabs, their order, the one in front, and what the window says is on screen.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { ScreenReport } from "@ombrelay/types/desktop/browser";
import type { WebContents } from "electron";
import { createPopupGate } from "../popup-gate.ts";
import { type BrowserTab, isAgentsTab } from "./tab.ts";

export type NewTab = Partial<
  Pick<BrowserTab, "tabId" | "chatId" | "owner" | "usedBy" | "downloadsTo" | "restored">
>;

export type TabStore = ReturnType<typeof createTabStore>;

export function createTabStore() {
  /** In the order in which the window lists them. */
  let tabs: BrowserTab[] = [];
  let active: BrowserTab | undefined;
  /** What each window shows, by its name; the latest report is the last. */
  const screens = new Map<string | undefined, ScreenReport>();
  let made = 0;
  let ticks = 0;

  /** What the named window shows or, without a name, the one that reported last. */
  const screen = (windowName?: string): ScreenReport =>
    screens.get(windowName) ?? [...screens.values()].at(-1) ?? { chatId: null, panel: "closed" };

  const byId = (tabId: unknown) => tabs.find((tab) => tab.tabId === tabId);
  /** Least recently used first. */
  const agentTabsOf = (chatId: string) =>
    tabs
      .filter(isAgentsTab)
      .filter((tab) => tab.chatId === chatId)
      .sort(byUse);

  return {
    all: (): readonly BrowserTab[] => tabs,
    byId,
    holds: (tab: BrowserTab) => tabs.includes(tab),
    browserTabOf: (page: WebContents | undefined) =>
      page && tabs.find((tab) => tab.contents === page),
    isAgentsTurn: (page: WebContents) =>
      tabs.some((tab) => tab.contents === page && tab.holder === "agent"),
    agentTabsOf,

    add({ chatId = null, owner = "member", ...given }: NewTab): BrowserTab {
      const tab: BrowserTab = {
        ...given,
        tabId: given.tabId ?? `tab_${Date.now().toString(36)}_${(++made).toString(36)}`,
        chatId,
        owner,
        holder: owner,
        popups: createPopupGate(),
        onDialog: new Set(),
        usedAt: ++ticks,
        askedAt: Number.NEGATIVE_INFINITY,
        freeDownload: true,
      };
      tabs = [...tabs, tab];
      return tab;
    },
    remove(tab: BrowserTab) {
      tab.usedBy = undefined;
      tabs = tabs.filter((other) => other !== tab);
      if (active === tab) active = undefined;
    },
    markUsed(tab: BrowserTab) {
      tab.usedAt = ++ticks;
    },
    reorderBrowserTabs(sent: unknown) {
      const ids = Array.isArray(sent) ? sent.map(String) : [];
      if (ids.length !== tabs.length) throw new Error("Tab order must include every open tab.");
      if (new Set(ids).size < ids.length) {
        throw new Error("Tab order must not contain duplicate tabs.");
      }
      const ordered = ids.flatMap((id) => byId(id) ?? []);
      if (ordered.length < ids.length) throw new Error("Tab order contains an unknown tab.");
      tabs = ordered;
    },

    active: () => active,
    setActive(tab: BrowserTab | undefined) {
      active = tab;
    },

    screen,
    /** What the window leaves out is read as "other", over which no tab comes forward. */
    setScreen(report: unknown, windowName?: string) {
      const { chatId, panel } = fieldsOf(report);
      const isKnown = panel === "closed" || panel === "browser";
      screens.delete(windowName);
      screens.set(windowName, {
        chatId: textOf(chatId) ?? null,
        panel: isKnown ? panel : "other",
      });
    },
    forgetScreen: (windowName: string) => void screens.delete(windowName),
    forgetScreens: () => screens.clear(),
    /** The name of the window that shows the chat. */
    windowShowing: (chatId: string | null) =>
      [...screens].findLast(([, shown]) => chatId !== null && shown.chatId === chatId)?.[0],
    /** What the chat's panel lists or, without a chat, every tab. */
    listedFor: (chatId?: string) =>
      tabs.filter((tab) => chatId === undefined || tab.chatId === null || tab.chatId === chatId),
    /** A chat's panel lists its own tabs and those of no chat, never another chat's. */
    listedOnScreen: (tab: BrowserTab) => tab.chatId === null || tab.chatId === screen().chatId,
  };
}

const byUse = (one: BrowserTab, other: BrowserTab) => one.usedAt - other.usedAt;
