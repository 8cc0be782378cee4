// What the shell and the page ask of the operating system: links, files, pickers, icons, terminals.
import { join } from "node:path";
import { app, dialog, nativeImage, shell } from "electron";
import type { RequestEvent } from "../bridge/handlers.ts";
import { createComputerUseCommands } from "../commands/computer-use.ts";
import { createEngineConfigCommands } from "../commands/engine-config.ts";
import { createFetchCommands } from "../commands/fetch.ts";
import { createInstructionCommands } from "../commands/instructions.ts";
import { createLocalFileCommands } from "../commands/local-files.ts";
import { createPickerCommands } from "../commands/pickers.ts";
import { createSurfaceProbes, type SurfaceProbes } from "../commands/surface-probes.ts";
import type { LogFile } from "../log/log-file.ts";
import { createAppIcons } from "../system/app-icons.ts";
import { createComputerUse } from "../system/computer-use.ts";
import { openExternalUrl } from "../system/open-external.ts";
import { openLocalPath } from "../system/open-local-path.ts";
import { createTerminals } from "../system/terminals.ts";
import { createWindowsShortcut } from "../system/windows-shortcut.ts";
import type { WindowRegistry } from "../windows/registry.ts";
import type { Launch } from "./launch.ts";
import type { Workspaces } from "./workspaces.ts";

/**
 * The main log and the workspaces are read when a command runs, not while the parts are being
 * wired.
 */
type Needs = { registry: WindowRegistry; mainLog: LogFile; workspaces: Workspaces };

export type System = ReturnType<typeof wireSystem>;

/**
 * Builds the icons, link and file openers, terminals and commands from one launch. The commands
 * are merged into a single flat object, so two groups with the same command name would leave only
 * the later one.
 */
export function wireSystem(launch: Launch, { registry, mainLog, workspaces }: Needs) {
  const { platform, env, roots } = launch;
  // Undefined unless the launch enables the probes. The pickers, the local file commands and the
  // caller all get this same object, so they share whatever it records.
  const probes = launch.evalProbesEnabled ? createSurfaceProbes() : undefined;
  const listProjectFolders = workspaces.store.listLocalWorkspacePaths;
  // Asks the store again at each call, so a folder the member has added since the start counts
  // too. The app's own data, machine and content folders are appended whatever the store returns.
  // Both the opener for local paths and the local file commands use this one list.
  const memberFolders = async () => [
    ...(await workspaces.store.listMemberFolders()),
    roots.userData,
    roots.machineRoot,
    roots.content.root,
  ];

  return {
    ...wireIcons(launch),
    probes,
    // The inner arrow calls `openExternal` on Electron's `shell` with the address alone, so no
    // other argument can slip through.
    openExternalUrl: (url: string) =>
      openExternalUrl(url, { platform, openExternal: (address) => shell.openExternal(address) }),
    openLocalPath: (path: string) =>
      openLocalPath(path, { shell, platform, listFolders: memberFolders }),
    terminals: createTerminals({ platform, env, realHome: roots.realHome }),
    commands: {
      ...wirePickers(registry, probes),
      ...createLocalFileCommands({
        platform,
        realHome: roots.realHome,
        shell,
        // Wrapped so that `getFileIcon` is called on `app`; taken off as a bare function it would
        // lose its `this`.
        getFileIcon: (path, options) => app.getFileIcon(path, options),
        memberFolders,
        listProjectFolders,
        // Read from the log at each call, not copied here.
        mainLogFolder: () => mainLog.dir,
        probes,
      }),
      ...createInstructionCommands({
        platform,
        agentsFile: roots.member.agentsFile,
        listProjectFolders,
      }),
      ...createEngineConfigCommands({ platform, configDir: roots.member.configDir }),
      ...createFetchCommands({
        fetch: launch.internetFetch,
        allowLoopback: launch.evalProbesEnabled,
      }),
      ...createComputerUseCommands(wireComputerUse(launch)),
    },
  };
}

/**
 * Makes the app icons first, since the Windows shortcut draws its image from them.
 */
function wireIcons(launch: Launch) {
  const { platform } = launch;
  const icons = createAppIcons({
    platform,
    app,
    nativeImage,
    isDevMode: launch.isDevMode,
    ownResources: launch.resources,
    resourcesPath: process.resourcesPath,
  });
  // Applied once while the shell is being wired; `windows.ts` applies it again before it makes
  // each app window.
  icons.applyDockIcon();
  const shortcut = createWindowsShortcut({
    platform,
    shell,
    files: launch.roots.desktop,
    executablePath: process.execPath,
    appId: launch.appIdentifier,
    appName: launch.appName,
    // A function, because the display name is read from the launch when the shortcut needs it and
    // not fixed at wiring time.
    displayName: () => launch.display.name,
    // Without an image of the app's own, the icon is taken from the running executable. That
    // fallback gives a promise while the first choice is a plain value, so the receiver has to
    // cope with both.
    iconImage: () => icons.image ?? app.getFileIcon(process.execPath, { size: "large" }),
  });
  return { icons, shortcut };
}

/** A picker is modal to the window that asks for it. */
function wirePickers(registry: WindowRegistry, probes: SurfaceProbes | undefined) {
  // Prefers the app window that sent the request. If the sender belongs to none, the main window
  // stands in, and if there is no main window either, the result is empty.
  const parentOf = ({ sender }: RequestEvent) =>
    registry.appWindowOf(sender) ?? registry.mainWindow();
  // Open and save dialogs follow the same rule for their parent, so a change to one belongs in the
  // other as well.
  return createPickerCommands<RequestEvent>({
    showOpenDialog(event, options) {
      const parent = parentOf(event);
      // Electron takes the parent as an optional first argument. With no window to attach to, the
      // dialog is opened on its own instead of failing.
      return parent ? dialog.showOpenDialog(parent, options) : dialog.showOpenDialog(options);
    },
    showSaveDialog(event, options) {
      const parent = parentOf(event);
      // The same two forms as for opening: attached to the parent when there is one, free-standing
      // when there isn't.
      return parent ? dialog.showSaveDialog(parent, options) : dialog.showSaveDialog(options);
    },
    probes,
  });
}

const wireComputerUse = ({ platform, env, desktopRoot }: Launch) =>
  createComputerUse({
    platform,
    env,
    shell,
    isPackaged: app.isPackaged,
    resourcesPath: process.resourcesPath,
    desktopFolder: desktopRoot,
    developmentEntry: join(desktopRoot, "../../stand-ins/computer-use/computer-use.ts"),
  });
