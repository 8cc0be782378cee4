// Puts the runtime together. A new subject is one more entry in a list of features below.
import { EventEmitter } from "node:events";
import type { App, AutoUpdater, PowerMonitor } from "electron";
import { addMembers, apiEmitter, apiObject } from "./api/objects.ts";
import { createCommandLine } from "./app/command-line.ts";
import { identityMembers, type Manifest } from "./app/identity.ts";
import { instanceLockMembers } from "./app/instance-lock.ts";
import { createLifecycle } from "./app/lifecycle.ts";
import { systemMembers } from "./app/system-members.ts";
import { createBridge } from "./bridge/bridge.ts";
import { createIpc } from "./bridge/ipc-main.ts";
import { createBrowsers } from "./chromium/browsers.ts";
import type { ChromiumProgram } from "./chromium/find.ts";
import { createAppearance } from "./contents/appearance.ts";
import { inProcessDebugger } from "./contents/debugger.ts";
import { createEditing } from "./contents/editing.ts";
import { fileOriginAccess } from "./contents/file-origin.ts";
import { createHealth } from "./contents/health.ts";
import { navigationMembers } from "./contents/navigation.ts";
import type { ContentsFeature, Page } from "./contents/page.ts";
import { createPageDialogs } from "./contents/page-dialogs.ts";
import { createPages, isForeign, type Pages } from "./contents/pages.ts";
import { printing } from "./contents/printing.ts";
import { createProcesses } from "./contents/processes.ts";
import { scripting } from "./contents/scripting.ts";
import { createWatching } from "./contents/watching.ts";
import { createWindowOpen } from "./contents/window-open.ts";
import type { Context } from "./context.ts";
import { createFaults } from "./faults.ts";
import { createMenus } from "./menu/menu.ts";
import { createDownloads } from "./session/downloads.ts";
import { createNetwork } from "./session/network.ts";
import { createPermissions } from "./session/permissions.ts";
import { createProtocol } from "./session/protocol.ts";
import { createSchemes } from "./session/schemes.ts";
import { createSessions } from "./session/sessions.ts";
import { createSignIns } from "./session/sign-ins.ts";
import { createStorage } from "./session/storage.ts";
import { createWebRequest } from "./session/web-request.ts";
import type { LauncherMessage, Settings } from "./settings.ts";
import { createShownRecord } from "./shown.ts";
import { createClipboard } from "./system/clipboard.ts";
import { createDialog } from "./system/dialog.ts";
import { createNativeImage } from "./system/native-image.ts";
import { createNotificationClass } from "./system/notification.ts";
import { createSystemPreferences } from "./system/preferences.ts";
import { createSafeStorage } from "./system/safe-storage.ts";
import { createDisplays } from "./system/screen.ts";
import { createShell } from "./system/shell.ts";
import { createTheme } from "./system/theme.ts";
import { createViews } from "./windows/views.ts";
import { createWindows, type Windows } from "./windows/windows.ts";

/**
 * What the caller supplies. The whole object is spread into `createBrowsers`, so a member added
 * here reaches the browsers as well.
 */
type Needs = {
  settings: Settings;
  manifest: Manifest;
  program: ChromiumProgram;
  tellLauncher(message: LauncherMessage): void;
  relaunch(args: string[], execPath?: string): void;
  onLost(sentence: string): void;
};

/**
 * Derived from the return value, so a part added to the returned object is typed without a second
 * declaration.
 */
export type Runtime = ReturnType<typeof createRuntime>;

/**
 * Builds the parts in order of need. Several callbacks name constants declared further down
 * (`windows`, `pages`, `menus`). That works as long as they run after this function has passed
 * those declarations; a call during construction would throw a ReferenceError.
 */
export function createRuntime(needs: Needs) {
  const { settings } = needs;
  // Zero lifts Node's limit of ten listeners for one event, beyond which it prints a warning of a
  // leak.
  const news = new EventEmitter<{ changed: []; copied: [text: string] }>().setMaxListeners(0);
  // Many parts report changes through this one function. The delay in `oncePerTurn` also lets a
  // part call it while it is being built, since the work, which reads `windows`, waits until this
  // synchronous function has ended.
  const changed = oncePerTurn(() => {
    // The view that had the keyboard may have been hidden or removed.
    windows.refocus();
    // Comes after the refocus, so listeners run when the keyboard has been dealt with.
    news.emit("changed");
  });
  // Created without members, because the context needs the object before the parts that supply its
  // members exist.
  const app = apiEmitter<App>("app");
  const faults = createFaults(process.env.STAND_IN_FAULTS);
  const shown = createShownRecord({ headless: settings.headless ?? false, changed });
  // Spreading the context into a part's needs copies references, so the parts share one `app`, one
  // set of faults and one `schemes`. A scheme registered through the `protocol` module is
  // therefore seen wherever addresses are translated.
  const context: Context = { settings, app, faults, shown, changed, schemes: createSchemes() };
  const processes = createProcesses(context);

  // The slice drops the path of the executable. The switches meant for Chromium go on to the
  // browsers, while `commandLine` becomes a member of `app`.
  const { commandLine, chromiumSwitches } = createCommandLine(context, process.argv.slice(1));
  const browsers = createBrowsers({ ...needs, switches: chromiumSwitches });
  // Lifecycle and windows need each other. The circle is broken here: the lifecycle gets functions
  // that look up `windows` when called, and the windows later get `lastWindowClosed` directly.
  const lifecycle = createLifecycle({
    app,
    hasWindows: () => windows.BrowserWindow.getAllWindows().length > 0,
    closeWindows: () => windows.closeAll(),
    stopBrowsers: browsers.stopAll,
    relaunch: needs.relaunch,
  });
  // The members are added to the existing `app` and no new object is made, since the context
  // already holds this one.
  for (const members of [
    { commandLine },
    lifecycle.members,
    identityMembers(needs.manifest, settings),
    instanceLockMembers(context),
    systemMembers(context),
    processes.appMembers,
  ]) {
    addMembers<App>(app, members);
  }

  const displays = createDisplays(context);
  const theme = createTheme(context);
  const dialog = createDialog(context);
  // Copied text is passed on as news, so that whoever holds the runtime can follow the clipboard.
  const clipboard = createClipboard((text) => news.emit("copied", text));
  const network = createNetwork(context);
  const permissions = createPermissions();
  const storage = createStorage(context);
  const ipc = createIpc();
  // Sessions are built before pages, yet their features must find the page behind a frame, so
  // `pages` is read at each call. The result is undefined when no page lists the frame, and
  // callers have to allow for that.
  const pageOfFrame = (id: string): Page | undefined =>
    pages.all().find(({ frameIds }) => frameIds.has(id));
  // Downloads take the dialog as well, to ask for a path when the app has set none.
  const downloads = createDownloads({ ...context, dialog, pageOfFrame });
  const protocol = createProtocol(context, pageOfFrame);

  // Each feature is a function of a partition that returns members for its session. State declared
  // inside such a function belongs to one partition, while state declared in the surrounding
  // creator is shared by all of them.
  const sessions = createSessions({
    ...context,
    startBrowser: browsers.start,
    features: [
      network.sessionFeature,
      permissions.sessionFeature,
      storage.sessionFeature,
      downloads.sessionFeature,
      createWebRequest(context, pageOfFrame),
      protocol.sessionFeature,
      createSignIns(context, pageOfFrame),
    ],
  });

  // Joins a page's signals to windows and menus, which are built later and so are named inside the
  // listeners.
  const keyboard: ContentsFeature = (page) => {
    // One flag for each page, since the feature runs once for each.
    let ignoresMenu = false;
    page.signals.on("focus-wanted", () => windows.focusPage(page));
    page.signals.on("report", (report) => {
      // A shortcut reaches the menu when the page has left the key unhandled. If a page handles
      // Ctrl+S itself, no such report comes and the menu item isn't pressed.
      if (report.kind !== "unhandled-key" || ignoresMenu || isForeign(page)) return;
      menus.pressShortcut(report.press);
    });
    return {
      // The listener reads the flag at each report, so a change counts from the next key on.
      setIgnoreMenuShortcuts(ignore) {
        ignoresMenu = ignore;
      },
    };
  };
  // The written type is needed because the initializer mentions `pages` in a callback of its own,
  // which would make the inferred type circular.
  const pages: Pages = createPages({
    ...context,
    sessions,
    features: [
      (page) => navigationMembers(page, context),
      createAppearance(theme.nativeTheme, displays),
      scripting,
      fileOriginAccess,
      createWatching(context),
      createBridge(ipc),
      createEditing(clipboard.clipboard, context),
      createHealth(context, (page) => windows.isVisible(page)),
      createPageDialogs(dialog, (page) => windows.entryOf(page)?.window),
      createWindowOpen({ pages: () => pages, createWindow: (...args) => windows.create(...args) }),
      permissions.contentsFeature,
      storage.contentsFeature,
      downloads.contentsFeature,
      protocol.contentsFeature,
      processes.contentsFeature,
      printing,
      inProcessDebugger,
      keyboard,
    ],
  });
  // The order is fixed from here on: views take the pages, windows take both, and menus take the
  // windows.
  const views = createViews(context, pages);
  const { lastWindowClosed } = lifecycle;
  const windows: Windows = createWindows({ ...context, pages, views, displays, lastWindowClosed });
  const menus = createMenus(context, windows);

  // The object that stands for the `electron` module. Parts that need the sessions, such as `net`
  // and `protocol`, get them here, because the sessions were themselves built from features of
  // those parts.
  const electron = apiObject<typeof Electron.CrossProcessExports>("electron", {
    app,
    // Only takes events: the update client announces its quit here.
    autoUpdater: apiEmitter<AutoUpdater>("autoUpdater"),
    BrowserWindow: windows.BrowserWindow,
    clipboard: clipboard.clipboard,
    dialog,
    ipcMain: ipc.ipcMain,
    Menu: menus.Menu,
    MenuItem: menus.MenuItem,
    nativeImage: createNativeImage(),
    nativeTheme: theme.nativeTheme,
    net: network.createNet(sessions),
    Notification: createNotificationClass(context),
    powerMonitor: apiEmitter<PowerMonitor>("powerMonitor"),
    protocol: protocol.createModule(sessions),
    safeStorage: createSafeStorage(context),
    screen: displays.screen,
    session: sessions.session,
    shell: createShell(context, windows),
    systemPreferences: createSystemPreferences(context),
    View: views.View,
    webContents: pages.webContents,
    WebContentsView: views.WebContentsView,
  });

  // The context is spread in too, so the holder of the runtime reaches `app`, `faults` and `shown`
  // beside the parts.
  const parts = { lifecycle, sessions, pages, windows, menus, ipc, permissions, network };
  return { ...context, ...parts, displays, theme, clipboard, news, electron };
}

/**
 * Merges calls: three calls in one turn of the event loop lead to a single run of `work`, after
 * the code that made them has finished.
 */
function oncePerTurn(work: () => void): () => void {
  let isDue = false;
  return () => {
    if (isDue) return;
    isDue = true;
    setImmediate(() => {
      // Cleared before the work, so a call made by the work itself schedules another run and isn't
      // lost. It also keeps an exception in the work from blocking later runs.
      isDue = false;
      work();
    });
  };
}
