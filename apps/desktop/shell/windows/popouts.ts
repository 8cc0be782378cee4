// Pane windows: blank windows that an app window's page opens and draws one pane into.
import type { BrowserWindow } from "electron";

type Needs = { getMainWindow(): BrowserWindow | undefined };
type Pane = { name: string; opener: BrowserWindow };

export type Popouts = ReturnType<typeof createPopoutWindows>;

export function createPopoutWindows({ getMainWindow }: Needs) {
  const panes = new Map<BrowserWindow, Pane>();
  const adoptListeners: ((window: BrowserWindow) => void)[] = [];
  const releaseListeners: ((name: string) => void)[] = [];

  /** Up to three events announce one window's end; the first one counts. */
  function release(window: BrowserWindow) {
    const pane = panes.get(window);
    if (!pane) return;
    for (const listener of releaseListeners) {
      try {
        listener(pane.name);
      } catch (error) {
        console.warn("[windows] could not take the views out of a pane window:", error);
      }
    }
    panes.delete(window);
  }

  return {
    /** The window used last for no name. Never another window in place of one that is gone. */
    named(name?: string | null): BrowserWindow | undefined {
      if (!name) return getMainWindow();
      return [...panes].findLast(
        ([window, pane]) => pane.name === name && !window.isDestroyed(),
      )?.[0];
    },
    all: () => [getMainWindow() ?? [], [...panes.keys()]].flat(),
    adopt(name: string, window: BrowserWindow, opener: BrowserWindow) {
      panes.set(window, { name, opener });
      window.on("close", () => release(window));
      window.on("closed", () => release(window));
      window.webContents.on("destroyed", () => release(window));
      for (const listener of adoptListeners) listener(window);
    },
    /** Destroys the pane windows of one app window, whose page can no longer draw them. */
    closeAll(opener: BrowserWindow) {
      for (const [window, pane] of [...panes]) {
        if (pane.opener !== opener) continue;
        release(window);
        if (!window.isDestroyed()) window.destroy();
      }
    },
    onAdopt: (listener: (window: BrowserWindow) => void) => void adoptListeners.push(listener),
    /** Tells whoever shows native views in the named window to take them out. */
    onRelease: (listener: (name: string) => void) => void releaseListeners.push(listener),
  };
}
