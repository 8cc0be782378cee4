// The tabs of the side panel.
import { createStore } from "./store.ts";

export type PanelTab = {
  id: string;
  /** Which feature's view shows it. */
  kind: string;
  title: string;
  /** With it the tab is shown beside that chat only. */
  chatId?: string | undefined;
  /** Whatever the view needs to know. */
  data?: unknown;
};

export type PanelState = { isOpen: boolean; tabs: PanelTab[]; activeId?: string | undefined };

/** The tabs beside a chat, and the one in front. */
export function tabsBeside({ tabs, activeId }: PanelState, chatId: string | undefined) {
  const listed = tabs.filter((tab) => tab.chatId === undefined || tab.chatId === chatId);
  return { listed, active: listed.find(({ id }) => id === activeId) ?? listed.at(-1) };
}

export function createPanel() {
  const state = createStore<PanelState>({ isOpen: false, tabs: [] });
  const change = (fields: Partial<PanelState>) => state.update((now) => ({ ...now, ...fields }));

  /** Adds the tab, or replaces the one with its id, without bringing it forward. */
  function put(tab: PanelTab) {
    const { tabs } = state.get();
    const at = tabs.findIndex(({ id }) => id === tab.id);
    change({ tabs: at < 0 ? [...tabs, tab] : tabs.with(at, tab) });
  }
  const select = (activeId: string) => change({ activeId, isOpen: true });

  return {
    state,
    put,
    select,
    open(tab: PanelTab) {
      put(tab);
      select(tab.id);
    },
    close(tabId: string) {
      const { tabs, isOpen } = state.get();
      const left = tabs.filter(({ id }) => id !== tabId);
      if (left.length < tabs.length) change({ tabs: left, isOpen: isOpen && left.length > 0 });
    },
    toggle: () => change({ isOpen: !state.get().isOpen }),
  };
}
