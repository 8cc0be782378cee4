// The one object through which a window's page reaches the shell.
import type { DesktopChannels, DesktopPushes, DesktopReads } from "./channels.ts";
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
    lastRun: DesktopReads["ombrelay:last-run-sync"] | null;
    /** Always empty: links arrive through `links.onOpen`. */
    initialDeepLinks: string[];
    platform: "darwin" | "windows" | "linux";
    /** The desktop runtime's version. */
    version: string;
  };
  shell: {
    relaunch: Request<"ombrelay:shell:relaunch">;
  };
  system: {
    getMicrophoneStatus: Request<"ombrelay:system:microphoneStatus">;
    askMicrophoneAccess: Request<"ombrelay:system:askMicrophoneAccess">;
  };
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
