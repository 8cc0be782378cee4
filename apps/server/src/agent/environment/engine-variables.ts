// Names of variables that the server gives the engine and the engine's plugins read.

/** What the member's own commands get in place of the engine's folders, as JSON text. */
export const SHELL_RESTORE_ENV = "OMBRELAY_SHELL_ENV";
export const ORG_SKILLS_ROOT_ENV = "OMBRELAY_ORG_SKILLS_ROOT";

/** What no program that the engine starts may have: MCP servers and the agent's own commands. */
export const ENGINE_SECRET_ENV_NAMES = [
  SHELL_RESTORE_ENV,
  "OMBRELAY_SERVER_TOKEN",
  "OMBRELAY_HOST_TOKEN",
  "OMBRELAY_TOKEN",
  "OPENCODE_SERVER_PASSWORD",
  "OPENCODE_SERVER_USERNAME",
  "OMBRELAY_UI_CONTROL_DISCOVERY",
] as const;
