// Prepares the macOS install agent. Neither step may stop an update.
import { rm } from "node:fs/promises";
import { messageOf } from "@ombrelay/foundation/values/errors";

const IN_PLACE_SWITCH = "SquirrelMacEnableDirectContentsWrite";

export type RunProgram = (program: string, args: string[]) => Promise<{ stdout: string }>;

type Needs = { defaultsDomain: string; cacheFolder: string; run: RunProgram };

export type InstallAgent = ReturnType<typeof createInstallAgent>;

export const createInstallAgent = ({ defaultsDomain, cacheFolder, run }: Needs) => ({
  /** Has the agent write the new bundle's contents in place, and not move whole bundles. */
  async enableInPlaceBundleWrites() {
    try {
      await run("/usr/bin/defaults", ["write", defaultsDomain, IN_PLACE_SWITCH, "-bool", "YES"]);
    } catch (error) {
      console.warn("[updater] defaults write failed", messageOf(error));
    }
  },
  /** What a half-applied install left there would abort the next one. */
  async cleanStaleUpdaterState() {
    try {
      await rm(cacheFolder, { recursive: true, force: true });
    } catch (error) {
      console.warn("[updater] failed to clean stale state", cacheFolder, messageOf(error));
    }
  },
});
