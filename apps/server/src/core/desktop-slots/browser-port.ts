export type BrowserPort = {
  readonly verbNames: readonly string[];
  readonly actionNames: readonly string[];
  /** Does one verb for one chat; fails with a sentence that the agent can pass on. */
  call(
    verb: string,
    args: Record<string, unknown>,
    /** The chat's id in the engine and its scratch folder. */
    chat: { id: string; directory: string },
    signal: AbortSignal,
  ): Promise<Record<string, unknown>>;
  /** The chat's tabs are the member's again until its agent's next verb. */
  turnEnded(chatId: string): void;
};

let installed: BrowserPort | null = null;

export function setBrowserPort(port: BrowserPort | null): void {
  installed = port;
}

export const getBrowserPort = (): BrowserPort | null => installed;
