// The record of the open windows, written at the quit and read at the next start.

import { existsSync, readFileSync } from "node:fs";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import type { BrowserWindow, Rectangle } from "electron";
import { replaceFileNow } from "../runtime/replace-file-now.ts";
import { usableBounds } from "./placement.ts";
import { isRoute, routeOf } from "./routes.ts";

const MAX_WINDOWS = 12;

export type WindowPlace = { route?: string; bounds?: Rectangle; maximized?: boolean };

type Needs = {
  file: string;
  /** In the order of their last use. */
  liveAppWindows(): BrowserWindow[];
  workAreas(): Rectangle[];
};

export function createSavedWindows({ file, liveAppWindows, workAreas }: Needs) {
  let savedForQuit = false;
  let isRestoring = false;

  function saveAppWindows() {
    const windows = liveAppWindows();
    // While windows are still coming back, the record holds more of them than are open.
    if (savedForQuit || isRestoring || windows.length === 0) return;
    try {
      const open = windows.map((window) => ({
        url: window.webContents.getURL(),
        bounds: window.getNormalBounds(),
        maximized: window.isMaximized(),
      }));
      replaceFileNow(file, JSON.stringify(savedWindowsOf(open)));
    } catch (error) {
      console.warn("[windows] could not keep the open windows:", messageOf(error));
    }
  }

  function readAppWindowsToRestore(): WindowPlace[] {
    if (!existsSync(file)) return [];
    try {
      return windowsToRestore(JSON.parse(readFileSync(file, "utf8")), workAreas());
    } catch (error) {
      console.warn("[windows] could not read the windows to reopen:", messageOf(error));
      return [];
    }
  }

  return {
    saveAppWindows,
    /** The last save of this run: after it the windows show the shutdown page, which has no route. */
    saveForQuit() {
      saveAppWindows();
      savedForQuit = true;
    },
    /** Opens the recorded windows one after the other. A quit meanwhile leaves the record as it is. */
    async restoreAppWindows(open: (place: WindowPlace) => unknown) {
      isRestoring = true;
      try {
        for (const place of readAppWindowsToRestore()) {
          if (savedForQuit) return;
          try {
            await open(place);
          } catch (error) {
            // Without the windows after this one, the next quit would forget them.
            console.warn("[windows] the page of a reopened window failed:", messageOf(error));
          }
        }
      } finally {
        isRestoring = false;
      }
    },
  };
}

export function savedWindowsOf(open: { url: string; bounds: Rectangle; maximized: boolean }[]) {
  const windows = open
    .map(({ url, bounds, maximized }) => ({
      route: routeOf(url),
      bounds: {
        x: Math.round(bounds.x),
        y: Math.round(bounds.y),
        width: Math.round(bounds.width),
        height: Math.round(bounds.height),
      },
      maximized,
    }))
    .filter(({ route }) => route);
  return { version: 1, windows: windows.slice(-MAX_WINDOWS) };
}

/** A damaged entry loses only what is damaged in it. */
export function windowsToRestore(saved: unknown, workAreas: Rectangle[]): WindowPlace[] {
  const { version, windows } = fieldsOf(saved);
  if (version !== 1 || !Array.isArray(windows)) return [];
  return windows
    .slice(-MAX_WINDOWS)
    .filter(isRecord)
    .map(({ route, bounds, maximized }) => ({
      route: isRoute(route) ? route : undefined,
      bounds: usableBounds(bounds, workAreas),
      maximized: maximized === true,
    }));
}
