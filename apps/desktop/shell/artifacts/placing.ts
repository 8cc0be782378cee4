// Lays the views over the boxes of their tabs, which belong to the window's page.
import type { Bounds, Still } from "@ombrelay/types/desktop/native-views";
import type { BrowserWindow } from "electron";
import {
  detachView,
  holdsView,
  scaleRendererBounds,
  stillOf,
  windowZoomOf,
} from "../windows/native-views.ts";
import { isOtherAppWindow } from "../windows/registry.ts";
import type { ViewRecord } from "./view-record.ts";

export type WindowNeeds = {
  /** An app window or a pane window; the window used last for no name. */
  windowNamed(name: string | undefined): BrowserWindow | undefined;
  /** Every window that a view may be in. */
  hostWindows(): BrowserWindow[];
};

type Needs = WindowNeeds & { liveRecord(id: string): ViewRecord | undefined };

export function createPlacing({ windowNamed, hostWindows, liveRecord }: Needs) {
  const shown = new Map<string, { record: ViewRecord; box: Bounds; windowName?: string }>();
  let activeId: string | undefined;

  const windowOf = (id: string) => windowNamed(shown.get(id)?.windowName);

  function setBounds(box: Bounds, id = activeId ?? "") {
    const [place, window] = [shown.get(id), windowOf(id)];
    if (!place || !liveRecord(id)) return;
    place.box = box;
    place.record.view.setBounds(scaleRendererBounds(box, window ? windowZoomOf(window) : 1));
  }

  function hide(id: string) {
    const view = shown.get(id)?.record.view;
    if (view) detachView(view, hostWindows());
    shown.delete(id);
    if (activeId === id) activeId = undefined;
  }

  /** Call it while the window still exists, so that its views come out before it goes. */
  function hideWindow(name: string | undefined, except?: string) {
    for (const [id, { windowName }] of shown) if (windowName === name && id !== except) hide(id);
  }

  return {
    /** Where the view is shown; else the window used last. */
    windowOf: (id: string) => windowOf(id) ?? windowNamed(undefined),
    setBounds,
    hide,
    hideAll: () => [...shown.keys()].forEach(hide),
    hideWindow: (name: string) => hideWindow(name),

    show(id: string, box: Bounds, keepOthers = false, windowName?: string): boolean {
      const [record, window] = [liveRecord(id), windowNamed(windowName)];
      if (!record || !window) return false;
      if (!keepOthers) hideWindow(windowName, id);
      activeId = id;
      shown.set(id, { record, box, windowName });
      if (!holdsView(window, record.view)) {
        detachView(record.view, hostWindows());
        window.contentView.addChildView(record.view);
      }
      setBounds(box, id);
      return true;
    },

    /** Whether a window other than the named one shows the view. */
    isShownBeside(windowName: string, id: string): boolean {
      const place = shown.get(id);
      return place !== undefined && place.windowName !== windowName;
    },

    /** Whether an app window other than the named one has shown the view since. */
    isTakenFrom(windowName: string, id = activeId ?? ""): boolean {
      return isOtherAppWindow(shown.get(id)?.windowName, windowName);
    },

    /** For the tab to show while a menu or a dialog needs the view out of the way. */
    async still(id: string): Promise<Still | null> {
      const [place, window] = [shown.get(id), windowOf(id)];
      if (!place || !window || place.record.unresponsive) return null;
      return stillOf(place.record.page, place.box, window);
    },

    focus(id: string): boolean {
      const record = liveRecord(id);
      if (!record || !shown.has(id)) return false;
      record.page.focus();
      record.keyboardIn = true;
      return true;
    },
  };
}
