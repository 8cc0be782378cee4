// Keeps the side panel's browser tabs the same as the shell's, and tells the shell what is on screen.
import type { BrowserState } from "@ombrelay/types/desktop/browser";
import { useEffect } from "react";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import { tabsBeside } from "../../app/panel.ts";
import { useStore } from "../../app/store.ts";

/**
 * Marks the panel's tabs that belong to the shell. `mirror` adds and closes tabs of this kind
 * only, and browser.tsx registers its view under it.
 */
export const BROWSER_TAB = "browser";

export function useBrowserTabs() {
  const app = useApp();
  useEffect(() => {
    const { bridge, panel, place, notices } = app;
    /** By chat: a tab that was brought forward while the member was elsewhere. */
    const waiting = new Map<string | undefined, string>();
    // Runs on each change of place. A tab brought forward for chat B while A is on screen waits
    // under B, and is selected once when the member gets there. The note is deleted even if the
    // tab has gone from the panel by then, so it can't take effect on a later visit.
    function showWaiting() {
      const { chatId } = place.get();
      const tabId = waiting.get(chatId);
      waiting.delete(chatId);
      if (tabId && panel.state.get().tabs.some(({ id }) => id === tabId)) panel.select(tabId);
    }

    // Fetches the tabs that exist already; the subscription below brings each later state.
    bridge.browser.getState().then((state) => mirror(app, state), notices.fail);
    const stops = [
      bridge.browser.onStateChange((state) => mirror(app, state)),
      bridge.browser.onPanelOpened(({ chatId, tabId }) => {
        // An event without a chat counts for the chat on screen, so its tab is selected at once.
        waiting.set(chatId ?? place.get().chatId, tabId);
        showWaiting();
      }),
      bridge.browser.onPanelClosed(() => {
        // One listed tab of another kind keeps the panel open, while an empty list passes `every`
        // and lets it close. `toggle` would open a closed panel, hence the check of `isOpen`.
        const state = panel.state.get();
        const { listed } = tabsBeside(state, place.get().chatId);
        if (state.isOpen && listed.every(({ kind }) => kind === BROWSER_TAB)) panel.toggle();
      }),
      place.subscribe(showWaiting),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [app]);
}

/**
 * Treats the shell's list as the truth: its tabs are put into the panel, then browser tabs that it
 * no longer holds are closed. Tabs of other kinds stay untouched.
 */
function mirror({ panel }: App, { tabs }: BrowserState) {
  for (const tab of tabs) {
    // The shell marks a tab without a chat with null, the panel with undefined.
    const chatId = tab.chatId ?? undefined;
    panel.put({ id: tab.id, kind: BROWSER_TAB, title: tab.label, chatId, data: tab });
  }
  for (const { id, kind } of panel.state.get().tabs) {
    if (kind === BROWSER_TAB && !tabs.some((tab) => tab.id === id)) panel.close(id);
  }
}

export function useScreenReport() {
  const { bridge, panel, place, notices } = useApp();
  const state = useStore(panel.state);
  const { chatId } = useStore(place);
  const { active } = tabsBeside(state, chatId);
  // The active tab counts only while the panel is open; a closed panel is reported as "closed"
  // whatever tab it would show.
  const inFront = active?.kind === BROWSER_TAB ? "browser" : "other";
  const shows = state.isOpen ? inFront : "closed";
  // Depends on the chat and on one word, not on the whole panel state, so a new title or address
  // of a tab sends no report.
  useEffect(() => {
    bridge.browser.setScreen({ chatId: chatId ?? null, panel: shows }).catch(notices.fail);
  }, [bridge, notices, chatId, shows]);
}
