// Puts the shell together. Nothing here starts the server, the engine or a window: that is left to
// `after-ready.ts`, in the one instance that holds the lock.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { memberCanMend } from "@ombrelay/foundation/files/explain-failure";
import { rootsOf } from "@ombrelay/foundation/layout/folder-layout";
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { Language } from "@ombrelay/types/languages";
import { app, dialog } from "electron";
import { readAppLanguage } from "../runtime/stored-settings.ts";
import { wireAppEvents } from "./app-events.ts";
import { registerChannels } from "./channels.ts";
import { beginLaunch } from "./launch.ts";
import { wireParts } from "./parts.ts";

const { displayName } = APP_IDENTITY;

const WORDS: Record<Language, { message: string; close: string }> = {
  en: { message: `${displayName} can't start`, close: "Close" },
  sv: { message: `${displayName} kan inte starta`, close: "Stäng" },
  da: { message: `${displayName} kan ikke starte`, close: "Luk" },
  nb: { message: `${displayName} kan ikke starte`, close: "Lukk" },
  fi: { message: `${displayName} ei voi käynnistyä`, close: "Sulje" },
};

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
    const { message, close } = WORDS[languageOrEnglish()];
    // The runtime writes there once it is ready, and the app's own folder may be what is closed.
    const folder = mkdtempSync(join(tmpdir(), "failed-start-"));
    app.setPath("userData", folder);
    await app.whenReady();
    await dialog.showMessageBox({
      type: "error",
      message,
      detail: mendable ?? messageOf(failure),
      buttons: [close],
    });
    rmSync(folder, { recursive: true, force: true });
  } finally {
    app.exit(1);
  }
}

/** The app's folders may be what the start has failed at. */
function languageOrEnglish(): Language {
  try {
    return readAppLanguage(rootsOf(app));
  } catch {
    return "en";
  }
}
