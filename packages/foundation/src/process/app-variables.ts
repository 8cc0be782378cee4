// The variables that a developer, an administrator or the desktop may set to change how the server
// and the app run. Others have lists of their own: what moves folders (`ROOTS_ENV_NAMES`), the
// desktop's trust switches (`TRUST_SWITCHES`), what a build bakes in (`bake-build-settings.ts`), and
// what the server itself gives the agent's engine (`engine-variables.ts`).
import { type Environment, environmentValue } from "./environment-values.ts";

/**
 * By variable: "trust" where it can send a secret elsewhere, run other code or admit another caller.
 * A release build removes those from its environment.
 */
const APP_VARIABLES = Object.freeze({
  // Where the server listens, and to whom.
  OMBRELAY_HOST: "trust",
  OMBRELAY_PORT: "plain",
  OMBRELAY_ALLOWED_HOSTS: "trust", // further names in a request's Host header, with commas
  OMBRELAY_CORS_ORIGINS: "trust", // with commas
  OMBRELAY_TOKEN: "trust",
  OMBRELAY_HOST_TOKEN: "trust",
  OMBRELAY_READONLY: "plain",

  // What the server serves and asks.
  OMBRELAY_WORKSPACES: "trust", // the projects' folders, with commas
  OMBRELAY_APPROVAL_MODE: "trust", // "auto" or "manual"
  OMBRELAY_APPROVAL_TIMEOUT_MS: "plain",

  // Its log.
  OMBRELAY_LOG_FORMAT: "plain", // "json" or "pretty"
  OMBRELAY_LOG_REQUESTS: "plain",
  OMBRELAY_RUN_ID: "plain", // names this run in each line
  OMBRELAY_DEV_LOG_FILE: "trust", // the file that the window's console is copied to

  // The engine: one that runs already, or how a new one is started.
  OMBRELAY_OPENCODE_BASE_URL: "trust",
  OMBRELAY_OPENCODE_DIRECTORY: "trust",
  OMBRELAY_OPENCODE_USERNAME: "trust",
  OMBRELAY_OPENCODE_PASSWORD: "trust",
  OMBRELAY_OPENCODE_BIN: "trust",
  OMBRELAY_MANAGE_OPENCODE: "plain", // "1": a server by itself starts an engine of its own
  OMBRELAY_MANAGED_OPENCODE_CWD: "plain",
  OMBRELAY_MODELS_URL: "trust",
  OMBRELAY_HARNESS_RUN: "plain", // set by the desktop when it runs the harness
  OMBRELAY_HARNESS_CONTEXT_BUDGET: "plain", // in tokens

  // What is offered to clients.
  OMBRELAY_INBOX_ENABLED: "plain",
  OMBRELAY_INBOX_MAX_BYTES: "plain", // of an upload's whole body
  OMBRELAY_SANDBOX_ENABLED: "trust",
  OMBRELAY_SANDBOX_BACKEND: "trust",
  OMBRELAY_BROWSER_PROVIDER: "trust",
  OMBRELAY_TOY_UI: "trust", // the plain test page at /ui

  // Where plugins from public repositories are read.
  OMBRELAY_GITHUB_API_BASE: "trust",
  OMBRELAY_GITHUB_RAW_BASE: "trust",

  // Connectors, the organisation's rail and the report on the agent's setup.
  OMBRELAY_MCP_REGISTRATION_MAX_AGE_MS: "plain",
  OMBRELAY_MCP_SYNC_RETRY_DELAY_MS: "plain",
  OMBRELAY_MCP_SYNC_DEFERRED_DELAY_MS: "plain",
  OMBRELAY_CLOUD_MCP_PROBE_TIMEOUT_MS: "plain",
  OMBRELAY_AGENT_DIAGNOSTICS_TRUSTED_ORIGINS: "trust", // with commas
  OMBRELAY_AGENT_DIAGNOSTICS_COOLDOWN_MS: "plain",
  OMBRELAY_AGENT_DIAGNOSTICS_BODY_TIMEOUT_MS: "plain",

  // Files that record each model call, for evaluations.
  OMBRELAY_EVAL_MODEL_CALLS: "trust",
  OMBRELAY_EVAL_MODEL_BODIES: "trust",

  // The desktop.
  OMBRELAY_NO_LINK_SCHEME: "plain", // "1": a packaged app leaves the system's app links alone
  OMBRELAY_MOVE_OPT_IN: "plain", // "1": a run from sources moves an older installation's data too
  OMBRELAY_DESKTOP_DISABLE_WORKSPACE_RECOVERY: "plain",
  OMBRELAY_DOCS_PAGE_URL: "plain",
  OMBRELAY_RELEASE_PAGE_URL: "plain",
  OMBRELAY_GIT_SHA: "plain", // shown beside the version, as the next one is
  OMBRELAY_BUILD_EPOCH: "plain",

  // Read by nothing any more, but still removed.
  OMBRELAY_DOCS_DIR: "trust",
  OMBRELAY_PDF_TIMEOUT_MS: "trust",
  OMBRELAY_PDF_MAX_RESIDENT_MB: "trust",
  OMBRELAY_PDF_TEST_HOLD_MS: "trust",
  OMBRELAY_PDF_TEST_LOG: "trust",
});

export type AppVariable = keyof typeof APP_VARIABLES;

/** What the desktop never reads but the local server in its process does. */
export const SERVER_TRUST_SWITCHES: readonly string[] = Object.entries(APP_VARIABLES)
  .filter(([, kind]) => kind === "trust")
  .map(([name]) => name);

/** The variable's trimmed value now; a blank one counts as unset. */
export const appVariable = (name: AppVariable, env: Environment = process.env) =>
  environmentValue(env, name);

/** Whether the variable is exactly "1", as those are that switch something on. */
export const isSwitchedOn = (name: AppVariable, env: Environment = process.env): boolean =>
  env[name] === "1";

/** For the server, which may run without the desktop and so without its switches. */
export const isDevelopmentRun = (): boolean => process.env["OMBRELAY_DEV_MODE"] === "1";
