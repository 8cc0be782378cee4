// The variables that the engine is started with, on top of those it inherits
// (inherited-environment.ts). Its folders, its configuration and its access to the server are the
// app's own, never the member's.

import {
  engineFoldersEnv,
  pluginEnv,
  type Roots,
  shellRestoreEnv,
} from "@ombrelay/foundation/layout/folder-layout";
import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { hostInAddress } from "../../core/http/host-in-address.ts";
import {
  COPIES_ROOT_ENV,
  ENGINE_SECRET_ENV_NAMES,
  INBOX_ROOT_ENV,
  ORG_SKILLS_ROOT_ENV,
  SCRATCH_ROOT_ENV,
  SHELL_RESTORE_ENV,
} from "./engine-variables.ts";

type Variables = Record<string, string>;

type EnginePlaces = {
  roots: Roots;
  /** The engine's configuration file. */
  runtimeConfigPath: string;
  scratchRoot?: string;
  orgSkillsRoot?: string;
};

export type ManagedOpencodeEnvInput = EnginePlaces & {
  /** The server's URL as the engine reaches it, and the client token it authenticates with. */
  serverUrl: string;
  serverToken: string;
  /** The folder of the engine's skills, commands and agents. */
  engineConfigRoot: string;
  /** Overrides the URL from which the engine reads its catalogue of models. */
  modelsUrl?: string;
  /** The web console on which published artifacts are read. */
  consoleOrigin?: string;
  /** The server's own environment. */
  memberEnv?: Environment;
};

/** Every variable that the app sets for the engine. */
export function buildManagedOpencodeEnv({
  serverUrl,
  serverToken,
  engineConfigRoot,
  modelsUrl,
  consoleOrigin,
  memberEnv = process.env,
  ...places
}: ManagedOpencodeEnvInput): Variables {
  const { roots } = places;
  return {
    ...enginePlacesEnv(places, memberEnv),
    ...engineFoldersEnv(roots),
    ...engineHomeEnv(roots),
    ...windowsCommandsEnv(memberEnv, roots.platform),
    [SHELL_RESTORE_ENV]: JSON.stringify(shellRestore(roots, memberEnv)),
    ...given("OMBRELAY_DEV_MODE", environmentValue(memberEnv, "OMBRELAY_DEV_MODE")),
    OMBRELAY_SERVER_URL: serverUrl,
    OMBRELAY_SERVER_TOKEN: serverToken,
    ...given("OMBRELAY_CONSOLE_ORIGIN", consoleOrigin),
    OPENCODE_CONFIG_DIR: engineConfigRoot,
    // Taken in place of the stored credentials: a provider gets only what the configuration says.
    OPENCODE_AUTH_CONTENT: "{}",
    OPENCODE_DISABLE_PROJECT_CONFIG: "1",
    OPENCODE_DISABLE_CLAUDE_CODE: "1",
    OPENCODE_DISABLE_EXTERNAL_SKILLS: "1",
    ...given("OPENCODE_MODELS_URL", modelsUrl),
  };
}

const given = (name: string, value: string | undefined): Variables =>
  value ? { [name]: value } : {};

/**
 * The variables that tell the engine's plugins where the app's and the chats' folders are. A route
 * that must judge a path as the plugins do lays these over the server's environment.
 */
export function enginePlacesEnv(
  { roots, runtimeConfigPath, scratchRoot, orgSkillsRoot }: EnginePlaces,
  memberEnv: Environment = process.env,
): Variables {
  const uiControl = "OMBRELAY_UI_CONTROL_DISCOVERY";
  return {
    ...pluginEnv(roots),
    // The desktop names the file once its bridge has started.
    ...given(uiControl, environmentValue(memberEnv, uiControl)),
    OPENCODE_CONFIG: runtimeConfigPath,
    ...given(SCRATCH_ROOT_ENV, scratchRoot),
    [INBOX_ROOT_ENV]: roots.agent.inbox,
    [COPIES_ROOT_ENV]: roots.agent.copies,
    ...given(ORG_SKILLS_ROOT_ENV, orgSkillsRoot),
  };
}

/** The engine's home, temporary and managed-configuration folders; `HOME` stays the member's. */
export function engineHomeEnv({ platform, engine }: Roots): Variables {
  return {
    OPENCODE_TEST_HOME: engine.home,
    TMPDIR: engine.tmp,
    ...(platform === "win32" && { TEMP: engine.tmp, TMP: engine.tmp }),
    OPENCODE_TEST_MANAGED_CONFIG_DIR: engine.managedConfig,
  };
}

/** The member's own values for the variables that point the engine at the app's folders. */
export const shellRestore = (
  roots: Roots,
  memberEnv: Environment = process.env,
  platform: NodeJS.Platform = roots.platform,
): Variables => shellRestoreEnv(roots, memberEnv, platform);

const WINDOWS_COMMANDS = {
  // Python writes in the old code page otherwise, and the engine reads UTF-8.
  PYTHONUTF8: "1",
  // Windows' own PowerShell runs no scripts otherwise, and `npm` and `npx` are scripts there. This is
  // the newer PowerShell's default: downloaded scripts need a signature, and a company's policy wins.
  PSExecutionPolicyPreference: "RemoteSigned",
};

/** What the agent's commands need on Windows, except where the member has a value of their own. */
const windowsCommandsEnv = (memberEnv: Environment, platform: NodeJS.Platform): Variables =>
  platform === "win32"
    ? Object.fromEntries(
        Object.entries(WINDOWS_COMMANDS).filter(([name]) => !environmentValue(memberEnv, name)),
      )
    : {};

/**
 * The variables laid over the engine's environment for a member's local MCP server. The engine
 * starts the server, which must inherit neither its secrets nor its folders.
 */
export const localMcpEnvironment = (
  roots: Roots,
  memberEnv: Environment = process.env,
  platform: NodeJS.Platform = roots.platform,
): Variables => ({
  ...Object.fromEntries(ENGINE_SECRET_ENV_NAMES.map((name) => [name, ""])),
  ...shellRestore(roots, memberEnv, platform),
});

/** The server's URL for the engine. A server bound to all interfaces is reached on loopback. */
export const engineServerUrl = ({ host, port }: Pick<ServerConfig, "host" | "port">): string =>
  `http://${host === "0.0.0.0" ? "127.0.0.1" : hostInAddress(host)}:${port}`;
