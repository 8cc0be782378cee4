// Keeps one shortcut in the Windows Start menu, named as the app is named now. A marker file
// records the shortcut written last, so an unchanged one is left alone and a renamed one is found.
import { existsSync } from "node:fs";
import { mkdir, readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { DEFAULT_BRAND_NAME } from "@ombrelay/foundation/build/display-name";
import { renameWithRetry, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { Shell, ShortcutDetails } from "electron";
import { type IconSource, windowsIconFromNativeImage } from "./windows-icon.ts";

type Needs = {
  platform: NodeJS.Platform;
  shell: Pick<Shell, "writeShortcutLink" | "readShortcutLink">;
  files: Pick<
    Roots["desktop"],
    "stockIcoFile" | "windowsBrandShortcutMarker" | "windowsStartMenuPrograms"
  >;
  executablePath: string;
  appId: string;
  /** The build's own name, which the installer gave its shortcut. */
  appName: string;
  displayName(): string;
  iconImage(): IconSource | Promise<IconSource>;
};

export function createWindowsShortcut(needs: Needs) {
  const { platform, shell, files, executablePath, appId, appName } = needs;
  const marker = files.windowsBrandShortcutMarker;
  // Overlapping runs would share one temporary shortcut.
  const queue = createJobQueue();

  const readMarker = () => readFile(marker, "utf8").catch(() => "");
  const pathFor = (name: string) =>
    join(files.windowsStartMenuPrograms, windowsBrandShortcutFileName(name));

  async function register() {
    const icon = windowsIconFromNativeImage(await needs.iconImage());
    await replaceFileWhole(files.stockIcoFile, icon, { move: renameWithRetry });

    const name = needs.displayName();
    const shortcutPath = pathFor(name);
    const details = {
      target: executablePath,
      cwd: executablePath.replace(/[\\/][^\\/]*$/, ""),
      description: `${name} organization desktop`,
      icon: files.stockIcoFile,
      iconIndex: 0,
      appUserModelId: appId,
    };
    const record = JSON.stringify({ shortcutPath, ...details });
    const recorded = await readMarker();
    if (existsSync(shortcutPath) && recorded.trim() === record) return;

    await writeShortcut(shortcutPath, details);
    for (const former of [windowsShortcutRecordPath(recorded), pathFor(appName)]) {
      // Names that differ only in case are one file on Windows: the one just written.
      if (former && former.toLowerCase() !== shortcutPath.toLowerCase()) await remove(former);
    }
    await replaceFileWhole(marker, record, { move: renameWithRetry });
  }

  /** Made beside its place and moved there, so a failure leaves the old shortcut working. */
  async function writeShortcut(path: string, details: ShortcutDetails) {
    const temporary = `${path}.${process.pid}.tmp.lnk`;
    await mkdir(dirname(path), { recursive: true });
    await remove(temporary);
    try {
      if (!shell.writeShortcutLink(temporary, "create", details)) {
        throw new Error(`Windows rejected the organization shortcut: ${path}`);
      }
      await renameWithRetry(temporary, path);
    } finally {
      await remove(temporary);
    }
    const { target } = shell.readShortcutLink(path);
    if (target !== details.target) {
      console.warn(`[shortcut] ${path} points at ${target}, not ${details.target}`);
    }
  }

  async function unregister() {
    const path = windowsShortcutRecordPath(await readMarker());
    if (path) await remove(path);
    await remove(marker);
  }

  const onWindows = (job: () => Promise<void>) => async () => {
    if (platform === "win32") await queue.run(job);
  };
  return {
    registerWindowsDisplayShortcut: onWindows(register),
    removeWindowsBrandShortcut: onWindows(unregister),
  };
}

export const windowsBrandShortcutFileName = (name: string): string =>
  `${name.replace(/[<>:"/\\|?*]/g, "-").trim() || DEFAULT_BRAND_NAME}.lnk`;

/** The shortcut that a marker names, or "". Older versions wrote only the path, as plain text. */
function windowsShortcutRecordPath(marker: string): string {
  try {
    const { shortcutPath } = fieldsOf(JSON.parse(marker));
    return typeof shortcutPath === "string" ? shortcutPath : "";
  } catch {
    return marker.trim();
  }
}

const remove = (path: string) => rm(path, { force: true });
