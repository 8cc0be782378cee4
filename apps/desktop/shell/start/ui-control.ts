/*
 * Wires the server that controls the app's UI and the commands that go with it. Both are given the
 * same discovery file, so its path must stay the same for the two.
 */
import { join } from "node:path";
import { createUiControlServer } from "../bridge/ui-control.ts";
import { createUiControlCommands } from "../commands/ui-control.ts";
import type { Launch } from "./launch.ts";
import type { Windows } from "./windows.ts";

export type UiControl = ReturnType<typeof wireUiControl>;

export function wireUiControl(launch: Launch, { windows }: { windows: Windows }) {
  const { appName, appIdentifier, platform, env } = launch;
  const discoveryFile = launch.roots.desktop.uiControlDiscoveryFile;
  // Two levels up from the desktop folder: `/repo/apps/desktop` gives `/repo`.
  const repoRoot = join(launch.desktopRoot, "..", "..");
  // The server receives the function and not a window, so wiring it opens nothing.
  const getWindow = windows.createMainWindow;
  return {
    server: createUiControlServer({
      appName,
      appIdentifier,
      platform,
      discoveryFile,
      env,
      getWindow,
    }),
    commands: createUiControlCommands({ discoveryFile, env, repoRoot }),
  };
}
