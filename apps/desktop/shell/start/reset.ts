import { hasResetSwitch } from "@ombrelay/foundation/process/relaunch-options";
import { session } from "electron";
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
  try {
    runPendingNukeCleanup(inputOf(launch), { reset: hasResetSwitch(process.argv) });
  } catch (error) {
    console.warn("[nuke] pending cleanup failed", error);
  }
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
  });
