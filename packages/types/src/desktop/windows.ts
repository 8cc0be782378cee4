// What the page may ask about its window, and what the shell tells it.

/** The words of the two dialogs that the shell shows itself. */
export type DialogWords = Record<
  | "crashTitle"
  | "crashMessage"
  | "crashRestart"
  | "crashCopyDetails"
  | "crashClose"
  | "moveMessage"
  | "moveDetail"
  | "moveConfirm"
  | "moveNotNow",
  string
>;

export type WindowCommands = {
  __setZoomFactor(factor: number): boolean;
  __setNativeTheme(mode: "system" | "light" | "dark"): true;
  __setDialogText(words: Partial<DialogWords>): void;
  __windowFocused(): boolean;
  /** Resolves once the new window's page has loaded. Without a route it opens a new chat. */
  __openAppWindow(route?: string): true;
};

export type MicrophoneChannels = {
  "ombrelay:system:microphoneStatus"(): { platform: string; status: string };
  "ombrelay:system:askMicrophoneAccess"():
    | { platform: string; granted: true; status: "not-mac" }
    | { platform: string; granted: boolean; before: string; after: string };
};

export type WindowPushes = {
  "ombrelay:window:fullScreen": boolean;
  "ombrelay:links:open": string[];
};
