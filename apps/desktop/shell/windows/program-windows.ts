// The windows that an app window's page opens for local programs, such as a notebook. They close with it.
import type { BrowserWindow, WebContents } from "electron";
import type { PageHolder, UnsavedText } from "./unsaved-text.ts";
import { isPopoutRequest } from "./window-open.ts";

type ProgramWindow = PageHolder & { appWindow: BrowserWindow };

export function createProgramWindows({ watch }: Pick<UnsavedText, "watch">) {
  const programWindows = new Set<ProgramWindow>();

  /** Follows what opens from the app window's page, and from the pages that it has opened. */
  function follow(
    appWindow: BrowserWindow,
    isEnding: () => boolean,
    opener: WebContents = appWindow.webContents,
  ) {
    opener.on("did-create-window", (window, request) => {
      // The app's own page draws a pane, and keeps what is typed there.
      if (isPopoutRequest(request)) return;
      const page = window.webContents;
      const one: ProgramWindow = { appWindow, contents: page };
      programWindows.add(one);
      page.once("destroyed", () => programWindows.delete(one));
      window.on("close", () => {
        one.step = () => window.close();
      });
      // Once the app is ending nothing asks any more, since its shutdown has already run.
      watch(one, page, { window: () => window, isMembers: () => !isEnding() });
      follow(appWindow, isEnding, page);
    });
  }

  return {
    follow,
    /** Those that close with the app window or, without one, all. */
    listedFor: (appWindow?: BrowserWindow) =>
      [...programWindows].filter((one) => !appWindow || one.appWindow === appWindow),
  };
}
