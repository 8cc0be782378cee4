// How the instance that holds the lock answers the app's events, from ready to the quit.
import { inspect } from "node:util";
import { hasResetSwitch } from "@ombrelay/foundation/process/relaunch-options";
import { app, autoUpdater } from "electron";
import { holdQuit, type QuitHold } from "../lifecycle/quit-hold.ts";
import { noteQuitOf } from "../move/move.ts";
import { forwardedDeepLinks } from "../windows/deep-links.ts";
import { startAfterReady } from "./after-ready.ts";
import type { Parts } from "./parts.ts";

export function wireAppEvents(parts: Parts) {
  const { launch, mainLog, windows, shutdown, browser } = parts;
  noteQuitOf(app, parts.move);
  /** At a log-off on Linux the system waits for no answer: the app would be killed at the question. */
  let mustQuit = false;
  // Not earlier: until the app is ready, the runtime may still put a handler of its own in their place.
  void app.whenReady().then(() => {
    for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) {
      process.prependListener(signal, () => {
        mustQuit = true;
        app.quit();
      });
    }
  });
  const quit = holdQuit({
    app,
    mayQuit: () => mustQuit || browser.unsavedText.mayQuit(),
    shutDown: shutdown.shutDownForQuit,
    shutDownAlready: shutdown.runtimeDisposedForQuit,
    showShutdown: shutdown.showShutdown,
    endNow: shutdown.endNow,
  });
  app.on("before-quit", () => quit.quitting() && parts.account.sessionsHandOver.stop());
  followWindowCloses(parts, quit);
  if (launch.platform === "win32") {
    // An installer may already be replacing the app's files; a listener prevents the error dialog.
    const logUncaught = (error: Error) =>
      mainLog.write("ERROR", `uncaught while quitting: ${inspect(error)}`);
    app.on("before-quit", () => {
      process.off("uncaughtException", logUncaught);
      // Else the member has yet to agree, and may stay.
      if (quit.quitting()) process.on("uncaughtException", logUncaught);
    });
  }

  const started = app.whenReady().then(() => startAfterReady(parts, quit));
  /** While the start is about to open its windows, a new one here would come on top of them. */
  async function whenStarted(show: () => Promise<unknown>) {
    if (!windows.registry.mainWindow()) await started;
    if (!quit.quitting()) await show();
  }

  app.on("second-instance", (_event, commandLine) => {
    if (quit.quitting()) return quit.reopen(commandLine);
    if (hasResetSwitch(commandLine)) return void parts.reset.resetApp();
    void whenStarted(windows.showMainWindow);
    windows.registry.queueDeepLinks(forwardedDeepLinks(commandLine));
  });
  // The link itself has been queued by the listener that was installed at the very start.
  app.on("open-url", () => {
    if (app.isReady()) void whenStarted(windows.createMainWindow);
  });
  app.on("activate", () => {
    if (quit.quitting()) quit.reopen();
    else if (app.isReady()) void whenStarted(windows.showMainWindow);
  });
  app.on("window-all-closed", () => {
    if (launch.platform !== "darwin") app.quit();
  });
}

/**
 * With an app window go the windows that its page has opened, and with the last one the browser's tabs, too.
 * The member is asked first if one of them holds unsaved text.
 */
function followWindowCloses({ launch, windows, browser }: Parts, quit: QuitHold) {
  const { mayQuit, mayClose, watchProgramWindows } = browser.unsavedText;
  // An update's install closes the windows on macOS first, and quits only when all of them are gone.
  let isInstalling = false;
  const isEnding = () => quit.quitting() || isInstalling;
  // First of its listeners, since the others already take the window's views out.
  windows.onAppWindow((window) =>
    window.prependListener("close", (event) => {
      if (isEnding()) return;
      const isLast = windows.registry.closesAsLast(window);
      const answer = isLast ? mayQuit() : mayClose(window);
      if (answer === true) return;
      event.preventDefault();
      windows.registry.closeWasRefused(window);
      void answer.then((agreed) => agreed && !window.isDestroyed() && window.close());
    }),
  );
  windows.onAppWindow((window) => watchProgramWindows(window, isEnding));
  autoUpdater.on("before-quit-for-update", () => {
    isInstalling = true;
    windows.saved.saveForQuit();
  });
  windows.onAppWindow((window) =>
    window.on("closed", () => {
      if (windows.registry.liveAppWindows().length > 0) return;
      // A scheduled run goes on without a window, and needs its agent's tabs. At a quit they would get
      // a new hidden window, which nobody closes: the app would never end.
      const goesOn = launch.platform === "darwin" && !isEnding();
      browser.panel.destroy({ keepAgentTabs: goesOn });
    }),
  );
}
