// Where each tab's view is. The page shows tabs in one of two ways: as panes, each tab in a box of
// its own in any window, or as one panel box with the active tab, in the window used last.
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { Bounds } from "@ombrelay/types/desktop/native-views";
import type { BrowserWindow, Rectangle, View, WebContents } from "electron";
import { pushTo } from "../../bridge/push.ts";
import {
  detachView,
  holdsView,
  scaleRendererBounds,
  stillOf,
  windowZoomOf,
} from "../../windows/native-views.ts";
import { isOtherAppWindow } from "../../windows/registry.ts";
import type { MenuOverlay } from "../menus/overlay.ts";
import { type CreateWindow, createParking } from "./parking.ts";
import type { TabStore } from "./store.ts";
import { AGENT_TAB_SIZE, type BrowserTab, isAgentsTab, livePageOf } from "./tab.ts";
import { showToMember } from "./tab-life.ts";

export type WindowNeeds = {
  /** The app window used last. */
  getWindow(): BrowserWindow | undefined;
  /** An app window or a pane window; the window used last for no name. */
  windowNamed(name: string | undefined): BrowserWindow | undefined;
  /** Every window that a view may be in. */
  hostWindows(): BrowserWindow[];
  createWindow: CreateWindow;
};

/** After a tab has closed, the window's page takes this long at most to show the next one. */
const NEXT_TAB_MS = 1000;

type Needs = WindowNeeds & {
  store: TabStore;
  overlay: Pick<MenuOverlay, "hide" | "hideForTab">;
  /** Returns the tab's view. A restored tab gets it only now, and starts to load. */
  wake(tab: BrowserTab): View;
};

type Pane = { box: Bounds; windowName: string | undefined };

export type TabViews = ReturnType<typeof createTabViews>;

export function createTabViews({ store, overlay, wake, ...windows }: Needs) {
  const parking = createParking(windows.createWindow);
  const panes = new Map<BrowserTab, Pane>();
  let isPanelShown = false;
  let panelBox: Bounds | undefined;
  /** The window in which a key closed a tab, and until when its next tab gets the keyboard. */
  let keyboard: { window: BrowserWindow; until: number } | undefined;
  let placedListener: ((page: WebContents) => void) | undefined;

  const windowOf = (tab: BrowserTab) => windows.windowNamed(panes.get(tab)?.windowName);
  const detach = (view: View) => detachView(view, [...windows.hostWindows(), parking.existing()]);

  function setTabBounds(tab: BrowserTab, bounds: Rectangle) {
    const page = livePageOf(tab);
    if (!page) return;
    tab.view?.setBounds(bounds);
    tab.bounds = bounds;
    if (tab.chatId !== null) placedListener?.(page);
  }

  function sizeTo(tab: BrowserTab | undefined, box?: Bounds, window?: BrowserWindow) {
    if (tab && box && window) setTabBounds(tab, scaleRendererBounds(box, windowZoomOf(window)));
  }

  function moveInto(window: BrowserWindow, view: View) {
    if (holdsView(window, view)) return;
    detach(view);
    window.contentView.addChildView(view);
  }

  /** A member's tab leaves every window, and the web view throttles it like a background tab. */
  function putAway(tab: BrowserTab) {
    if (!tab.view || !livePageOf(tab)) return;
    if (!isAgentsTab(tab)) return detach(tab.view);
    moveInto(parking.ensure(), tab.view);
    setTabBounds(tab, { x: 0, y: 0, ...AGENT_TAB_SIZE });
  }

  function showIn(window: BrowserWindow, tab: BrowserTab, box?: Bounds) {
    moveInto(window, wake(tab));
    showToMember(tab);
    sizeTo(tab, box, window);
    if (keyboard?.window !== window) return;
    if (steadyNow() < keyboard.until) livePageOf(tab)?.focus();
    keyboard = undefined;
  }

  function placePane(tab: BrowserTab) {
    const window = panes.has(tab) ? windowOf(tab) : undefined;
    if (!window) return putAway(tab);
    const view = wake(tab);
    const former = windows.hostWindows().find((host) => host !== window && holdsView(host, view));
    showIn(window, tab, panes.get(tab)?.box);
    pushTo(former, "ombrelay:browser:shown-elsewhere", tab.tabId);
  }

  /** Runs whenever the shown boxes or the active tab change. */
  function place() {
    const [window, active] = [windows.getWindow(), store.active()];
    if (!window) return;
    if (panes.size > 0) return store.all().forEach(placePane);
    if (!isPanelShown || !active) return;
    for (const tab of store.all()) if (tab !== active) putAway(tab);
    showIn(window, active, panelBox);
  }

  function hideTab(tab: BrowserTab) {
    overlay.hideForTab(tab.tabId);
    panes.delete(tab);
    if (panes.size === 0) isPanelShown = false;
    putAway(tab);
  }

  return {
    windowOf,
    place,
    putAway,
    hasPane: (tab: BrowserTab) => panes.has(tab),
    /** In a pane, or as the active tab in the panel box. */
    isShown: (tab: BrowserTab) => panes.has(tab) || (isPanelShown && tab === store.active()),
    /**
     * For a window that shows the browser. It may have the tab's view out of the way for a dialog.
     * None while another window has taken the tab.
     */
    tabInFrontOf(windowName: string) {
      const active = store.active();
      const here = store.all().filter((tab) => panes.get(tab)?.windowName === windowName);
      if (here.length > 0) return here.find((tab) => tab === active) ?? here.at(-1);
      return active && !panes.has(active) ? active : undefined;
    },
    /** Whether an app window other than the named one has taken the tab. */
    isTakenFrom(tab: BrowserTab, windowName: string | undefined) {
      return isOtherAppWindow(panes.get(tab)?.windowName, windowName);
    },
    onPlaced(listener: (page: WebContents) => void) {
      placedListener = listener;
    },

    showPanel(box: Bounds | undefined) {
      if (!windows.getWindow()) return;
      panes.clear();
      [panelBox, isPanelShown] = [box, true];
      place();
    },
    resizePanel(box: Bounds | undefined) {
      panelBox = box;
      if (isPanelShown) sizeTo(store.active(), box, windows.getWindow());
    },
    showPane(tab: BrowserTab, pane: Pane) {
      panes.set(tab, pane);
      isPanelShown = false;
      place();
    },
    resizePane(tab: BrowserTab, box: Bounds) {
      const pane = panes.get(tab);
      if (!pane) return;
      pane.box = box;
      sizeTo(tab, box, windowOf(tab));
    },

    hideTab,
    hideAll() {
      overlay.hide();
      panes.clear();
      isPanelShown = false;
      store.all().forEach(putAway);
    },
    /** Call it while the window still exists, so that its views come out before it goes. */
    hideWindow(name: string) {
      for (const [tab, { windowName }] of panes) if (windowName === name) hideTab(tab);
      const [window, active] = [windows.windowNamed(name), store.active()];
      // The panel box is in whichever window holds the active tab.
      if (isPanelShown && window && active?.view && holdsView(window, active.view)) hideTab(active);
    },
    /** For a tab that closes. */
    forget(tab: BrowserTab) {
      overlay.hideForTab(tab.tabId);
      panes.delete(tab);
      if (tab.view) detach(tab.view);
    },
    /** Call it before a key in the tab closes it, so that the next tab gets the keyboard. */
    passKeyboardOn(tab: BrowserTab) {
      const window = windowOf(tab);
      window?.webContents.focus();
      keyboard = window && { window, until: steadyNow() + NEXT_TAB_MS };
    },
    destroyParking: parking.destroy,

    /** Of the tab's pane or, without a tab, of the panel box. */
    async stillOfShownTab(named?: BrowserTab) {
      const tab = named ?? store.active();
      const box = named ? panes.get(named)?.box : isPanelShown && panelBox;
      const [page, window] = [livePageOf(tab), tab && windowOf(tab)];
      return page && box && window && !tab?.unresponsive ? stillOf(page, box, window) : null;
    },
  };
}
