// `shell`: the trash is a folder, and an address opens in a window that the app doesn't see.
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { cp, lstat, mkdir, mkdtemp, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { BrowserWindow, Shell, ShortcutDetails } from "electron";
import { apiObject } from "../api/objects.ts";
import { openLink } from "../app/system-members.ts";
import { FOREIGN_PARTITION } from "../contents/pages.ts";
import type { Context } from "../context.ts";
import type { Windows } from "../windows/windows.ts";

export function createShell(context: Context, windows: Windows): Shell {
  const { app, settings, faults, shown } = context;

  function openInMembersBrowser(url: string) {
    const window: BrowserWindow = windows.create({
      title: new URL(url).host,
      width: 1100,
      height: 760,
      webPreferences: { partition: FOREIGN_PARTITION },
    });
    window.webContents.on("will-navigate", (event) => {
      if (!app.isDefaultProtocolClient(event.url.split(":", 1)[0]!)) return;
      event.preventDefault();
      // The link is passed on in a later turn, once this event's handlers are done.
      setImmediate(openLink, context, event.url);
    });
    // A page that fails shows its failure in the window, as in any browser.
    window.loadURL(url).catch(() => {});
  }

  return apiObject<Shell>("shell", {
    async openExternal(url) {
      const held = shown.heldAddresses();
      // While addresses are held, the call succeeds at once: nothing is opened or noted, and the
      // browser faults below don't apply.
      if (held) return void held.push(url);
      if (faults.has("browser-fails")) throw new Error("No application can open the address.");
      // This promise never settles, so an app that awaits it without a time limit hangs here.
      if (faults.has("browser-silent")) return new Promise(() => {});
      // Text that isn't a URL throws here, before anything is noted. Other schemes than http and
      // https are noted but open no window.
      const { protocol } = new URL(url);
      shown.note({ kind: "opened-address", url });
      if (protocol === "http:" || protocol === "https:") openInMembersBrowser(url);
    },
    async openPath(path) {
      // stat follows links, so a link whose target is gone counts as missing. Failure is reported
      // as text, not as a rejection.
      const exists = await stat(path).then(Boolean, () => false);
      if (exists) shown.note({ kind: "opened-path", path });
      return exists ? "" : "Failed to open path";
    },
    showItemInFolder: (path) => void shown.note({ kind: "revealed-path", path }),
    // A shortcut is a JSON file that only the stand-in can read.
    readShortcutLink: (path) => JSON.parse(readFileSync(path, "utf8")),
    writeShortcutLink(path: string, operation: string | ShortcutDetails, given?: ShortcutDetails) {
      // Updating or replacing needs the shortcut itself; otherwise its folder is enough. With two
      // arguments, `operation` holds the details and takes the second path.
      const needsOld = operation === "update" || operation === "replace";
      if (!existsSync(needsOld ? path : dirname(path))) return false;
      // An update keeps the fields it isn't given: { target: "a", args: "b" } updated with { args:
      // "c" } keeps target "a".
      const old = operation === "update" ? JSON.parse(readFileSync(path, "utf8")) : {};
      writeFileSync(path, JSON.stringify({ ...old, ...(given ?? (operation as ShortcutDetails)) }));
      return true;
    },
    async trashItem(path) {
      if (faults.has("trash-fails")) throw new Error("Failed to move item to trash");
      // Rejects for a missing path before any folder is made. Unlike stat, it accepts a link with
      // no target.
      await lstat(path);
      const trash = join(settings.home, ".desktop-stand-in", "trash");
      await mkdir(trash, { recursive: true });
      // A new folder for each item lets two items of the same name lie in the trash without one
      // replacing the other.
      const movedTo = join(await mkdtemp(join(trash, "item-")), basename(path));
      await move(path, movedTo);
      shown.note({ kind: "trashed", path, movedTo });
    },
  });
}

async function move(from: string, to: string) {
  try {
    await rename(from, to);
  } catch (error) {
    // rename can't cross file systems and fails with EXDEV. The original is removed only after the
    // copy has succeeded, so a failed copy loses nothing.
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    await cp(from, to, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true });
    await rm(from, { recursive: true });
  }
}
