// Puts the shell together. Nothing here starts the server, the engine or a window: that is left to
// `after-ready.ts`, in the one instance that holds the lock.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { memberCanMend } from "@ombrelay/foundation/files/explain-failure";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { app, dialog } from "electron";
import { wireAppEvents } from "./app-events.ts";
import { registerChannels } from "./channels.ts";
import { beginLaunch } from "./launch.ts";
import { wireParts } from "./parts.ts";

/** Resolves before the runtime is ready; the runtime waits for the entry module to finish. */
export async function startShell(mainFolder: string): Promise<void> {
  process.on("unhandledRejection", (reason) => {
    console.error("[main] unhandled rejection:", reason);
  });
  try {
    const parts = await wireParts(beginLaunch(mainFolder));
    registerChannels(parts);
    // The runtime has already handed a second start's command line to the running instance.
    if (parts.launch.hasInstanceLock) wireAppEvents(parts);
    else app.quit();
  } catch (error) {
    void endWithReason(error);
  }
}

/** Without its parts the app has no window, so the system's own box says what is wrong. */
async function endWithReason(failure: unknown) {
  const mendable = memberCanMend(failure)?.message;
  console.error("[main] the app can't start:", mendable ?? failure);
  try {
    // The runtime writes there once it is ready, and the app's own folder may be what is closed.
    const folder = mkdtempSync(join(tmpdir(), "failed-start-"));
    app.setPath("userData", folder);
    await app.whenReady();
    await dialog.showMessageBox({
      type: "error",
      message: `${APP_IDENTITY.displayName} can't start`,
      detail: mendable ?? messageOf(failure),
      buttons: ["Close"],
    });
    rmSync(folder, { recursive: true, force: true });
  } finally {
    app.exit(1);
  }
}
