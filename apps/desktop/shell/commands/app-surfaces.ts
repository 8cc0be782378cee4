// Where the running app lies, and the name it shows.
import { pathRulesOf } from "@ombrelay/foundation/files/paths";
import type { AppSurfaceCommands } from "@ombrelay/types/desktop/system";
import type { Handlers } from "../bridge/handlers.ts";

type Needs = {
  platform: NodeJS.Platform;
  executablePath(): string;
  /** Makes the requested name, or the build's own, the display name, and returns it. */
  applyName(requested: unknown): string;
  /** Does nothing outside Windows. */
  registerWindowsDisplayShortcut(): Promise<void>;
};

export function createAppSurfaceCommands(needs: Needs): Handlers<AppSurfaceCommands, unknown> {
  return {
    updaterEnvironment() {
      const executablePath = needs.executablePath();
      // On macOS the executable lies in "Contents/MacOS" of the bundle.
      const up = needs.platform === "darwin" ? "../../.." : "..";
      const appBundlePath = pathRulesOf(needs.platform).resolve(executablePath, up);
      return { supported: true, reason: null, executablePath, appBundlePath };
    },

    async __applyBrandAppName(_event, requested) {
      const appName = needs.applyName(requested);
      await needs.registerWindowsDisplayShortcut();
      return { ok: true, appName };
    },
  };
}
