// Names of variables that the server gives the engine and the engine's plugins read.

/** Holds JSON: the member's own values of the variables that were redirected for the engine. */
export const SHELL_RESTORE_ENV = "OMBRELAY_SHELL_ENV";
// The plugins work out each project's folders from these roots, so a new project needs no restart.
export const SCRATCH_ROOT_ENV = "OMBRELAY_SCRATCH_ROOT";
export const INBOX_ROOT_ENV = "OMBRELAY_INBOX_ROOT";
export const COPIES_ROOT_ENV = "OMBRELAY_COPIES_ROOT";

export const ORG_SKILLS_ROOT_ENV = "OMBRELAY_ORG_SKILLS_ROOT";

/** Variables that must not reach any program the engine starts: MCP servers and shell commands. */
export const ENGINE_SECRET_ENV_NAMES = [
  SHELL_RESTORE_ENV,
  "OMBRELAY_SERVER_TOKEN",
  "OMBRELAY_HOST_TOKEN",
  "OMBRELAY_TOKEN",
  "OPENCODE_SERVER_PASSWORD",
  "OPENCODE_SERVER_USERNAME",
  "OMBRELAY_UI_CONTROL_DISCOVERY",
] as const;
