export type BrowserPort = {
  readonly verbNames: readonly string[];
  readonly actionNames: readonly string[];
  /** Runs one browser action for one chat. Throws with a sentence that the agent can pass on. */
  call(
    verb: string,
    args: Record<string, unknown>,
    /**
     * The topmost chat, whose tabs they are, the agent's own chat, which may be a sub-agent's below
     * it, and the scratch folder.
     */
    chat: { id: string; agent: string; directory: string },
    signal: AbortSignal,
  ): Promise<Record<string, unknown>>;
  /** The agent of that chat has stopped, which gives its tabs back until its next action. */
  turnEnded(chatId: string): void;
  /** Every agent has stopped without a word of its own, with the engine. */
  engineEnded(): void;
  /** Closes the tabs that the chat's agents have opened: a scheduled run has ended, for example. */
  workEnded(chatId: string): void;
};

let installed: BrowserPort | null = null;

export function setBrowserPort(port: BrowserPort | null): void {
  installed = port;
}

export const getBrowserPort = (): BrowserPort | null => installed;
