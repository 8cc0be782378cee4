// The page's side of the bridge. This runs in the page's process, in a context of its own.
import type { Command, DesktopBridge, Request, Subscription } from "@ombrelay/types/desktop/bridge";
import type {
  DesktopChannels,
  DesktopMessages,
  DesktopPushes,
  DesktopReads,
} from "@ombrelay/types/desktop/channels";
import type { CallableCommands } from "@ombrelay/types/desktop/commands";
import type { IpcRenderer } from "electron";

/**
 * Derived from the factory, so a function added there is part of the type at once.
 */
export type PageIpc = ReturnType<typeof createPageIpc>;

/**
 * The runtime's parts are passed in, so the object can also be built around a plain event emitter.
 */
type Needs = {
  ipc: PageIpc;
  /** Throws or returns "" for anything but a dropped or picked file. */
  getPathForFile(file: unknown): string;
  platform: NodeJS.Platform;
  runtimeVersion: string;
  evalProbes: boolean;
};

/**
 * Builds the whole object in one go. What comes from `read` is fetched right here and holds the
 * shell's answer of that moment. What comes from `request`, `command` and `send` sends nothing
 * until the page calls it. Subscriptions likewise start with the page's call, except the one for
 * links, which begins to listen while the object is built.
 */
export function createBridgeObject(needs: Needs): DesktopBridge {
  // These can be taken out of their object because they close over `ipcRenderer` and don't use
  // `this`.
  const { read, request, command, send, subscription } = needs.ipc;
  return {
    invokeDesktop: request("ombrelay:desktop") as DesktopBridge["invokeDesktop"],
    acknowledgeLastRun: request("ombrelay:last-run:acknowledge"),
    // The page has one answer to test for: an exception and an empty path both give null.
    pathForFile(file) {
      try {
        return needs.getPathForFile(file) || null;
      } catch {
        return null;
      }
    },
    meta: {
      desktopBootstrap: read("ombrelay:desktop-bootstrap-sync"),
      lastRun: read("ombrelay:last-run-sync"),
      initialDeepLinks: [],
      platform: platformWordOf(needs.platform),
      version: needs.runtimeVersion,
    },
    shell: {
      openExternal: request("ombrelay:shell:openExternal"),
      relaunch: request("ombrelay:shell:relaunch"),
    },
    updater: {
      getChannel: request("ombrelay:updater:getChannel"),
      setChannel: request("ombrelay:updater:setChannel"),
      check: request("ombrelay:updater:check"),
      download: request("ombrelay:updater:download"),
      installAndRestart: request("ombrelay:updater:installAndRestart"),
      onDownloadProgress: subscription("ombrelay:updater:download-progress"),
    },
    system: {
      getArchitectureInfo: request("ombrelay:system:architecture"),
      getMicrophoneStatus: request("ombrelay:system:microphoneStatus"),
      askMicrophoneAccess: request("ombrelay:system:askMicrophoneAccess"),
    },
    brivaneAuth: {
      getState: request("ombrelay:brivane-auth:getState"),
      // Cuts the options down to one real boolean. Absent options give `{ create: false }`, and so
      // does a value such as 1 or "true"; other fields are not sent on.
      signIn: (language, options) =>
        request("ombrelay:brivane-auth:signIn")(language, { create: options?.create === true }),
      cancelSignIn: request("ombrelay:brivane-auth:cancelSignIn"),
      openBrowserAgain: request("ombrelay:brivane-auth:openBrowserAgain"),
      copySignInLink: request("ombrelay:brivane-auth:copySignInLink"),
      signOut: request("ombrelay:brivane-auth:signOut"),
      memberships: request("ombrelay:brivane-auth:memberships"),
      bugReportContext: request("ombrelay:brivane-auth:bugReportContext"),
      bugReport: request("ombrelay:brivane-auth:bugReport"),
      bugReportAttachments: request("ombrelay:brivane-auth:bugReportAttachments"),
      interviewStep: request("ombrelay:brivane-auth:interviewStep"),
      orgChanged: request("ombrelay:brivane-org:changed"),
      onStateChanged: subscription("ombrelay:brivane-auth:state"),
    },
    vantor: {
      request: request("ombrelay:vantor:request"),
      getDesktopConfig: request("ombrelay:vantor:getDesktopConfig"),
      mintMcpToken: request("ombrelay:vantor:mintMcpToken"),
      approveMcpCapability: request("ombrelay:vantor:approveMcpCapability"),
      getAppVersion: request("ombrelay:vantor:getAppVersion"),
      getResources: request("ombrelay:vantor:getResources"),
      getMarketplaces: request("ombrelay:vantor:getMarketplaces"),
      getMarketplaceResolved: request("ombrelay:vantor:getMarketplaceResolved"),
      getPluginResolved: request("ombrelay:vantor:getPluginResolved"),
      startMcpConnect: request("ombrelay:vantor:startMcpConnect"),
      openConsole: request("ombrelay:vantor:openConsole"),
    },
    support: {
      noteReference: request("ombrelay:support:noteReference"),
      prepare: request("ombrelay:support:prepare"),
      referenceLines: request("ombrelay:support:referenceLines"),
    },
    terminal: {
      create: request("ombrelay:terminal:create"),
      write: request("ombrelay:terminal:write"),
      resize: request("ombrelay:terminal:resize"),
      kill: request("ombrelay:terminal:kill"),
      onData: subscription("ombrelay:terminal:data"),
      onExit: subscription("ombrelay:terminal:exit"),
    },
    browser: {
      show: request("ombrelay:browser:show"),
      hide: request("ombrelay:browser:hide"),
      still: request("ombrelay:browser:still"),
      setScreen: request("ombrelay:browser:screen"),
      navigate: request("ombrelay:browser:navigate"),
      back: request("ombrelay:browser:back"),
      forward: request("ombrelay:browser:forward"),
      reload: request("ombrelay:browser:reload"),
      stop: request("ombrelay:browser:stop"),
      setBounds: request("ombrelay:browser:bounds"),
      getState: request("ombrelay:browser:state"),
      setText: request("ombrelay:browser:setText"),
      createTab: request("ombrelay:browser:createTab"),
      closeTab: request("ombrelay:browser:closeTab"),
      closeAllTabs: request("ombrelay:browser:closeAllTabs"),
      closeChatTabs: request("ombrelay:browser:closeChatTabs"),
      selectTab: request("ombrelay:browser:selectTab"),
      reorderTabs: request("ombrelay:browser:reorderTabs"),
      listTabs: request("ombrelay:browser:listTabs"),
      siteQuestions: request("ombrelay:browser:siteQuestions"),
      answerSiteQuestion: request("ombrelay:browser:answerSiteQuestion"),
      showTabContextMenu: request("ombrelay:browser:tabContextMenu"),
      showMessageMenu: request("ombrelay:browser:messageContextMenu"),
      destroy: request("ombrelay:browser:destroy"),
      onStateChange: subscription("ombrelay:browser:state"),
      onPanelOpened: subscription("ombrelay:browser:panel-opened"),
      onPanelClosed: subscription("ombrelay:browser:panel-closed"),
      onLinkCopied: subscription("ombrelay:browser:link-copied"),
      onShownElsewhere: subscription("ombrelay:browser:shown-elsewhere"),
      onSiteQuestions: subscription("ombrelay:browser:site-questions"),
    },
    runtime: { onFailed: subscription("ombrelay:runtime:failed") },
    setup: {
      getState: command("setupStateGet"),
      // Goes one way: unlike a request it gives no promise, so the page isn't told whether the
      // report was handled.
      reportState: (state) => send("ombrelay:setup:reportState", state),
      onStateChanged: subscription("ombrelay:setup:state"),
    },
    move: {
      setupPending: request("ombrelay:move:setup-pending"),
      setupRan: request("ombrelay:move:setup-ran"),
      available: read("ombrelay:move-sync")?.available === true,
      runAgain: request("ombrelay:move:run-again"),
      chatsNotice: request("ombrelay:move:chats-notice"),
      copyNotice: request("ombrelay:move:copy-notice"),
      copiedLocale: request("ombrelay:move:copied-locale"),
    },
    migration: {
      readSnapshot: request("ombrelay:migration:read"),
      ackSnapshot: request("ombrelay:migration:ack"),
    },
    nuke: {
      preview: command("nukeOmbrelayAndOpencodeConfigPreview"),
      execute: command("nukeOmbrelayAndOpencodeConfigAndExit"),
    },
    menu: {
      onOpenSettings: subscription("ombrelay:menu:openSettings"),
      onToggleSidebar: subscription("ombrelay:menu:toggleSidebar"),
      onCheckForUpdates: subscription("ombrelay:menu:checkForUpdates"),
      onZoom: subscription("ombrelay:menu:zoom"),
      onAction: subscription("ombrelay:menu:action"),
    },
    links: { onOpen: keepingEarlyLinks(subscription("ombrelay:links:open")) },
    publishedArtifacts: {
      open: request("ombrelay:published-artifact:open"),
      show: request("ombrelay:published-artifact:show"),
      hide: request("ombrelay:published-artifact:hide"),
      setBounds: request("ombrelay:published-artifact:bounds"),
      still: request("ombrelay:published-artifact:still"),
      focus: request("ombrelay:published-artifact:focus"),
      close: request("ombrelay:published-artifact:close"),
      stop: request("ombrelay:published-artifact:stop"),
      openRefusedPopup: request("ombrelay:published-artifact:open-refused-popup"),
      dismissRefusedPopup: request("ombrelay:published-artifact:dismiss-refused-popup"),
      memberKey: request("ombrelay:published-artifact:member-key"),
      onState: subscription("ombrelay:published-artifact:state"),
      // The push carries a record, but the page's callback takes the id alone: a push of `{ id:
      // "a" }` calls `callback("a")`. The inner subscription's own ending function is handed back,
      // so ending works as it does elsewhere.
      onFocusReturned: (callback) =>
        subscription("ombrelay:published-artifact:focus-returned")(({ id }) => callback(id)),
      onOpenRequested: subscription("ombrelay:published-artifact:open-requested"),
    },
    preview: {
      register: request("ombrelay:preview:register"),
      revoke: request("ombrelay:preview:revoke"),
    },
    dev: {
      evalProbes: needs.evalProbes,
      evalRelaunch: command("__evalRelaunch"),
      evalRevealedPaths: command("__evalRevealedPaths"),
      evalPickDirectory: command("__evalPickDirectory"),
      evalPickDirectoryCalls: command("__evalPickDirectoryCalls"),
      evalPickFile: command("__evalPickFile"),
      evalAttachPickerFolders: command("__evalAttachPickerFolders"),
    },
  };
}

/** The runtime's messaging, typed by the maps of channels and commands. */
export const createPageIpc = (
  ipcRenderer: Pick<IpcRenderer, "invoke" | "send" | "sendSync" | "on" | "removeListener">,
) => ({
  // Asks synchronously, so the page's process waits for the answer. An answer of undefined becomes
  // null, while false, 0 and "" are kept. Callers must be ready for null, as `move.available` is
  // with its `?.`.
  read<Channel extends keyof DesktopReads>(channel: Channel): DesktopReads[Channel] | null {
    try {
      return ipcRenderer.sendSync(channel) ?? null;
    } catch {
      // Without this, one failed read would throw out of `createBridgeObject`, and the page would
      // be left with no bridge at all.
      return null;
    }
  },
  // Binds the channel now and sends only when the returned function is called, with the arguments
  // in their order. The caller gets the promise of `invoke`, which rejects when the handler fails.
  // The cast gives the function its channel's types and checks nothing at run time.
  request: <Channel extends keyof DesktopChannels>(channel: Channel) =>
    ((...args: unknown[]) => ipcRenderer.invoke(channel, ...args)) as Request<Channel>,
  // Commands share one channel and are told apart by the name that goes first:
  // `command("setupStateGet")()` sends "setupStateGet" over "ombrelay:desktop", just as
  // `invokeDesktop("setupStateGet")` does.
  command: <Name extends keyof CallableCommands>(name: Name) =>
    ((...args: unknown[]) =>
      ipcRenderer.invoke("ombrelay:desktop", name, ...args)) as Command<Name>,
  send: <Channel extends keyof DesktopMessages>(
    channel: Channel,
    payload: DesktopMessages[Channel],
  ) => ipcRenderer.send(channel, payload),
  // Takes the channel first and the callback later. Each subscribing makes a listener of its own,
  // so a callback subscribed twice is called twice for a push, and either subscription can end
  // without the other.
  subscription:
    <Push extends keyof DesktopPushes>(channel: Push): Subscription<Push> =>
    (callback) => {
      // The event would hand the page the whole of `ipcRenderer`.
      const listener = (_event: unknown, payload: DesktopPushes[Push]) => callback(payload);
      ipcRenderer.on(channel, listener);
      // Removal goes by identity, so it needs this very `listener`; the callback itself was never
      // registered. A second call finds nothing to remove and does no harm. `void` keeps the
      // emitter that `removeListener` returns from reaching the page.
      return () => void ipcRenderer.removeListener(channel, listener);
    },
});

/**
 * Whatever is neither macOS nor Windows counts as "linux", so "freebsd" gives "linux" too.
 */
const platformWordOf = (platform: NodeJS.Platform) =>
  platform === "darwin" ? "darwin" : platform === "win32" ? "windows" : "linux";

type LinksSubscription = Subscription<"ombrelay:links:open">;

/** The shell sends a link once, as soon as the page has loaded, which may be before it subscribes. */
function keepingEarlyLinks(subscribe: LinksSubscription): LinksSubscription {
  // Filled from the building of the bridge object until the page first subscribes.
  const early: string[] = [];
  // A push carries a list of links, so it is spread: pushes of one and of two links leave three
  // entries in a flat list.
  const stopKeeping = subscribe((links) => early.push(...links));
  return (callback) => {
    // Must end the keeping before the page's own subscription starts. Otherwise a later link would
    // go to the callback and into `early` as well, and the next subscriber would get it a second
    // time. Both steps run without a pause, so no push can fall between them. On later
    // subscriptions this does nothing.
    stopKeeping();
    const unsubscribe = subscribe(callback);
    // `splice(0)` empties the list while handing it over, so a second subscriber doesn't get the
    // same links again. Two early pushes arrive as one call with both links, in the order they
    // came. With nothing kept the callback isn't called at all. The call happens before the page
    // has received `unsubscribe`, so a callback can't rely on having it yet.
    if (early.length > 0) callback(early.splice(0));
    return unsubscribe;
  };
}
