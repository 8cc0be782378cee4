// The one object through which a window's page reaches the shell.
import type { DesktopChannels, DesktopMessages, DesktopPushes, DesktopReads } from "./channels.ts";
import type { CallableCommands } from "./commands.ts";

/** The bridge object's name in the page's global scope. */
export const BRIDGE_GLOBAL = "__OMBRELAY_DESKTOP__";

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

export type DesktopBridge = {
  invokeDesktop<Name extends keyof CallableCommands>(
    command: Name,
    ...args: Parameters<CallableCommands[Name]>
  ): Promise<ReturnType<CallableCommands[Name]>>;
  acknowledgeLastRun: Request<"ombrelay:last-run:acknowledge">;
  /** The path of a dropped or picked file; null for anything else. */
  pathForFile(file: unknown): string | null;

  /** Read once, when the page loads. */
  meta: {
    desktopBootstrap: DesktopReads["ombrelay:desktop-bootstrap-sync"] | null;
    lastRun: DesktopReads["ombrelay:last-run-sync"] | null;
    /** Always empty: links arrive through `links.onOpen`. */
    initialDeepLinks: string[];
    platform: "darwin" | "windows" | "linux";
    /** The desktop runtime's version. */
    version: string;
  };
  shell: {
    openExternal: Request<"ombrelay:shell:openExternal">;
    relaunch: Request<"ombrelay:shell:relaunch">;
  };
  system: {
    getMicrophoneStatus: Request<"ombrelay:system:microphoneStatus">;
    askMicrophoneAccess: Request<"ombrelay:system:askMicrophoneAccess">;
  };
  terminal: {
    create: Request<"ombrelay:terminal:create">;
    write: Request<"ombrelay:terminal:write">;
    resize: Request<"ombrelay:terminal:resize">;
    kill: Request<"ombrelay:terminal:kill">;
    onData: Subscription<"ombrelay:terminal:data">;
    onExit: Subscription<"ombrelay:terminal:exit">;
  };
  runtime: { onFailed: Subscription<"ombrelay:runtime:failed"> };
  setup: {
    getState: Command<"setupStateGet">;
    reportState(state: DesktopMessages["ombrelay:setup:reportState"]): void;
    onStateChanged: Subscription<"ombrelay:setup:state">;
  };
  move: {
    setupPending: Request<"ombrelay:move:setup-pending">;
    setupRan: Request<"ombrelay:move:setup-ran">;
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
  publishedArtifacts: { memberKey: Request<"ombrelay:published-artifact:member-key"> };
  /** Test automation; the requests fail while `evalProbes` is false. */
  dev: {
    evalProbes: boolean;
    evalRelaunch: Command<"__evalRelaunch">;
    evalRevealedPaths: Command<"__evalRevealedPaths">;
    evalPickDirectory: Command<"__evalPickDirectory">;
    evalPickDirectoryCalls: Command<"__evalPickDirectoryCalls">;
    evalPickFile: Command<"__evalPickFile">;
    evalAttachPickerFolders: Command<"__evalAttachPickerFolders">;
  };
};
