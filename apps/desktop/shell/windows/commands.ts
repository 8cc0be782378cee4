/*
 * Answers the window requests that pages send over the bridge. Most act on the window that
 * windowOf finds for the sender, or pass the value on to the appearance or the dialog words.
 */
import type { WindowCommands } from "@ombrelay/types/desktop/windows";
import type { Handlers, RequestEvent } from "../bridge/handlers.ts";
import type { AppWindows } from "./app-windows.ts";
import type { Appearance } from "./appearance.ts";
import type { WindowRegistry } from "./registry.ts";

type Needs = {
  registry: Pick<WindowRegistry, "appWindowOf" | "mainWindow">;
  appWindows: Pick<AppWindows, "createAppWindow" | "openNewChatWindow">;
  appearance: Pick<Appearance, "applyNativeTheme">;
  dialogWords: { set(given: unknown): void };
};

export function createWindowCommands(needs: Needs): Handlers<WindowCommands> {
  const { registry, appWindows, appearance, dialogWords } = needs;
  // Falls back to the window used last when the sender belongs to no app window; undefined when
  // none is open.
  const windowOf = ({ sender }: RequestEvent) =>
    registry.appWindowOf(sender) ?? registry.mainWindow();

  return {
    __setZoomFactor(event, given) {
      const window = windowOf(event);
      const factor = Number(given);
      // Number(null) is 0 and Number("abc") is NaN, so both are refused, while "1.25" passes as
      // 1.25.
      if (!window || !Number.isFinite(factor) || factor <= 0) return false;
      window.webContents.setZoomFactor(factor);
      return true;
    },
    __setNativeTheme: (_event, mode) => appearance.applyNativeTheme(String(mode)),
    __setDialogText: (_event, words) => dialogWords.set(words),
    // No fallback here, or a sender without an app window would be told about another window's
    // focus.
    __windowFocused: ({ sender }) => registry.appWindowOf(sender)?.isFocused() ?? false,
    async __openAppWindow(event, route) {
      const from = windowOf(event);
      // Waits for the page, so a failed load rejects the request instead of answering true.
      if (typeof route === "string") await appWindows.createAppWindow({ route, from });
      else await appWindows.openNewChatWindow(from);
      return true as const;
    },
  };
}
