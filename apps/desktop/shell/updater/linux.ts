// On Linux only an AppImage can update itself, and not everywhere.
import { accessSync, constants, existsSync } from "node:fs";
import { dirname } from "node:path";

/** Why this install can't update itself, or null. `appImage` is the running AppImage's path. */
export function linuxUpdateBlocker(appImage: string | undefined, packageProgram: string | null) {
  if (!appImage) return "package-managed";
  // The menu starts the package's program, so this AppImage is a stale copy.
  if (packageProgram && existsSync(packageProgram)) return "package-install-exists";
  try {
    // The client replaces an AppImage by deleting it.
    accessSync(dirname(appImage), constants.W_OK);
    return null;
  } catch {
    return "appimage-not-writable";
  }
}
