/*
 * Builds everything about the app's windows: how they are made, styled, saved, brought forward and
 * recovered after a crash. The window factory takes in the pages, popouts, appearance and saved
 * state, which are therefore made first. Rules for each app window are then added through
 * `onAppWindow`, the same hook that other parts use once they receive the result. The registry is
 * shared with the caller and says which windows are alive.
 */
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import { app, BrowserWindow, clipboard, dialog, nativeTheme, screen } from "electron";
import { createAppWindows } from "../windows/app-windows.ts";
import { createAppearance } from "../windows/appearance.ts";
import { createBringForward } from "../windows/bring-forward.ts";
import { createWindowCommands } from "../windows/commands.ts";
import { createCrashReload } from "../windows/crash-reload.ts";
import { createDialogWords } from "../windows/dialog-words.ts";
import { createOwnPages } from "../windows/own-pages.ts";
import { createPopoutWindows } from "../windows/popouts.ts";
import type { WindowRegistry } from "../windows/registry.ts";
import { createSavedWindows } from "../windows/saved-windows.ts";
import { createWindowOpenRule } from "../windows/window-open.ts";
import type { BridgeScriptPath } from "./bridge-scripts.ts";
import type { Launch } from "./launch.ts";
import type { System } from "./system.ts";
import type { Workspaces } from "./workspaces.ts";

/**
 * The registry comes from outside because the system part, wired earlier, needs it for its
 * pickers.
 */
type Needs = {
  registry: WindowRegistry;
  bridgeScript: BridgeScriptPath;
  workspaces: Workspaces;
  system: System;
  /** Shows a web address that an app window turned away. */
  openWebAddress(url: string): Promise<unknown>;
  openArtifactLink(url: string): boolean;
};

export type Windows = ReturnType<typeof wireWindows>;

/**
 * Wires the windows without opening one. The system part has to exist by now, since its icons and
 * openers are read here.
 */
export function wireWindows(launch: Launch, needs: Needs) {
  const { registry, bridgeScript, workspaces, system, openWebAddress, openArtifactLink } = needs;
  const { platform, roots } = launch;
  const { liveAppWindows } = registry;
  const { openExternalUrl, openLocalPath } = system;
  const displayName = () => launch.display.name;

  const dialogWords = createDialogWords({ file: join(roots.userData, "dialog-words.json") });
  const ownPages = createOwnPages({ openExternalUrl, openWebAddress });
  const popouts = createPopoutWindows({ getMainWindow: registry.mainWindow });
  /** Every window that a native view may be in. */
  const viewHostWindows = () => [...new Set([...liveAppWindows(), ...popouts.all()])];
  // Gets two lists: the app windows alone, and those together with the popouts, each window once.
  // The icon is read here a single time, unlike the display name, which stays a function.
  const appearance = createAppearance({
    platform,
    nativeTheme,
    displayName,
    icon: system.icons.image,
    bridgeScript: bridgeScript("app-window"),
    liveAppWindows,
    viewHostWindows,
  });
  // The file lies beside the browser tabs file: if that is `/data/browser-tabs.json`, this one is
  // `/data/app-windows.json`.
  const saved = createSavedWindows({
    file: join(dirname(roots.desktop.browserTabsFile), "app-windows.json"),
    liveAppWindows,
    // Asked at each call, since displays come and go, and Electron's `screen` can't be used before
    // the app is ready. A work area leaves out the taskbar or dock: a display 1080 high with a
    // 40-pixel taskbar gives 1040.
    workAreas: () => screen.getAllDisplays().map(({ workArea }) => workArea),
  });
  const appWindows = createAppWindows({
    platform,
    // The factory makes its windows through this callback, so the dock icon is applied before each
    // of them.
    newWindow(options) {
      system.icons.applyDockIcon();
      return new BrowserWindow(options);
    },
    // Picks the display that the bounds overlap most, so a window lying across two screens is
    // measured against one of them.
    workAreaAround: (bounds) => screen.getDisplayMatching(bounds).workArea,
    registry,
    ownPages,
    popouts,
    appearance,
    saveAppWindows: saved.saveAppWindows,
    displayName,
    startUrl:
      trustSwitch.startUrl() ??
      pathToFileURL(join(launch.resources, "app-dist", "index.html")).href,
    startsInFront: trustSwitch.onboardingPreview(),
  });

  // The rules below are registered before this function returns, so they are in place before a
  // caller can open a window with the result.
  const { onAppWindow, createMainWindow } = appWindows;
  const { paneWindowOptions } = appearance;
  onAppWindow(
    createWindowOpenRule({
      popouts,
      paneWindowOptions,
      openExternalUrl,
      openLocalPath,
      openArtifactLink,
    }),
  );
  // Each window gets its own crash handler, so one window's crashes aren't mixed with another's.
  onAppWindow((window) => reloadAfterCrash(window, launch, dialogWords));
  // Limited to the first window, so that opening further ones doesn't repeat the line in the log.
  onAppWindow((_window, { isFirst }) => isFirst && logWhatIsTrusted(launch, workspaces));

  // The spread parts come first; a key written out below them would win over one of the same name.
  return {
    ...appWindows,
    ...createBringForward({ platform, app, registry, createMainWindow }),
    registry,
    ownPages,
    popouts,
    viewHostWindows,
    /** An app window or a pane window; the window used last for no name. */
    windowNamed: (name: string | undefined) =>
      registry.appWindowNamed(name ?? "") ?? popouts.named(name),
    appearance,
    saved,
    dialogWords,
    commands: createWindowCommands({ registry, appWindows, appearance, dialogWords }),
  };
}

/**
 * Hands the end of a window's page process to the crash handler, along with the ways to reload,
 * ask the member, copy a report or relaunch. The window may be closed at any point in between, so
 * the callbacks that use it check that first.
 */
function reloadAfterCrash(
  window: BrowserWindow,
  { display, version, platform, relaunch }: Launch,
  dialogWords: ReturnType<typeof createDialogWords>,
) {
  const onDeparture = createCrashReload({
    // On the next turn: a navigation started inside the page's own event can crash the app.
    reload: () => setImmediate(() => window.isDestroyed() || window.webContents.reload()),
    // A dialog can't be attached to a destroyed window, so it then opens without a parent.
    showMessageBox: (options) =>
      window.isDestroyed()
        ? dialog.showMessageBox(options)
        : dialog.showMessageBox(window, options),
    // Read when the box is shown, so the wording is current.
    words: () => dialogWords.get(display.name),
    relaunch,
    writeClipboard: (text) => clipboard.writeText(text),
    // Gives a line such as "Name 1.2.3 on linux x64".
    about: () => `${display.name} ${version} on ${platform} ${process.arch}`,
  });
  // The event fires for any end of the page's process, so the details with their reason are passed
  // on for the handler to tell a crash from an ordinary exit.
  window.webContents.on("render-process-gone", (_event, details) => onDeparture(details));
}

function logWhatIsTrusted({ evalProbesEnabled }: Launch, workspaces: Workspaces) {
  const page = trustSwitch.startUrl() ?? "own";
  // With `||` an empty first address is passed over too, where `??` would have kept it.
  const api = workspaces.configuredTesselApiUrl() || workspaces.configuredVantorBaseUrl();
  const probes = evalProbesEnabled ? "on" : "off";
  console.info(`[trust] start page ${page}; tessel-api ${api}; probes ${probes}`);
}
