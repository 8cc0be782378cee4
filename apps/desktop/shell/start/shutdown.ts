// What ends with the app: in an orderly way at a quit, or at once when there is no time for that.
import { createShutdown } from "../lifecycle/shutdown.ts";
import { readAppLanguage } from "../runtime/stored-settings.ts";
import { showShutdownScreenIn } from "../windows/shutdown-screen.ts";
import type { WiredAccount } from "./account.ts";
import type { Artifacts } from "./artifacts.ts";
import type { Launch } from "./launch.ts";
import type { WiredMove } from "./move.ts";
import type { Runtime } from "./runtime.ts";
import type { Telemetry } from "./telemetry.ts";
import type { UiControl } from "./ui-control.ts";
import type { Windows } from "./windows.ts";

type Needs = {
  account: WiredAccount;
  windows: Windows;
  artifacts: Artifacts;
  runtime: Runtime;
  uiControl: UiControl;
  move: WiredMove;
  telemetry: Telemetry;
};

export function wireShutdown({ roots }: Launch, needs: Needs) {
  const { account, windows, artifacts, runtime, uiControl, move, telemetry } = needs;
  /** Synchronous, and harmless to repeat. */
  function endNow() {
    move.quitting();
    telemetry.runEnded();
    // Last: it waits for other programs, and at a log-off Windows gives the app only seconds.
    runtime.manager.killEnginesNow();
  }
  // At a log-off or shut-down Windows sends no quit event, only this one, to every window.
  windows.onAppWindow((window) =>
    window.on("session-end", () => {
      windows.saved.saveForQuit();
      endNow();
    }),
  );

  return {
    ...createShutdown({
      disposeRuntime: runtime.manager.dispose,
      others: [
        artifacts.endPrints,
        uiControl.server.stop,
        account.session.finishBeforeQuit,
        telemetry.flush,
      ],
    }),
    endNow,
    showShutdown() {
      windows.saved.saveForQuit();
      const language = readAppLanguage(roots);
      for (const window of windows.registry.liveAppWindows()) {
        void showShutdownScreenIn(window, windows.ownPages, language);
      }
    },
  };
}
