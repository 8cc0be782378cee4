// Saves one download of an agent's tab, and cancels it when it exceeds a limit.
import { existsSync, mkdirSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { DISK_FULL_MESSAGE, freeBytesAt } from "@ombrelay/foundation/files/disk-full";
import { numberedName } from "@ombrelay/foundation/files/numbered-name";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { DownloadItem } from "electron";
import { inNotice } from "../notices.ts";
import { AGENT_DOWNLOAD_MAX_BYTES, type LastHour, quotaRefusal, TOO_LARGE } from "./limits.ts";

/** In which the web view begins a download again by itself when its connection is lost. */
const RESUMED_WITHIN_MS = 5000;

export const DOWNLOAD_SAVED = "Download saved: ";

export const notDownloaded = (what: string, why: string) => `Did not download ${what}: ${why}`;

/**
 * A path in the folder that no file has and no running download is going to have. It is synchronous,
 * because the web view takes a path only inside its event. Throws when the folder can't be made.
 */
export function freeFile(folder: string, name: string, promised: string[]): string {
  mkdirSync(folder, { recursive: true });
  // Most disks ignore the letter case of names.
  const taken = new Set(promised.map((file) => file.toLowerCase()));
  for (let count = 1; ; count += 1) {
    const file = join(folder, numberedName(basename(name), count));
    if (!taken.has(file.toLowerCase()) && !existsSync(file)) return file;
  }
}

/**
 * After a lost connection or on a full disk, the web view keeps what has arrived, waits for the app to
 * resume the download, and is never done with it. Returns whether it was cancelled for that.
 */
function cancelWhenCutOff(item: DownloadItem): () => boolean {
  let timer: NodeJS.Timeout | undefined;
  let isCutOff = false;
  function cancel() {
    isCutOff = true;
    item.cancel();
  }
  item.on("updated", (_event, state) => {
    clearTimeout(timer);
    if (state === "interrupted") timer = setTimeout(cancel, RESUMED_WITHIN_MS);
  });
  item.once("done", () => clearTimeout(timer));
  return () => isCutOff;
}

/** Resolves, when the download has ended, to the sentence that says how. */
export function saveDownload(item: DownloadItem, file: string, hour: LastHour): Promise<string> {
  const name = inNotice(item.getFilename());
  const counted = { at: steadyNow(), files: 1, bytes: item.getTotalBytes() };
  let cutBecause: string | undefined;
  const isCutOff = cancelWhenCutOff(item);
  item.setSavePath(file);
  hour.ofTab.push(counted);
  hour.ofChat.push(counted);

  // The size that a site gives may be missing or false.
  item.on("updated", () => {
    const received = item.getReceivedBytes();
    counted.bytes = Math.max(counted.bytes, received);
    if (cutBecause) return;
    const isTooLarge = received > AGENT_DOWNLOAD_MAX_BYTES;
    cutBecause = isTooLarge ? TOO_LARGE : quotaRefusal(hour, { files: 0, bytes: 0 })?.("it");
    if (cutBecause) item.cancel();
  });

  return new Promise((resolve) => {
    item.once("done", (_event, state) => {
      // The web view removes what a cancelled download had saved.
      const left =
        state === "cancelled" ? { files: 0, bytes: 0 } : { bytes: item.getReceivedBytes() };
      Object.assign(counted, left);
      if (state === "completed") resolve(`${DOWNLOAD_SAVED}${file}`);
      else if (cutBecause || (state === "cancelled" && !isCutOff())) {
        resolve(notDownloaded(name, cutBecause ?? "it was cancelled."));
      } else resolve(interruption(name, file, Math.max(item.getTotalBytes(), counted.bytes)));
    });
  });
}

/** The web view doesn't say why a download was interrupted, so the disk is asked. */
async function interruption(name: string, file: string, bytes: number): Promise<string> {
  const free = await freeBytesAt(dirname(file)).catch(() => Number.POSITIVE_INFINITY);
  const line = notDownloaded(name, "it was interrupted.");
  // What had arrived is removed, which leaves about that much free.
  return free < bytes + MIB ? `${line} ${DISK_FULL_MESSAGE}` : line;
}
