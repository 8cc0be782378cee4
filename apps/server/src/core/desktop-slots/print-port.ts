export type PrintOutcome = {
  /** The PDF's path. */
  pdf: string;
  /** The addresses that the page asked for and didn't get. */
  refused: { url: string; why: string }[];
  copied?: { files: number; bytes: number };
};

export type PrintPort = {
  /** Throws with a sentence for the agent. */
  print(
    /** The real path of the HTML file. */
    html: string,
    signal: AbortSignal | undefined,
    /** Whether the agent may read a file of the document's folder without asking. */
    mayRead: (path: string) => Promise<boolean>,
    /** The real path of the agent's own page, when `html` was made from one. */
    beside?: string,
  ): Promise<PrintOutcome>;
};

let installed: PrintPort | null = null;

export function setPrintPort(port: PrintPort | null): void {
  installed = port;
}

export const getPrintPort = (): PrintPort | null => installed;
