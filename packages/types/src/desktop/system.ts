// What the page asks of the operating system: links, files, applications and the network.

export type OpenExternalResult =
  | { ok: true; via: "main" | "fallback"; timedOut?: true }
  | { ok: false; error: string; tried: ("main" | "fallback")[] };

export type FileIconSize = "small" | "normal" | "large";

export type Application = {
  name: string;
  /** On macOS the bundle's path, on Linux the command line of its desktop entry. */
  appPath: string;
  /** A PNG data address. */
  icon?: string;
};

/** A returned text says why the action was refused or failed; empty or none means done. */
export type LocalFileCommands = {
  __openPath(path: string): string;
  __openMainLogFolder(): string;
  __revealItemInDir(path: string): string | undefined;
  __trashItem(path: string): string | undefined;
  /** A PNG data address. */
  __getFileIcon(path: string, size?: FileIconSize): string | null;
  __getApplicationsForFile(path: string): Application[];
  __openWithApp(path: string, appPath: string): string | undefined;
};

export type AppSurfaceCommands = {
  updaterEnvironment(): {
    supported: true;
    reason: null;
    executablePath: string;
    appBundlePath: string;
  };
  __applyBrandAppName(name: string | null): { ok: true; appName: string };
};

export type FetchOptions = {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  timeoutMs?: number;
  /** Bounds the fetch by this time, at most 30 s ahead, and its body to 1 MiB. */
  agentContextDiagnostics?: { deadlineAtMs: number };
};

export type FetchResult = {
  status: number;
  statusText: string;
  headers: [name: string, value: string][];
  body: string;
};

export type FetchCommands = {
  /** Public https addresses only, without cookies and without following redirects. */
  __fetch(url: string, options?: FetchOptions): FetchResult;
  /** Whether an MCP server's sign-in page refuses the engine's return address. */
  mcpAuthorizeRefused(authorizeUrl: string): boolean;
};
