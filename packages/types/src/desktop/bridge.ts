// The one object through which a window's page reaches the shell.
import type { DesktopChannels, DesktopMessages, DesktopPushes, DesktopReads } from "./channels.ts";
import type { CallableCommands } from "./commands.ts";

/** The bridge object's name in the page's global scope. */
export const BRIDGE_GLOBAL = "__OMBRELAY_DESKTOP__";

/**
 * The channel and command maps give plain results, but everything that crosses to the shell is
 * answered later, so this keeps the parameters and wraps the result. `(tabId?: string) => void`
 * becomes `(tabId?: string) => Promise<void>`.
 */
type Async<Call> = Call extends (...args: infer Args) => infer Result
  ? (...args: Args) => Promise<Result>
  : never;

/** A member that sends a request on the channel. It rejects with the failure's message alone. */
export type Request<Channel extends keyof DesktopChannels> = Async<DesktopChannels[Channel]>;

/** A member that is a shorthand for the desktop command. */
export type Command<Name extends keyof CallableCommands> = Async<CallableCommands[Name]>;

/** A member that subscribes to the push and returns a function that ends this subscription. */
export type Subscription<Push extends keyof DesktopPushes> = (
  callback: (payload: DesktopPushes[Push]) => void,
) => () => void;

/**
 * Most members take their signature from the channel maps by key, so a changed parameter or
 * payload there reaches the page's callers as a type error. The string decides what is called, not
 * the member's name: `browser.setScreen`, for one, sends "ombrelay:browser:screen".
 */
export type DesktopBridge = {
  /**
   * `Name` is inferred from the first argument and fixes the types of the rest and of the result.
   * `invokeDesktop("setupStateGet")` is thus typed like `setup.getState()`.
   */
  invokeDesktop<Name extends keyof CallableCommands>(
    command: Name,
    ...args: Parameters<CallableCommands[Name]>
  ): Promise<ReturnType<CallableCommands[Name]>>;
  /**
   * `meta.lastRun` was read when the page loaded, so it keeps its old value after this call.
   */
  acknowledgeLastRun: Request<"ombrelay:last-run:acknowledge">;
  /** The path of a dropped or picked file; null for anything else. */
  pathForFile(file: unknown): string | null;

  /** Read once, when the page loads. */
  meta: {
    /**
     * The read itself has no null in its type; it is added here, so the page must be able to start
     * without these settings. Settings written later don't show up until the page loads again.
     */
    desktopBootstrap: DesktopReads["ombrelay:desktop-bootstrap-sync"] | null;
    /**
     * Null means that there are no facts at all. That differs from facts whose `previousVersion`
     * is null.
     */
    lastRun: DesktopReads["ombrelay:last-run-sync"] | null;
    /** Always empty: links arrive through `links.onOpen`. */
    initialDeepLinks: string[];
    /**
     * These are not all Node's names: Windows is "windows" here and "win32" in `process.platform`,
     * so the two can't be compared directly.
     */
    platform: "darwin" | "windows" | "linux";
    /** The desktop runtime's version. */
    version: string;
  };
  shell: {
    /**
     * A promise that resolves doesn't prove that the address opened: a failure can also arrive as
     * `{ ok: false, error }`.
     */
    openExternal: Request<"ombrelay:shell:openExternal">;
    relaunch: Request<"ombrelay:shell:relaunch">;
  };
  updater: {
    getChannel: Request<"ombrelay:updater:getChannel">;
    setChannel: Request<"ombrelay:updater:setChannel">;
    check: Request<"ombrelay:updater:check">;
    download: Request<"ombrelay:updater:download">;
    installAndRestart: Request<"ombrelay:updater:installAndRestart">;
    /**
     * Progress comes apart from the promise of `download`, so subscribe before starting the
     * download.
     */
    onDownloadProgress: Subscription<"ombrelay:updater:download-progress">;
  };
  system: {
    getArchitectureInfo: Request<"ombrelay:system:architecture">;
    getMicrophoneStatus: Request<"ombrelay:system:microphoneStatus">;
    askMicrophoneAccess: Request<"ombrelay:system:askMicrophoneAccess">;
  };
  brivaneAuth: {
    getState: Request<"ombrelay:brivane-auth:getState">;
    signIn: Request<"ombrelay:brivane-auth:signIn">;
    cancelSignIn: Request<"ombrelay:brivane-auth:cancelSignIn">;
    openBrowserAgain: Request<"ombrelay:brivane-auth:openBrowserAgain">;
    copySignInLink: Request<"ombrelay:brivane-auth:copySignInLink">;
    signOut: Request<"ombrelay:brivane-auth:signOut">;
    memberships: Request<"ombrelay:brivane-auth:memberships">;
    bugReportContext: Request<"ombrelay:brivane-auth:bugReportContext">;
    bugReport: Request<"ombrelay:brivane-auth:bugReport">;
    bugReportAttachments: Request<"ombrelay:brivane-auth:bugReportAttachments">;
    interviewStep: Request<"ombrelay:brivane-auth:interviewStep">;
    /** To be called after writing `brivaneOrgId`. */
    orgChanged: Request<"ombrelay:brivane-org:changed">;
    /**
     * Subscribe before calling `getState`; a change between the two could otherwise be missed.
     */
    onStateChanged: Subscription<"ombrelay:brivane-auth:state">;
  };
  /** The cloud platform API, as the signed-in member. */
  vantor: {
    /**
     * An answer doesn't mean that the platform accepted the call. A 404 can come back as an
     * ordinary answer with `status` 404, so check that before using `json`.
     */
    request: Request<"ombrelay:vantor:request">;
    getDesktopConfig: Request<"ombrelay:vantor:getDesktopConfig">;
    /**
     * The result fits `buildCloudMcpReconcilePayload` as its `token`, and `expiresIn` fits
     * `cloudMcpRemintLeadMs`: 600 seconds means minting the next token 120 seconds before this one
     * expires.
     */
    mintMcpToken: Request<"ombrelay:vantor:mintMcpToken">;
    /**
     * Pass `capability` and `body` unchanged from the `CapabilityQuestion`. The approval holds for
     * exactly those inputs, so an edited body would approve something other than what was asked.
     */
    approveMcpCapability: Request<"ombrelay:vantor:approveMcpCapability">;
    getAppVersion: Request<"ombrelay:vantor:getAppVersion">;
    getResources: Request<"ombrelay:vantor:getResources">;
    getMarketplaces: Request<"ombrelay:vantor:getMarketplaces">;
    getMarketplaceResolved: Request<"ombrelay:vantor:getMarketplaceResolved">;
    getPluginResolved: Request<"ombrelay:vantor:getPluginResolved">;
    startMcpConnect: Request<"ombrelay:vantor:startMcpConnect">;
    openConsole: Request<"ombrelay:vantor:openConsole">;
  };
  support: {
    noteReference: Request<"ombrelay:support:noteReference">;
    prepare: Request<"ombrelay:support:prepare">;
    referenceLines: Request<"ombrelay:support:referenceLines">;
  };
  terminal: {
    create: Request<"ombrelay:terminal:create">;
    write: Request<"ombrelay:terminal:write">;
    resize: Request<"ombrelay:terminal:resize">;
    kill: Request<"ombrelay:terminal:kill">;
    onData: Subscription<"ombrelay:terminal:data">;
    onExit: Subscription<"ombrelay:terminal:exit">;
  };
  browser: {
    show: Request<"ombrelay:browser:show">;
    hide: Request<"ombrelay:browser:hide">;
    still: Request<"ombrelay:browser:still">;
    setScreen: Request<"ombrelay:browser:screen">;
    navigate: Request<"ombrelay:browser:navigate">;
    back: Request<"ombrelay:browser:back">;
    forward: Request<"ombrelay:browser:forward">;
    reload: Request<"ombrelay:browser:reload">;
    stop: Request<"ombrelay:browser:stop">;
    setBounds: Request<"ombrelay:browser:bounds">;
    getState: Request<"ombrelay:browser:state">;
    setText: Request<"ombrelay:browser:setText">;
    createTab: Request<"ombrelay:browser:createTab">;
    closeTab: Request<"ombrelay:browser:closeTab">;
    closeAllTabs: Request<"ombrelay:browser:closeAllTabs">;
    /**
     * `closeAllTabs` is no substitute when a chat goes away: it also closes the tabs of no chat,
     * which every other chat's panel still lists.
     */
    closeChatTabs: Request<"ombrelay:browser:closeChatTabs">;
    selectTab: Request<"ombrelay:browser:selectTab">;
    reorderTabs: Request<"ombrelay:browser:reorderTabs">;
    listTabs: Request<"ombrelay:browser:listTabs">;
    siteQuestions: Request<"ombrelay:browser:siteQuestions">;
    /**
     * The types don't tie the reply to the question's `kind`: a `certificate` reply to a "sign-in"
     * question compiles, so the caller has to match them.
     */
    answerSiteQuestion: Request<"ombrelay:browser:answerSiteQuestion">;
    showTabContextMenu: Request<"ombrelay:browser:tabContextMenu">;
    showMessageMenu: Request<"ombrelay:browser:messageContextMenu">;
    destroy: Request<"ombrelay:browser:destroy">;
    /**
     * Each push holds the full list of tabs and the active id, not a difference, so it can replace
     * the page's copy.
     */
    onStateChange: Subscription<"ombrelay:browser:state">;
    onPanelOpened: Subscription<"ombrelay:browser:panel-opened">;
    onPanelClosed: Subscription<"ombrelay:browser:panel-closed">;
    onLinkCopied: Subscription<"ombrelay:browser:link-copied">;
    /**
     * The payload is the bare tab id, not an object as in `onPanelOpened`.
     */
    onShownElsewhere: Subscription<"ombrelay:browser:shown-elsewhere">;
    onSiteQuestions: Subscription<"ombrelay:browser:site-questions">;
  };
  runtime: { onFailed: Subscription<"ombrelay:runtime:failed"> };
  setup: {
    /**
     * A command, so it travels on the shared "ombrelay:desktop" channel and has no channel of its
     * own.
     */
    getState: Command<"setupStateGet">;
    /**
     * A one-way message: it returns no promise, so the page can't wait for it or learn from it
     * that the shell failed.
     */
    reportState(state: DesktopMessages["ombrelay:setup:reportState"]): void;
    onStateChanged: Subscription<"ombrelay:setup:state">;
  };
  move: {
    setupPending: Request<"ombrelay:move:setup-pending">;
    setupRan: Request<"ombrelay:move:setup-ran">;
    /** Whether `runAgain` means anything on this computer. */
    available: boolean;
    runAgain: Request<"ombrelay:move:run-again">;
    chatsNotice: Request<"ombrelay:move:chats-notice">;
    copyNotice: Request<"ombrelay:move:copy-notice">;
    copiedLocale: Request<"ombrelay:move:copied-locale">;
  };
  migration: {
    readSnapshot: Request<"ombrelay:migration:read">;
    ackSnapshot: Request<"ombrelay:migration:ack">;
  };
  /** Reset. */
  nuke: {
    preview: Command<"nukeOmbrelayAndOpencodeConfigPreview">;
    execute: Command<"nukeOmbrelayAndOpencodeConfigAndExit">;
  };
  menu: {
    onOpenSettings: Subscription<"ombrelay:menu:openSettings">;
    onToggleSidebar: Subscription<"ombrelay:menu:toggleSidebar">;
    onCheckForUpdates: Subscription<"ombrelay:menu:checkForUpdates">;
    onZoom: Subscription<"ombrelay:menu:zoom">;
    onAction: Subscription<"ombrelay:menu:action">;
  };
  /** Links that came before the page subscribed go to its first subscription. */
  links: { onOpen: Subscription<"ombrelay:links:open"> };
  publishedArtifacts: {
    /**
     * Comes before `show`. Even with `ok` true the answer may carry `unresponsive` or
     * `popupRefused`; the latter is what `openRefusedPopup` and `dismissRefusedPopup` are for.
     */
    open: Request<"ombrelay:published-artifact:open">;
    /**
     * Takes the id first and then the bounds, while `setBounds` below and `browser.show` take the
     * bounds first.
     */
    show: Request<"ombrelay:published-artifact:show">;
    hide: Request<"ombrelay:published-artifact:hide">;
    setBounds: Request<"ombrelay:published-artifact:bounds">;
    still: Request<"ombrelay:published-artifact:still">;
    focus: Request<"ombrelay:published-artifact:focus">;
    close: Request<"ombrelay:published-artifact:close">;
    stop: Request<"ombrelay:published-artifact:stop">;
    openRefusedPopup: Request<"ombrelay:published-artifact:open-refused-popup">;
    dismissRefusedPopup: Request<"ombrelay:published-artifact:dismiss-refused-popup">;
    memberKey: Request<"ombrelay:published-artifact:member-key">;
    onState: Subscription<"ombrelay:published-artifact:state">;
    /**
     * Written out instead of using `Subscription`, because the push carries `{ id }` and this
     * callback gets the id alone. The bridge script has to unwrap it.
     */
    onFocusReturned(callback: (id: string) => void): () => void;
    onOpenRequested: Subscription<"ombrelay:published-artifact:open-requested">;
  };
  preview: {
    register: Request<"ombrelay:preview:register">;
    /**
     * Takes the host of the address that `register` gave, not the address itself: `new
     * URL(address).host`. After a null from `register` there is nothing to revoke.
     */
    revoke: Request<"ombrelay:preview:revoke">;
  };
  /** Test automation; the requests fail while `evalProbes` is false. */
  dev: {
    /**
     * A plain value, so test code can check it without a request before it calls the members
     * below.
     */
    evalProbes: boolean;
    evalRelaunch: Command<"__evalRelaunch">;
    evalRevealedPaths: Command<"__evalRevealedPaths">;
    evalPickDirectory: Command<"__evalPickDirectory">;
    evalPickDirectoryCalls: Command<"__evalPickDirectoryCalls">;
    evalPickFile: Command<"__evalPickFile">;
    evalAttachPickerFolders: Command<"__evalAttachPickerFolders">;
  };
};
