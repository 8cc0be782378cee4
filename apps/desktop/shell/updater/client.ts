// The auto-update client, which reads manifests, downloads, and runs each platform's installer.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { memberCanMend } from "@ombrelay/foundation/files/explain-failure";
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { AppUpdater, BaseUpdater } from "electron-updater";
import { isReadOnlyVolumeError } from "./move-to-applications.ts";
import type { OfferedUpdate } from "./release-files.ts";

const CHECK_LIMIT_MS = 30_000;
const STALL_LIMIT_MS = 60_000;
/** The client reports no progress when the server names no length, so this covers a whole file. */
const FIRST_PROGRESS_LIMIT_MS = 20 * 60_000;

const DAMAGED = "The update arrived damaged. Download it again.";
const NO_USABLE_ANSWER =
  "The update server couldn't be reached, or gave no usable answer. Check this computer's connection, or try again later.";

/** On macOS the client lacks `install`, which only an AppImage needs. */
export type UpdateClient = AppUpdater & Pick<BaseUpdater, "install">;

export async function loadUpdateClient(): Promise<UpdateClient> {
  // `autoUpdater` is a getter of a CommonJS module, so it is no named export.
  const { default: library } = await import("electron-updater");
  return library.autoUpdater as UpdateClient;
}

/** What the feed that the client points at offers. `download` is the one in progress. */
export async function askFeed(
  client: UpdateClient,
  download: () => Promise<unknown> | undefined,
): Promise<OfferedUpdate> {
  const result = await firstOf(client.checkForUpdates().catch(throwInPlainWords), {
    ms: CHECK_LIMIT_MS,
    async onTimeout() {
      // The client would wait for ever, and hand the same pending check to every later caller. A
      // download has its connection in the same session.
      const close = () => client.netSession.closeAllConnections();
      const running = download();
      if (running) void running.then(close);
      else await close();
      throw new Error("The update feed did not answer in time. Try again later.");
    },
  });
  if (!result) throw new Error(NO_USABLE_ANSWER);
  return { ...result.updateInfo, isOffered: result.isUpdateAvailable };
}

/**
 * Downloads what the client's last check found, and returns the files. The client has no time limit
 * that works here: a dead connection would hold this download, and so every later one, for ever.
 */
export async function downloadFromFeed(client: UpdateClient): Promise<string[]> {
  let stalled = false;
  function giveUp() {
    stalled = true;
    void client.netSession.closeAllConnections();
  }
  let timer = setTimeout(giveUp, FIRST_PROGRESS_LIMIT_MS);
  function noteProgress() {
    clearTimeout(timer);
    timer = setTimeout(giveUp, STALL_LIMIT_MS);
  }
  client.on("download-progress", noteProgress);
  try {
    return await client.downloadUpdate();
  } catch (cause) {
    if (!stalled) throwInPlainWords(cause);
    throw new Error("The download of the update stalled. Try again later.", { cause });
  } finally {
    clearTimeout(timer);
    client.off("download-progress", noteProgress);
  }
}

/** The client's own errors are for developers, such as "terminated". Its error event logs them. */
function throwInPlainWords(cause: unknown): never {
  if (memberCanMend(cause) || isReadOnlyVolumeError(cause)) throw cause;
  const isDamaged = /checksum mismatch|not signed by|code signature/i.test(messageOf(cause));
  throw new Error(isDamaged ? DAMAGED : NO_USABLE_ANSWER, { cause });
}
