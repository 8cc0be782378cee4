// The capabilities that this server reports, and the environment variables that switch them. They
// are read each time, so that the reported capabilities and the routes always agree.
import { type AppVariable, appVariable } from "@ombrelay/foundation/process/app-variables";
import { readBooleanWord } from "@ombrelay/foundation/process/environment-values";
import type { ServerConfig } from "../core/config/server-config.ts";
import { TOKEN_SCOPES } from "../core/http/tokens.ts";
import { OPENCODE_VERSION, SERVER_VERSION } from "../version.ts";

/** A switch that is on by default. */
const isLeftOn = (name: AppVariable) => {
  const word = appVariable(name);
  return word === undefined || readBooleanWord(word) === true;
};

export const resolveToyUiEnabled = (): boolean => isLeftOn("OMBRELAY_TOY_UI");
export const resolveInboxEnabled = (): boolean => isLeftOn("OMBRELAY_INBOX_ENABLED");

/** An attachment and the form around it. */
const INBOX_DEFAULT_BYTES = 110_000_000;
const INBOX_MOST_BYTES = 250_000_000;

/** How large the whole body of an upload may be. */
export function resolveInboxMaxBytes(): number {
  const bytes = Number(appVariable("OMBRELAY_INBOX_MAX_BYTES"));
  const isUsable = Number.isFinite(bytes) && bytes > 0;
  return isUsable ? Math.min(Math.trunc(bytes), INBOX_MOST_BYTES) : INBOX_DEFAULT_BYTES;
}

export type SandboxBackend = "docker" | "container" | "none";

export function resolveSandboxBackend(): SandboxBackend {
  const backend = appVariable("OMBRELAY_SANDBOX_BACKEND")?.toLowerCase();
  return backend === "docker" || backend === "container" ? backend : "none";
}

export const resolveSandboxEnabled = (): boolean =>
  readBooleanWord(appVariable("OMBRELAY_SANDBOX_ENABLED")) ?? resolveSandboxBackend() !== "none";

const BROWSER_PROVIDERS = new Map([
  ["sandbox-headless", { enabled: true, placement: "in-sandbox", mode: "headless" }],
  ["host-interactive", { enabled: true, placement: "host-machine", mode: "interactive" }],
  ["client-interactive", { enabled: true, placement: "client-machine", mode: "interactive" }],
]);
const NO_BROWSER = { enabled: false, placement: "external", mode: "none" };

export const resolveBrowserProvider = () =>
  BROWSER_PROVIDERS.get(appVariable("OMBRELAY_BROWSER_PROVIDER")?.toLowerCase() ?? "") ??
  NO_BROWSER;

/** The file that the window's console is copied to; undefined turns the development log off. */
export const resolveDevLogPath = (): string | undefined => appVariable("OMBRELAY_DEV_LOG_FILE");

export function buildCapabilities({ readOnly, approval, workspaces }: ServerConfig) {
  const write = !readOnly;
  const access = { read: true, write };
  return {
    schemaVersion: 1,
    serverVersion: SERVER_VERSION,
    opencodeVersion: OPENCODE_VERSION,
    skills: { ...access, source: "ombrelay" },
    plugins: access,
    mcp: access,
    commands: access,
    config: access,
    approvals: { mode: approval.mode, timeoutMs: approval.timeoutMs },
    sandbox: { enabled: resolveSandboxEnabled(), backend: resolveSandboxBackend() },
    ui: { toy: resolveToyUiEnabled() },
    tokens: { scoped: true, scopes: TOKEN_SCOPES },
    proxy: { opencode: workspaces.some(({ baseUrl }) => baseUrl?.trim()) },
    toolProviders: {
      browser: resolveBrowserProvider(),
      files: {
        injection: write && resolveInboxEnabled(),
        inboxPath: ".opencode/ombrelay/inbox/",
        maxBytes: resolveInboxMaxBytes(),
      },
    },
  };
}
