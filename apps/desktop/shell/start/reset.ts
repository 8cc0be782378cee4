/*
 * Finishes at start-up a reset that is still pending, and wires the reset that can be asked for
 * during this run. The two halves are called at opposite ends of the start: the cleanup before the
 * other parts exist, the wiring after the runtime and the windows are made. Both take the same
 * folders and environment from the launch, so they agree on what a reset covers. Paths that the
 * cleanup can't delete are gathered and shown to the user in a message box, in their language
 * where it is known.
 */
import { hasResetSwitch } from "@ombrelay/foundation/process/relaunch-options";
import type { Language } from "@ombrelay/types/languages";
import { app, dialog, session } from "electron";
import { createReset } from "../reset/commands.ts";
import { runPendingNukeCleanup } from "../reset/pending.ts";
import { readAppLanguage } from "../runtime/stored-settings.ts";
import type { Launch } from "./launch.ts";
import type { Runtime } from "./runtime.ts";
import type { System } from "./system.ts";
import type { UiControl } from "./ui-control.ts";
import type { Windows } from "./windows.ts";

type Needs = { system: System; windows: Windows; runtime: Runtime; uiControl: UiControl };

type Words = { message: string; these: string; advice: string };

/**
 * Typed by `Language`, so a language added there without words here is a type error.
 */
const WORDS: Record<Language, Words> = {
  en: {
    message: "The reset could not delete everything.",
    these: "These stay on your disk:",
    advice:
      "The app has started without them. You can delete them yourself, if need be as an administrator.",
  },
  sv: {
    message: "Återställningen kunde inte radera allt.",
    these: "Det här finns kvar på din disk:",
    advice: "Appen har startat utan det. Du kan radera det själv, vid behov som administratör.",
  },
  da: {
    message: "Nulstillingen kunne ikke slette alt.",
    these: "Dette er stadig på din disk:",
    advice: "Appen er startet uden det. Du kan selv slette det, om nødvendigt som administrator.",
  },
  nb: {
    message: "Tilbakestillingen kunne ikke slette alt.",
    these: "Dette ligger fortsatt på disken din:",
    advice: "Appen har startet uten det. Du kan slette det selv, om nødvendig som administrator.",
  },
  fi: {
    message: "Nollaus ei voinut poistaa kaikkea.",
    these: "Nämä jäivät levyllesi:",
    advice:
      "Sovellus on käynnistynyt ilman niitä. Voit poistaa ne itse, tarvittaessa järjestelmänvalvojana.",
  },
};

const inputOf = ({ platform, env, roots }: Launch) => ({
  platform,
  env,
  userDataPath: roots.userData,
  homedir: roots.home,
});

/** Must come before anything reads the app's folders. A second start leaves them to the first. */
export function finishPendingReset(launch: Launch) {
  if (!launch.hasInstanceLock) return;
  const leftovers: string[] = [];
  let language: Language | undefined;
  try {
    const reset = hasResetSwitch(process.argv);
    // The stored language is read before the cleanup starts, as an argument of the call, since the
    // cleanup may delete the settings that hold it. Without the switch `undefined` goes in, and
    // the language that comes back decides.
    ({ language } = runPendingNukeCleanup(inputOf(launch), {
      reset,
      language: reset ? readAppLanguage(launch.roots) : undefined,
      // Gathered as the cleanup goes, so paths found before an exception are still told.
      onLeftover: (path) => leftovers.push(path),
    }));
  } catch (error) {
    // The start goes on after a failure. `language` is then still undefined, and the message falls
    // back to English.
    console.warn("[nuke] pending cleanup failed", error);
  }
  if (leftovers.length > 0) void tellOf(leftovers, WORDS[language ?? "en"]);
}

async function tellOf(leftovers: string[], { message, these, advice }: Words) {
  // This is called early in the start, and Electron shows no message box before it is ready.
  await app.whenReady();
  await dialog.showMessageBox({
    type: "warning",
    message,
    detail: [these, leftovers.join("\n"), advice].join("\n\n"),
  });
}

export const wireReset = (launch: Launch, { system, windows, runtime, uiControl }: Needs) =>
  createReset({
    input: inputOf(launch),
    runtimeManager: runtime.manager,
    uiControlServer: uiControl.server,
    removeWindowsBrandShortcut: system.shortcut.removeWindowsBrandShortcut,
    // `default` stands for the default session. For another name Electron makes the session if it
    // doesn't exist yet.
    sessionOf: (partition) =>
      partition === "default" ? session.defaultSession : session.fromPartition(partition),
    stopSavingWindows: windows.saved.saveForQuit,
    relaunch: launch.relaunch,
    readLanguage: () => readAppLanguage(launch.roots),
    // Electron doesn't wait for a promise from a `quit` listener, so only synchronous work is sure
    // to finish.
    atExit: (work) => app.once("quit", work),
  });
