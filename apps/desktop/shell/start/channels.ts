// Every channel that a page can reach, and the guard in front of it.
import type { DesktopChannels, DesktopReads } from "@ombrelay/types/desktop/channels";
import { ipcMain, systemPreferences } from "electron";
import { createGuards, handleReads, handleRequests } from "../bridge/guards.ts";
import type { Handlers } from "../bridge/handlers.ts";
import { createMemberKeyChannels } from "../bridge/member-key.ts";
import { createShellChannels } from "../bridge/shell-channels.ts";
import { createCommandChannel } from "../commands/command-channel.ts";
import { createMicrophoneChannels } from "../windows/microphone.ts";
import { commandTableOf } from "./commands.ts";
import type { Parts } from "./parts.ts";

export function registerChannels(parts: Parts) {
  const { launch, earlierRuns, workspaces, system, windows, runtime } = parts;
  const guards = createGuards({
    liveAppWindows: windows.registry.liveAppWindows,
    isOwnPage: windows.ownPages.isMainWindowAllowedNavigation,
  });

  const forAppWindows = {
    ...createCommandChannel(commandTableOf(parts)),
    ...createShellChannels({
      openExternalUrl: system.openExternalUrl,
      async relaunch() {
        // Asked first, since a quit with a relaunch arranged can't be refused any more.
        if (await parts.browser.unsavedText.mayQuit()) launch.relaunch();
      },
    }),
    ...parts.account.channels,
    ...parts.browser.panel.channels,
    ...system.terminals.channels,
    ...runtime.setupChannels,
    ...parts.move.channels,
    ...parts.updater.channels,
  };
  const forTopFrames = {
    // These handlers judge the sending page themselves.
    ...createMemberKeyChannels({ key: parts.memberKey, isFromAppPage: guards.isFromAppPage }),
    ...parts.artifacts.viewChannels,
  };
  const forAnyFrame = {
    "ombrelay:system:architecture": parts.updater.architectureInfo,
    "ombrelay:last-run:acknowledge": earlierRuns.lastRun.acknowledge,
    ...parts.artifacts.previewChannels,
    ...createMicrophoneChannels({ platform: launch.platform, systemPreferences }),
  };
  // Makes a channel of the map that is in none of the three groups a type error.
  ({ ...forAppWindows, ...forTopFrames, ...forAnyFrame }) satisfies Handlers<DesktopChannels>;

  handleRequests(ipcMain, forAppWindows, guards.mainWindow);
  handleRequests(ipcMain, forTopFrames, guards.topFrame);
  handleRequests(ipcMain, forAnyFrame);

  handleReads(ipcMain, {
    "ombrelay:desktop-bootstrap-sync": workspaces.store.readDesktopBootstrapConfigSync,
    "ombrelay:last-run-sync": earlierRuns.lastRun.facts,
    "ombrelay:move-sync": () => ({ available: parts.move.available() }),
  } satisfies { [Channel in keyof DesktopReads]: () => DesktopReads[Channel] });

  parts.browser.panel.listenToMenuOverlay(ipcMain);
  ipcMain.on("ombrelay:setup:reportState", (_event, state) => runtime.setupStateStore.set(state));
}
