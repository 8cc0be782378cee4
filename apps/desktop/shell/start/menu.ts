// The application menu, and the display name, which the menu shows along with the windows' titles.

import { join } from "node:path";
import { DEFAULT_DOCS_PAGE_URL, WEBSITE_URL } from "@ombrelay/foundation/build/build-settings";
import { applyBrandAppName } from "@ombrelay/foundation/build/display-name";
import { appVariable } from "@ombrelay/foundation/process/app-variables";
import { app, BrowserWindow, Menu } from "electron";
import { createAppSurfaceCommands } from "../commands/app-surfaces.ts";
import { createMenuCommands } from "../commands/menu.ts";
import { createApplicationMenu } from "../menus/application-menu.ts";
import type { Launch } from "./launch.ts";
import type { System } from "./system.ts";
import type { Windows } from "./windows.ts";

export function wireMenu(
  launch: Launch,
  { windows, system }: { windows: Windows; system: System },
) {
  const { platform, appName } = launch;
  const applicationMenu = createApplicationMenu({
    platform,
    appName,
    websiteUrl: WEBSITE_URL,
    docsUrl: appVariable("OMBRELAY_DOCS_PAGE_URL", launch.env) || DEFAULT_DOCS_PAGE_URL,
    legalNoticesPath: join(launch.resources, "legal", "OMBRELAY-LICENSE.txt"),
    setMenu: (template) => Menu.setApplicationMenu(Menu.buildFromTemplate(template)),
    allWindows: () => BrowserWindow.getAllWindows(),
    // Looked up at each call, so the menu acts on the main window of that moment, and gets
    // `undefined` while there is none.
    pageInFront: () => windows.registry.mainWindow()?.webContents,
    getWindow: windows.createMainWindow,
    // The arrow drops any arguments that the menu passes.
    openNewWindow: () => windows.openNewChatWindow(),
    openUrl: system.openExternalUrl,
    openFile: system.openLocalPath,
  });
  windows.onAppWindow((window) => {
    applicationMenu.applyVisibility(window);
    window.on("focus", applicationMenu.followWindowInFront);
    // A close brings no focus event when no other window of the app takes the focus, so closing is
    // followed as well.
    window.on("closed", applicationMenu.followWindowInFront);
  });

  // Passes the request on with the launch's `appName` as the fallback, and keeps the name that
  // comes back in `launch.display`, which whoever holds `launch` can read. `appName` itself stays
  // as it was, so a later request falls back to the same name.
  function applyDisplayName(requested: unknown, { renameApp }: { renameApp: boolean }) {
    launch.display.name = applyBrandAppName(requested, {
      fallbackName: appName,
      platform,
      renameApp,
      runtimeProcess: process,
      app,
      applicationMenu,
      window: windows.registry.mainWindow(),
    });
    return launch.display.name;
  }

  return {
    install: applicationMenu.install,
    applyDisplayName,
    commands: {
      ...createMenuCommands(applicationMenu),
      ...createAppSurfaceCommands({
        platform,
        executablePath: () => app.getPath("exe"),
        // Asks for a rename of the app on macOS only: on `win32`, for one, `renameApp` is false.
        applyName: (requested) => applyDisplayName(requested, { renameApp: platform === "darwin" }),
        registerWindowsDisplayShortcut: system.shortcut.registerWindowsDisplayShortcut,
      }),
    },
  };
}
