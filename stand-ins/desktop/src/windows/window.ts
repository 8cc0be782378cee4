// One `BrowserWindow`: a record of bounds, title and visibility around a page.
import type { BrowserWindow, BrowserWindowConstructorOptions } from "electron";
import { raise } from "../api/events.ts";
import { addMembers, apiEmitter, type Emitting } from "../api/objects.ts";
import type { Page } from "../contents/page.ts";
import type { Pages } from "../contents/pages.ts";
import type { Context } from "../context.ts";
import type { Displays } from "../system/screen.ts";
import { geometryMembers } from "./geometry.ts";
import type { Views } from "./views.ts";

/**
 * Builds a BrowserWindow object around an existing page and returns it with what the window stack
 * needs to handle it. Title, visibility and minimizing live in one state object that is changed
 * through update; place and size come from geometryMembers. Most methods change the state, raise
 * the matching event and then let the stack settle the focus. The end of a window comes from its
 * page: the page's closed signal marks the window destroyed and takes it off the stack.
 */
export type WindowEntry = {
  window: Emitting<BrowserWindow>;
  page: Page;
  /** The page that gets the keyboard while the window is focused: its own, or a view's. */
  keyboardPage: Page;
  /** Applies the size of the screen again. */
  layOut(): void;
  /** Resolves with false when the app refuses. */
  close(): Promise<boolean>;
};

export type WindowNeeds = Context & {
  pages: Pages;
  views: Views;
  displays: Displays;
  stack: {
    focused(): WindowEntry | undefined;
    bringToFront(entry: WindowEntry): void;
    /** Gives the focus to whichever visible window is in front. */
    refocus(): void;
    remove(entry: WindowEntry): void;
  };
};

type Making = { id: number; options: BrowserWindowConstructorOptions; page: Page };

export function createWindow(needs: WindowNeeds, { id, options, page }: Making): WindowEntry {
  const { app, shown, changed, pages, stack } = needs;
  const window = apiEmitter<BrowserWindow>("BrowserWindow");
  const contentView = needs.views.createView();
  const announce = (name: string) => void raise(window, name);
  const state = {
    title: options.title ?? app.getName(),
    isVisible: false,
    isMinimized: false,
    menuBarVisible: !options.autoHideMenuBar,
    autoHideMenuBar: options.autoHideMenuBar ?? false,
    isDestroyed: false,
  };
  function update(change: Partial<typeof state>) {
    Object.assign(state, change);
    changed();
  }

  // The content view has to exist before this call, because geometryMembers calls resized at once.
  const geometry = geometryMembers({
    options,
    workArea: needs.displays.workArea,
    announce,
    resized({ width, height }) {
      page.size = { width, height };
      page.signals.emit("resized");
      contentView.setBounds({ x: 0, y: 0, width, height });
    },
  });

  function setVisible(isVisible: boolean) {
    // Showing a window that is already visible raises no second event and leaves the focus alone.
    if (state.isVisible === isVisible) return;
    // Updated before the event, so that a listener asking isVisible gets the new answer.
    update({ isVisible });
    announce(isVisible ? "show" : "hide");
    stack.refocus();
  }

  function setMinimized(isMinimized: boolean) {
    if (state.isMinimized === isMinimized) return;
    update({ isMinimized });
    announce(isMinimized ? "minimize" : "restore");
    if (isMinimized) stack.refocus();
    else stack.bringToFront(entry);
  }

  let closing: Promise<boolean> | undefined;
  async function close() {
    // A true result from raise means that the app refused. While a close is under way the event
    // isn't raised again, and a second caller waits for the same outcome.
    if (!closing && !state.isDestroyed && raise(window, "close")) return false;
    // An opened page is asked to leave and may still refuse; one that was never opened is simply
    // closed, which counts as success.
    closing ??= page.isOpened ? pages.leave(page) : pages.close(page).then(() => true);
    const isClosed = await closing;
    // After a refusal the next attempt has to start anew, with its own event.
    if (!isClosed) closing = undefined;
    return isClosed;
  }

  /** For what only a real desktop could show. */
  const recorded =
    (name: string) =>
    (...args: unknown[]) =>
      shown.noteCall(`window.${name}`, id, ...args);

  const members: Partial<BrowserWindow> = {
    id,
    get webContents() {
      return page.contents;
    },
    get contentView() {
      return contentView;
    },
    loadURL: (...args) => page.contents.loadURL(...args),
    loadFile: (...args) => page.contents.loadFile(...args),
    reload: () => page.contents.reload(),
    getTitle: () => state.title,
    setTitle: (title) => update({ title }),
    isVisible: () => state.isVisible,
    show() {
      // Comes before setVisible, whose refocus looks for the visible window in front and should
      // find this one.
      stack.bringToFront(entry);
      setVisible(true);
      setMinimized(false);
    },
    hide: () => setVisible(false),
    isFocused: () => stack.focused() === entry,
    focus: () => stack.bringToFront(entry),
    isMinimized: () => state.isMinimized,
    minimize: () => setMinimized(true),
    restore: () => setMinimized(false),
    isMenuBarVisible: () => state.menuBarVisible,
    setMenuBarVisibility: (menuBarVisible) => update({ menuBarVisible }),
    isMenuBarAutoHide: () => state.autoHideMenuBar,
    setAutoHideMenuBar: (autoHideMenuBar) => update({ autoHideMenuBar }),
    setSkipTaskbar: recorded("setSkipTaskbar"),
    setAlwaysOnTop: recorded("setAlwaysOnTop"),
    setTitleBarOverlay: recorded("setTitleBarOverlay"),
    setVibrancy: recorded("setVibrancy"),
    setBackgroundColor: recorded("setBackgroundColor"),
    isDestroyed: () => state.isDestroyed,
    // The app's method returns nothing; the promise with the outcome is only on the entry.
    close: () => void close(),
    destroy() {
      if (page.isLoadPending) {
        throw new Error(
          "Destroying a window while it loads can crash the real runtime: wait first.",
        );
      }
      // Raises no close event here, so the app isn't asked. The destroyed flag is set by the
      // handler of the page's closed signal below.
      pages.destroy(page);
    },
  };
  for (const set of [members, geometry.members]) {
    // Passed as a function because the flag turns true only later, long after the members were
    // added.
    addMembers<BrowserWindow>(window, set, () => state.isDestroyed);
  }

  // Only the first painting counts, and only if the window is still hidden then. One that was
  // shown earlier gets no ready-to-show.
  page.signals.once("painted", () => state.isVisible || announce("ready-to-show"));
  page.contents.on("page-title-updated", (_event, title, isExplicit) => {
    // An app that prevents this event keeps its own title when the page changes its title.
    if (!raise(window, "page-title-updated", {}, title, isExplicit)) update({ title });
  });
  page.signals.once("closed", () => {
    // The children getter returns a copy, so removing views inside the loop skips none.
    for (const view of contentView.children) contentView.removeChildView(view);
    update({ isDestroyed: true });
    stack.remove(entry);
  });

  // The functions above use this entry but run only once it exists. Code that runs while the
  // window is being made must not read it, since a const throws before its line is reached.
  const entry: WindowEntry = { window, page, keyboardPage: page, layOut: geometry.layOut, close };
  return entry;
}
