// What shows or prints somebody's page: the views of published artifacts, the previews, the print.
import { join } from "node:path";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { steadyNow, steadyNowWithSleep } from "@ombrelay/foundation/values/steady-clock";
import { app, BrowserWindow, protocol, session, WebContentsView } from "electron";
import { createArtifactViewChannels } from "../artifacts/channels.ts";
import { type ArtifactViews, createPublishedArtifactViews } from "../artifacts/views.ts";
import { consoleOriginOf } from "../cloud/addresses.ts";
import type { AssetFolders } from "../previews/page-assets.ts";
import {
  createPreviewProtocol,
  PREVIEW_SCHEME,
  PREVIEW_SCHEME_ENTRY,
} from "../previews/preview-protocol.ts";
import { printFontDirs } from "../print/fonts.ts";
import { createPrintAgent } from "../print/print-agent.ts";
import { PRINT_SCHEME_ENTRY } from "../print/print-scheme.ts";
import { nameOfAppWindow } from "../windows/registry.ts";
import type { WiredAccount } from "./account.ts";
import type { Browser } from "./browser.ts";
import type { Launch } from "./launch.ts";
import type { System } from "./system.ts";
import type { Windows } from "./windows.ts";

type Needs = {
  system: System;
  windows: Windows;
  account: WiredAccount;
  browser: Browser;
};

export type Artifacts = ReturnType<typeof wireArtifacts>;

/**
 * Electron returns the same session for the same name, so callers that pass one name share its
 * cookies and cache. A name without the "persist:" prefix is kept in memory only.
 */
const partitionNamed = (name: string) => session.fromPartition(name);

/** Before the runtime is ready, and in one call: the schemes of a second call are not privileged. */
export const registerSchemes = () =>
  protocol.registerSchemesAsPrivileged([PREVIEW_SCHEME_ENTRY, PRINT_SCHEME_ENTRY]);

/**
 * Wires the artifact views, the preview protocol and the print agent, and ties each to the life of
 * windows and sign-in. It may run before the runtime is ready, as nothing here serves the preview
 * scheme yet: servePreviews does that later.
 */
export function wireArtifacts(launch: Launch, { system, windows, account, browser }: Needs) {
  const { registry } = windows;
  const views = createPublishedArtifactViews({
    platform: launch.platform,
    partitionNamed,
    createView: (options) => new WebContentsView(options),
    listProcesses: () => app.getAppMetrics(),
    // SIGKILL can't be caught or delayed by the process, so a page that hangs ends as well.
    killProcess: (pid) => process.kill(pid, "SIGKILL"),
    windowNamed: windows.windowNamed,
    hostWindows: windows.viewHostWindows,
    attachEditMenu: browser.panel.attachEditMenu,
    // Resolved at each use, so that the views follow a change of the configured console address.
    getConsoleOrigin: () => consoleOriginOf(account.configuredConsoleUrl()),
    mintConsoleEntry: account.vantor.mintConsoleEntry,
    openExternal: system.openExternalUrl,
    sendToAppWindows: registry.sendToAppWindows,
    sendToMainWindow: registry.sendToMainWindow,
    now: steadyNow,
    nowWithSleep: steadyNowWithSleep,
  });
  followWindows(views, windows);
  // Also when the sign-in ends by itself.
  account.onMemberLeft(() => {
    // Not waited for, so that other listeners to the sign-out aren't held up. The catch keeps a
    // failure from becoming an unhandled rejection.
    views.endSession().catch((error) => {
      console.warn("[vantor] closing published artifacts at sign-out failed:", messageOf(error));
    });
  });
  account.onOrganisationChanged(views.retryRefused);

  // The folders are passed as a function, so no lookup happens during the wiring.
  const previews = createPreviewProtocol(() => assetFolders(launch));
  windows.onAppWindow(({ webContents }) => {
    // Taken while the page is alive, because its contents are gone by the time the listener runs.
    const { id } = webContents;
    webContents.once("destroyed", () => previews.revokeForWebContents(id));
  });

  const { resources, desktopRoot } = launch;
  const printAgent = createPrintAgent({
    partitionNamed,
    createWindow: (options) => new BrowserWindow(options),
    printRoot: launch.roots.desktop.printJobs,
    // Only a packaged app has fonts among its resources, so an unpackaged run passes undefined and
    // leaves desktopRoot to find them.
    fontDirs: () =>
      printFontDirs({ desktopRoot, resourcesPath: app.isPackaged ? resources : undefined }),
  });
  // Without the lock, the job folders are the running instance's.
  if (launch.hasInstanceLock) void printAgent.sweep({ all: true });

  return {
    handleLink: views.handleLink,
    noteChange: views.noteChange,
    viewChannels: createArtifactViewChannels({
      views,
      // The window's name comes from the sender of the message, not from an argument that the page
      // supplies.
      senderWindowName: ({ sender }) => registry.appWindowName(sender),
    }),
    previewChannels: previews.channels,
    /** Once the runtime is ready. */
    servePreviews: () => protocol.handle(PREVIEW_SCHEME, previews.answer),
    printPort: { print: printAgent.print },
    endPrints: printAgent.end,
  };
}

async function assetFolders({ resources }: Launch): Promise<AssetFolders> {
  if (app.isPackaged) {
    return { libraryDir: join(resources, "artifact-lib"), sdkDir: join(resources, "artifact-sdk") };
  }
  // Imported only in an unpackaged run; a packaged app has returned above with the folders in its
  // resources and never loads this module here.
  const { cachedLibraryFolder, SDK_FOLDER } = await import("@ombrelay/page-library/folders");
  return { libraryDir: await cachedLibraryFolder(), sdkDir: SDK_FOLDER };
}

function followWindows(views: ArtifactViews, windows: Windows) {
  windows.popouts.onRelease(views.hideWindow);
  windows.onAppWindow((window) => {
    // Both are read now, since a closed window can no longer be asked for them.
    const [name, page] = [nameOfAppWindow(window), window.webContents];
    // A new window's first page must not end the views of the others. Waiting until it has loaded
    // would miss a reload meanwhile, which leaves the window's own views behind.
    page.once("did-navigate", () => views.followAppPage(page, name));
    // A prevented close means that the member is still being asked about unsaved text, so the
    // views stay. That listener is prepended and has therefore answered before this one. If the
    // member agrees, the window is closed again and this runs a second time, now hiding them.
    window.on("close", (event) => event.defaultPrevented || views.hideWindow(name));
    // With two windows open, closing one leaves a live window and the views stay; closing the
    // other leaves none, and they are destroyed.
    window.on("closed", () => windows.registry.liveAppWindows().length > 0 || views.destroy());
  });
}
