// On Linux only an AppImage can update itself, and not everywhere.
import { accessSync, constants, existsSync, statfsSync, statSync } from "node:fs";
import { dirname } from "node:path";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import type { App } from "electron";

const MOVED =
  "The app's file was moved or renamed while the app was running. Quit the app, start it from its new place, and update it there.";

/** Why this install can't update itself, or null. `appImage` is the running AppImage's path. */
export function linuxUpdateBlocker(appImage: string | undefined, packageProgram: string | null) {
  if (!appImage) return "package-managed";
  // The menu starts the package's program, so this AppImage is a stale copy.
  if (packageProgram && existsSync(packageProgram)) return "package-install-exists";
  try {
    // The client replaces an AppImage by deleting it.
    accessSync(dirname(appImage), constants.W_OK);
  } catch {
    return "appimage-not-writable";
  }
  return existsSync(appImage) ? null : MOVED;
}

/**
 * Whether the new file is there and fits in the AppImage's folder. The client deletes the old one
 * before it moves the new one, so a failed move would leave no app.
 */
export function canReplaceAppImage(appImage = "", file: string): boolean {
  try {
    const folder = dirname(appImage);
    const { dev, size } = statSync(file);
    // On one file system the move is a rename, which needs no room.
    if (statSync(folder).dev === dev) return true;
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize > size;
  } catch {
    return false;
  }
}

/**
 * Makes every relaunch of an AppImage start its file. The runtime would start its own program, which
 * is the old version after an update, and lies in a mount that ends with this run.
 */
export function relaunchFromAppImage(app: Pick<App, "relaunch" | "once">, env: Environment) {
  // A program that another AppImage started has inherited that one's variables.
  if (!env.APPIMAGE || !env.APPDIR || !isOrLiesIn(env.APPDIR, process.execPath)) return;
  const relaunch = app.relaunch.bind(app);
  app.relaunch = (options) => {
    // After the install at the quit, which may give the file a new name.
    app.once("quit", () => relaunch({ ...options, execPath: env.APPIMAGE }));
  };
}
