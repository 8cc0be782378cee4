// Finds the tab that a verb acts on, and keeps what the agent knows of each tab for as long as it lives.
import { nonBlank, textOf } from "@ombrelay/foundation/values/texts";
import type { WebContents } from "electron";
import type { Chat } from "../panel/tab-life.ts";
import { failureForAgent } from "../tab-failure.ts";
import { type ChannelNeeds, createTabChannel } from "./channel.ts";
import { createReactions } from "./reactions.ts";
import { createReader } from "./reader.ts";

export type Call = {
  args: Record<string, unknown>;
  chat: Chat;
  /** Aborts at the member's Stop and at the call's time limit. */
  ended: AbortSignal;
};

export type Verb = (call: Call) => Promise<Record<string, unknown>>;

export const stringArg = (value: unknown) => textOf(value) ?? "";

export type DrivenTabs = ReturnType<typeof createDrivenTabs>;
export type DrivenTab = ReturnType<typeof drive>;

function drive(page: WebContents, needs: ChannelNeeds) {
  const channel = createTabChannel(page, needs);
  return { ...channel, ...createReader(channel), ...createReactions(channel, needs.panel) };
}

export function createDrivenTabs(needs: ChannelNeeds) {
  const { panel } = needs;
  const driven = new WeakMap<WebContents, DrivenTab>();
  /** For each tab of a chat, the one that its agent has read or loaded since. */
  const readLater = new WeakMap<WebContents, WebContents>();

  function of(page: WebContents): DrivenTab {
    if (!driven.has(page)) driven.set(page, drive(page, needs));
    return driven.get(page)!;
  }

  /** The named tab or else the chat's current one, which becomes the agent's again. */
  function tabOf({ args, chat }: Call): DrivenTab {
    const tabId = nonBlank(args.tab_id);
    const page = tabId ? panel.tabContents(tabId) : panel.currentTabOf(chat);
    if (!page && tabId) throw new Error(`There is no browser tab ${tabId}.`);
    if (!page)
      throw new Error("This chat has no browser tab yet. Open a page with web_open first.");
    const tab = of(page);
    tab.assertPanelTab();
    const owner = panel.chatOf(page);
    if (owner !== chat.id) {
      const whose = owner ? "belongs to another chat" : "is the member's own";
      throw new Error(
        `Browser tab ${tabId} ${whose}, so this chat cannot use it. Open the page in a tab of your own with web_open.`,
      );
    }
    panel.useForAgent(page, chat);
    return tab;
  }

  function refuseWithoutPage({ page }: DrivenTab) {
    const failure = panel.failureOf(page);
    if (failure) throw new Error(failureForAgent(failure));
  }

  /** Like `tabOf`, for a verb that needs a responsive page, laid out for the agent. */
  function pageOf(call: Call): DrivenTab {
    const tab = tabOf(call);
    tab.refuseWhileAsked();
    refuseWithoutPage(tab);
    tab.layOut();
    return tab;
  }

  /** The agent now knows the page of that tab or, without one, which tab it goes back to. */
  function noteRead({ chat }: Call, page?: WebContents) {
    for (const other of panel.agentTabsOf(chat.id)) {
      if (page && page !== other) readLater.set(other, page);
      else readLater.delete(other);
    }
  }

  /**
   * Like `pageOf`, for an input. An agent that names no tab means the one it read last. Once the member
   * or the page itself has closed that, its uids would stand for something else in the next one.
   */
  function pageForInput(call: Call): DrivenTab {
    const tab = pageOf(call);
    const meant = readLater.get(tab.page);
    if (nonBlank(call.args.tab_id)) noteRead(call, tab.page);
    else if (meant && !panel.ownsContents(meant)) {
      throw new Error(
        "The browser tab that you read last has been closed, so nothing was done. Take a web_snapshot to see this chat's current tab.",
      );
    }
    return tab;
  }

  return { of, tabOf, pageOf, pageForInput, noteRead, refuseWithoutPage };
}
