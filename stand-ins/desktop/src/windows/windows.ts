// All windows in their order on the screen, and which window and page have the focus.
import type { BrowserWindowConstructorOptions } from "electron";
import { raise } from "../api/events.ts";
import { apiClass } from "../api/objects.ts";
import type { Page } from "../contents/page.ts";
import { isForeign } from "../contents/pages.ts";
import { requireReady } from "../context.ts";
import type { WindowState } from "../remote/messages.ts";
import type { PlacedPage } from "./views.ts";
import { createWindow, type WindowEntry, type WindowNeeds } from "./window.ts";

/**
 * The stack is left out because createWindows builds it itself, around the one list of entries,
 * and hands the same one to each window.
 */
type Needs = Omit<WindowNeeds, "stack"> & { lastWindowClosed(): void };
export type Windows = ReturnType<typeof createWindows>;

export function createWindows(needs: Needs) {
  const { app, pages, views, changed } = needs;
  /** From back to front. */
  let entries: WindowEntry[] = [];
  let focused: WindowEntry | undefined;
  let keyboardPage: Page | undefined;
  let lastId = 0;

  const ofApp = () => entries.filter(({ page }) => !isForeign(page));
  const isOnScreen = ({ window }: WindowEntry) =>
    !window.isDestroyed() && window.isVisible() && !window.isMinimized();

  // The window's own page comes first, at the origin and in its full size, followed by the views
  // placed in its content view. Hidden views are left out unless asked for, so what counts as a
  // layer differs between focus (visible only) and lookup (hidden too).
  function layersOf({ window, page }: WindowEntry, withHidden = false): PlacedPage[] {
    const own = { page, bounds: { x: 0, y: 0, ...page.size } };
    return [own, ...views.placedIn(window.contentView, { withHidden })];
  }

  const holds = (entry: WindowEntry, page: Page, withHidden = false) =>
    layersOf(entry, withHidden).some((layer) => layer.page === page);

  // Works out the focus anew from the order and visibility of the windows, so it must run after
  // anything that changes either. Both variables are set before an event is raised, so a listener
  // that asks for the focus gets the new one. The local copies keep the comparisons below steady
  // if a listener causes another refocus.
  function refocus() {
    const [before, pageBefore] = [focused, keyboardPage];
    focused = entries.findLast(isOnScreen);
    // A page whose view was hidden or taken out can't keep the keyboard, so it falls back to the
    // window's own page.
    if (focused && !holds(focused, focused.keyboardPage)) focused.keyboardPage = focused.page;
    keyboardPage = focused?.keyboardPage;
    const [now, pageNow] = [focused, keyboardPage];
    if (pageBefore !== pageNow) {
      if (pageBefore) pageBefore.isFocused = false;
      if (pageNow) pageNow.isFocused = true;
      if (pageBefore && !pageBefore.isDestroyed) raise(pageBefore.contents, "blur");
      if (pageNow) raise(pageNow.contents, "focus");
      changed();
    }
    // The keyboard can move between two pages of one window. That is a change of page only, and
    // the windows hear nothing.
    if (before === now) return;
    if (before && !before.window.isDestroyed()) raise(before.window, "blur");
    if (now) raise(now.window, "focus");
    if (now && !isForeign(now.page)) raise(app, "browser-window-focus", {}, now.window);
  }

  const stack: WindowNeeds["stack"] = {
    focused: () => focused,
    refocus,
    // Taking the entry out before appending it keeps it in the list once: [a, b, c] with a brought
    // forward becomes [b, c, a].
    bringToFront(entry) {
      entries = [...entries.filter((other) => other !== entry), entry];
      refocus();
    },
    // The entry leaves the list before "closed" is raised, so a listener no longer finds it there.
    // The app's windows are counted last, and a foreign window's closing never reports the last
    // one closed.
    remove(entry) {
      entries = entries.filter((other) => other !== entry);
      raise(entry.window, "closed");
      refocus();
      if (!isForeign(entry.page) && ofApp().length === 0) needs.lastWindowClosed();
    },
  };

  function create(options: BrowserWindowConstructorOptions = {}, opened?: Page) {
    requireReady(needs, "BrowserWindow");
    const page = opened ?? pages.create(options.webPreferences);
    const entry = createWindow({ ...needs, stack }, { id: ++lastId, options, page });
    // A new window starts at the back, so one made with show: false doesn't get in front of the
    // others.
    entries.unshift(entry);
    if (!isForeign(page)) raise(app, "browser-window-created", {}, entry.window);
    if (options.show !== false) entry.window.show();
    return entry.window;
  }

  // Hidden views count here, so a page still finds its window while its view isn't shown.
  const entryOf = (page: Page) => entries.find((entry) => holds(entry, page, true));
  const byId = (id: number) => entries.find(({ window }) => window.id === id);
  const appWindow = (entry?: WindowEntry) =>
    entry && !isForeign(entry.page) ? entry.window : null;

  return {
    create,
    byId,
    entryOf,
    layersOf,
    refocus,
    all: () => [...entries],
    focused: () => focused,
    isVisible: (page: Page) => entries.some((entry) => isOnScreen(entry) && holds(entry, page)),
    // Only notes which page has the keyboard within its window; the window isn't brought forward.
    // If another window is in front, the page gets the focus once its own becomes the focused one.
    focusPage(page: Page) {
      const entry = entryOf(page);
      if (entry) entry.keyboardPage = page;
      refocus();
    },
    // Foreign windows stay open. The result is true only if each close gave a truthy answer, and
    // also when the app has no windows.
    async closeAll(): Promise<boolean> {
      const closed = await Promise.all(ofApp().map((entry) => entry.close()));
      return closed.every(Boolean);
    },
    /** In the order they were made. */
    states: (): WindowState[] =>
      entries
        .map((entry) => ({
          id: entry.window.id,
          title: entry.window.getTitle(),
          foreign: isForeign(entry.page),
          visible: entry.window.isVisible(),
          minimized: entry.window.isMinimized(),
          focused: entry === focused,
          menuBarVisible: entry.window.isMenuBarVisible(),
          bounds: entry.window.getBounds(),
          layers: layersOf(entry).map(({ page: { id, url, trouble }, bounds }) => {
            return { pageId: id, url, bounds, trouble };
          }),
        }))
        .sort((a, b) => a.id - b.id),
    BrowserWindow: apiClass<typeof Electron.BrowserWindow>(
      "BrowserWindow",
      (given) => create(given),
      {
        // Newest first, whatever the order on the screen: ids 1, 2 and 3 come out as 3, 2, 1.
        getAllWindows: () =>
          ofApp()
            .map(({ window }) => window)
            .sort((a, b) => b.id - a.id),
        getFocusedWindow: () => appWindow(focused),
        fromId: (id) => appWindow(byId(id)),
        fromWebContents(contents) {
          const page = pages.byId(contents.id);
          return appWindow(page && entryOf(page));
        },
      },
    ),
  };
}
