// The built-in browser: its panel, its two switches and the agent's port, joined to the windows and
// the member's account.
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { messageOf } from "@ombrelay/foundation/values/errors";
import {
  app,
  BrowserWindow,
  clipboard,
  dialog,
  nativeTheme,
  session,
  WebContentsView,
} from "electron";
import { isWebAddress } from "../browser/addresses.ts";
import { createBrowserAgent } from "../browser/agent/agent.ts";
import { leaveReloadKeyToPage } from "../browser/menu-keys.ts";
import { type BrowserPanel, createBrowserPanel } from "../browser/panel/panel.ts";
import {
  BROWSER_SESSION_PARTITION,
  clearPartition,
  presentPanelAsChrome,
} from "../browser/partition.ts";
import { createBrowserSwitches } from "../browser/switches.ts";
import { readAppLanguage } from "../runtime/stored-settings.ts";
import { reveal } from "../windows/bring-forward.ts";
import { installBrowserPanelPermissionHandlers } from "../windows/permissions.ts";
import { nameOfAppWindow } from "../windows/registry.ts";
import { createUnsavedText } from "../windows/unsaved-text.ts";
import type { WiredAccount } from "./account.ts";
import type { BridgeScriptPath } from "./bridge-scripts.ts";
import type { Launch } from "./launch.ts";
import type { System } from "./system.ts";
import type { Windows } from "./windows.ts";

const MENU_OVERLAY_HTML = "overlay.html";

type Needs = {
  bridgeScript: BridgeScriptPath;
  system: System;
  windows: Windows;
  account: WiredAccount;
  /** Returns true for a published artifact's link, which then opens in the side panel. */
  openArtifactLink(url: string): boolean;
};

export type Browser = ReturnType<typeof wireBrowser>;

const partition = () => session.fromPartition(BROWSER_SESSION_PARTITION);

export function wireBrowser(launch: Launch, needs: Needs) {
  const { bridgeScript, system, windows, account, openArtifactLink } = needs;
  const { registry } = windows;
  const switches = createBrowserSwitches({ getDesktopConfig: account.vantor.getDesktopConfig });
  const unsavedText = createUnsavedText({
    showMessageBox(options) {
      const window = BrowserWindow.getFocusedWindow() ?? registry.mainWindow();
      if (!window) return dialog.showMessageBox(options);
      // A minimized window would hide the question.
      reveal(window);
      return dialog.showMessageBox(window, options);
    },
    language: () => readAppLanguage(launch.roots),
  });
  const panel = createBrowserPanel({
    platform: launch.platform,
    getWindow: registry.mainWindow,
    windowNamed: windows.windowNamed,
    hostWindows: windows.viewHostWindows,
    senderWindowName: ({ sender }) => registry.appWindowName(sender) ?? undefined,
    broadcast: registry.sendToAppWindows,
    createWindow: (options) => new BrowserWindow(options),
    createView: (options) => new WebContentsView(options),
    tabBridgeScript: bridgeScript("browser-tab"),
    overlayBridgeScript: bridgeScript("menu-overlay"),
    overlayUrl: () => overlayUrlBeside(registry.mainWindow()?.webContents.getURL() ?? "", launch),
    isDarkTheme: () => nativeTheme.shouldUseDarkColors,
    writeClipboard: async (text) => clipboard.writeText(text),
    openExternalUrl: system.openExternalUrl,
    onDeepLink: registry.queueDeepLinks,
    openArtifactLink,
    savedTabsFile: launch.roots.desktop.browserTabsFile,
    organisationSwitchedOff: switches.organisationSwitchedOff,
    unsavedText,
    clearPartition: () => app.whenReady().then(() => clearPartition(partition())),
  });

  followWindows(panel, windows, launch);
  account.session.subscribe(({ status }) => status === "signed_in" && switches.askOrganisation());
  account.onOrganisationChanged(switches.askOrganisation);
  account.onSettingsRequested(switches.followRequest);
  account.onMemberLeft(() => {
    panel.endSession().catch((error) => {
      console.warn("[browser] clearing the browser at sign-out failed:", messageOf(error));
    });
  });

  return {
    panel,
    switches,
    unsavedText,
    agent: createBrowserAgent({
      panel,
      mainWindowContents: () => registry.liveAppWindows().map((window) => window.webContents),
      scratchRoot: launch.roots.desktop.scratch,
      switchedOff: switches.switchedOff,
    }),
    commands: {
      __setBrowserSwitchedOn: (_event: unknown, on: unknown) => switches.setMemberOn(on),
    },

    /** Must run before the first tab: without handlers a partition grants most permissions. */
    preparePartition() {
      installBrowserPanelPermissionHandlers(partition());
      presentPanelAsChrome(partition());
      panel.handleDownloads(partition());
    },

    /** Must run before the first tab. The app may have ended while it cleared this at a sign-out. */
    async clearWithoutMember() {
      if (!(await account.session.mayHaveMember())) await panel.endSession();
    },

    /** Shows a web address that an app window turned away. */
    openWebAddress: (url: string): Promise<unknown> =>
      switches.organisationSwitchedOff() ? system.openExternalUrl(url) : panel.openForAgent(url),
  };
}

/** Where the window's page comes from a server, the overlay's does too. */
const overlayUrlBeside = (pageUrl: string, { resources }: Launch) =>
  isWebAddress(pageUrl)
    ? new URL(MENU_OVERLAY_HTML, pageUrl).href
    : pathToFileURL(join(resources, "app-dist", MENU_OVERLAY_HTML)).href;

function followWindows(panel: BrowserPanel, windows: Windows, { platform }: Launch) {
  const attachEditMenu = (window: BrowserWindow) =>
    panel.attachEditMenu(window.webContents, { surface: "app", host: () => window });

  windows.popouts.onAdopt((pane) => {
    attachEditMenu(pane);
    // Loaded again, its page would stay blank: the opener fills it only once.
    leaveReloadKeyToPage(pane.webContents, platform === "darwin");
  });
  windows.popouts.onRelease(panel.hideWindow);
  windows.onAppWindow((window, { isFirst }) => {
    const name = nameOfAppWindow(window);
    attachEditMenu(window);
    panel.listenToKeys(window.webContents, name);
    if (isFirst) panel.restoreTabs();
    // A new document, such as the shutdown screen, has none of the old one's boxes.
    window.webContents.on("did-navigate", () => panel.hideWindow(name));
    window.on("close", (event) => event.defaultPrevented || panel.hideWindow(name));
  });
}
