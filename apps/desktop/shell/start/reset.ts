import { hasResetSwitch } from "@ombrelay/foundation/process/relaunch-options";
import { app, dialog, session } from "electron";
import { createReset } from "../reset/commands.ts";
import { runPendingNukeCleanup } from "../reset/pending.ts";
import type { Launch } from "./launch.ts";
import type { Runtime } from "./runtime.ts";
import type { System } from "./system.ts";
import type { UiControl } from "./ui-control.ts";
import type { Windows } from "./windows.ts";

type Needs = { system: System; windows: Windows; runtime: Runtime; uiControl: UiControl };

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
  try {
    runPendingNukeCleanup(inputOf(launch), {
      reset: hasResetSwitch(process.argv),
      onLeftover: (path) => leftovers.push(path),
    });
  } catch (error) {
    console.warn("[nuke] pending cleanup failed", error);
  }
  if (leftovers.length > 0) void tellOf(leftovers);
}

async function tellOf(leftovers: string[]) {
  await app.whenReady();
  await dialog.showMessageBox({
    type: "warning",
    message: "The reset could not delete everything.",
    detail: `These stay on your disk:\n\n${leftovers.join("\n")}\n\nThe app has started without them. You can delete them yourself, if need be as an administrator.`,
  });
}

export const wireReset = (launch: Launch, { system, windows, runtime, uiControl }: Needs) =>
  createReset({
    input: inputOf(launch),
    runtimeManager: runtime.manager,
    uiControlServer: uiControl.server,
    removeWindowsBrandShortcut: system.shortcut.removeWindowsBrandShortcut,
    sessionOf: (partition) =>
      partition === "default" ? session.defaultSession : session.fromPartition(partition),
    stopSavingWindows: windows.saved.saveForQuit,
    relaunch: launch.relaunch,
    atExit: (work) => app.once("quit", work),
  });
