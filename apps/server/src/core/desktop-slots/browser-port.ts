export type BrowserPort = {
  readonly verbNames: readonly string[];
  readonly actionNames: readonly string[];
  /** Runs one browser action for one chat. Throws with a sentence that the agent can pass on. */
  call(
    verb: string,
    args: Record<string, unknown>,
    /** The chat's id in the engine and its scratch folder. */
    chat: { id: string; directory: string },
    signal: AbortSignal,
  ): Promise<Record<string, unknown>>;
  /** Gives the chat's tabs back to the member until the agent's next action. */
  turnEnded(chatId: string): void;
};

let installed: BrowserPort | null = null;

export function setBrowserPort(port: BrowserPort | null): void {
  installed = port;
}

export const getBrowserPort = (): BrowserPort | null => installed;
