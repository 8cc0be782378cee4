// The page's own terminals: the member's shell in a pseudo-terminal of the main process.

export type TerminalOptions = { cwd?: string; cols?: number; rows?: number };
export type TerminalOutput = { terminalId: string; data: string };
export type TerminalExit = { terminalId: string; exitCode: number; signal?: number };

/** A request for a terminal that has ended, or that another page opened, does nothing. */
export type TerminalChannels = {
  "ombrelay:terminal:create"(options?: TerminalOptions): { terminalId: string };
  "ombrelay:terminal:write"(terminalId: string, data: string): void;
  "ombrelay:terminal:resize"(terminalId: string, cols: number, rows: number): void;
  "ombrelay:terminal:kill"(terminalId: string): void;
};

export type TerminalPushes = {
  "ombrelay:terminal:data": TerminalOutput;
  "ombrelay:terminal:exit": TerminalExit;
};
