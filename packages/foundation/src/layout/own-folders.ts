// What the engine, its plugins and the member's own commands learn of the folder layout.

import { eventualRealPath } from "../files/look-up.ts";
import { foldersOverlap, isOrLiesIn, pathRulesOf } from "../files/paths.ts";
import { type Environment, environmentValue } from "../process/environment-values.ts";
import type { OwnLayout } from "./own-layout.ts";

const unique = (paths: readonly string[]) => [...new Set(paths)];

/** The app's own folders, as the guards restrict the agent's access to them. */
export type PlenvoFolders = ReturnType<typeof plenvoFolders>;

export function plenvoFolders(layout: OwnLayout) {
  const { platform, agent, content, desktop, engine, files, machineRoot, owner, server } = layout;
  const { join } = pathRulesOf(platform);
  /** Nothing in them is written by the agent, and none of them overlaps a project. */
  const protectedFolders = unique([
    machineRoot,
    layout.userData,
    content.root,
    server.dir,
    engine.configRoot,
    engine.home,
  ]);
  // The configuration file can hold tokens in the clear.
  const configLiesOutside = !protectedFolders.some((folder) =>
    isOrLiesIn(folder, server.configFile, platform),
  );
  return {
    protected: protectedFolders,
    /** The part of them the agent uses: a shell command may name these. */
    agentArea: [agent.root, engine.tmp, join(engine.configRoot, "skills")],
    /** The only places in them that the agent's file tools write. */
    agentWritable: [agent.scratch, engine.tmp],
    /** The only places in them that the agent reads. */
    agentReadable: unique([
      agent.root,
      engine.tmp,
      content.root,
      engine.configRoot,
      join(engine.data, "tool-output"),
    ]),
    /** Files never read or written at all. */
    secrets: unique([
      server.tokensFile,
      server.runtimeConfigFile,
      server.runtimeDb,
      server.runtimeDbWal,
      server.runtimeDbShm,
      ...engine.dbCandidates,
      server.envFile,
      owner.markFile,
      files.mcpAuthFile,
      desktop.authFile,
      desktop.authKeyFile,
      desktop.serverTokensFile,
      ...(configLiesOutside ? [server.configFile] : []),
    ]),
  };
}

/**
 * Whether the folder is, contains or is inside one of the app's own, so that it can't be a project.
 * Pass the folder's real path. The app's own folders are compared by theirs too, since the home may
 * be a link.
 */
export async function holdsPlenvoFolders(
  layout: OwnLayout,
  folder: string,
  realPathOf: (path: string) => Promise<string> = eventualRealPath,
): Promise<boolean> {
  const own = plenvoFolders(layout).protected;
  const places = [...own, ...(await Promise.all(own.map(realPathOf)))];
  return places.some((place) => foldersOverlap(place, folder, layout.platform));
}

/**
 * The variables by which the local server finds the desktop's folders without knowing the app id.
 * Every program started from the app inherits them, so they also say whose folders these are.
 */
export const ownFoldersEnv = (layout: OwnLayout) => ({
  OMBRELAY_MACHINE_ROOT: layout.machineRoot,
  OMBRELAY_CONTENT_ROOT: layout.content.root,
  OMBRELAY_FOLDERS_OF: layout.userData,
});

/**
 * Removes these variables when another app left them. An edition that was started from the other
 * one's terminal would otherwise work in that one's folders, and a Reset would delete them.
 */
export function dropForeignFoldersEnv(
  env: Record<string, string | undefined>,
  userData: string,
): void {
  const owner = environmentValue(env, "OMBRELAY_FOLDERS_OF");
  if (!owner || owner === userData) return;
  delete env["OMBRELAY_MACHINE_ROOT"];
  delete env["OMBRELAY_CONTENT_ROOT"];
}

/** The variables by which the engine finds its configuration. */
export const engineEnv = ({ engine, desktop }: OwnLayout) => ({
  OPENCODE_CONFIG: engine.runtimeConfigFile,
  OPENCODE_CONFIG_DIR: engine.configRoot,
  OMBRELAY_SCRATCH_ROOT: desktop.scratch,
});

/** The paths the engine's plugins read. */
export function pluginEnv(layout: OwnLayout) {
  const { join } = pathRulesOf(layout.platform);
  return {
    OMBRELAY_PLENVO_FOLDERS: JSON.stringify(plenvoFolders(layout)),
    OMBRELAY_SKILLS_ROOT: layout.member.skills,
    OMBRELAY_ENGINE_SKILLS_ROOT: join(layout.engine.configRoot, "skills"),
    OMBRELAY_PLUGIN_SKILLS_ROOT: join(layout.agent.plugins, "skills"),
    OMBRELAY_MEMBER_HOME: layout.home,
    OMBRELAY_UI_CONTROL_DISCOVERY: layout.desktop.uiControlDiscoveryFile,
  };
}

/**
 * At its first start the engine downloads its plugins' packages, and no chat begins before that
 * ends. On a network that drops packets, these give a package up after about 80 seconds; a download
 * under way is never cut off.
 */
const INSTALLER_LIMITS = {
  npm_config_fetch_timeout: "20000",
  npm_config_fetch_retries: "1",
  npm_config_fetch_retry_mintimeout: "1000",
  npm_config_fetch_retry_maxtimeout: "5000",
};

/** The engine's own folders and its package installer's settings. */
export function engineFoldersEnv({ platform, engine }: OwnLayout) {
  const { join } = pathRulesOf(platform);
  return {
    ...engine.xdg,
    BUN_INSTALL_CACHE_DIR: join(engine.cache, "bun"),
    npm_config_cache: join(engine.cache, "npm"),
    ...INSTALLER_LIMITS,
    BUN_RUNTIME_TRANSPILER_CACHE_PATH: join(engine.cache, "bun-transpiler"),
  };
}

/** The member's own folders for configuration, data, cache and state, as their tools see them. */
export function memberShellEnv(memberEnv: Environment, platform: NodeJS.Platform) {
  const { join } = pathRulesOf(platform);
  const own = (name: string, ...inHome: string[]) => {
    // Tools on Windows take an empty value as unset and use their own folders there.
    const usual = () =>
      platform === "win32" ? "" : join(environmentValue(memberEnv, "HOME") ?? "~", ...inHome);
    return environmentValue(memberEnv, name) ?? usual();
  };
  return {
    XDG_CONFIG_HOME: own("XDG_CONFIG_HOME", ".config"),
    XDG_DATA_HOME: own("XDG_DATA_HOME", ".local", "share"),
    XDG_CACHE_HOME: own("XDG_CACHE_HOME", ".cache"),
    XDG_STATE_HOME: own("XDG_STATE_HOME", ".local", "state"),
  };
}

/**
 * The member's own values for the variables that were changed for the engine. They are laid over
 * the engine's environment, which can replace a value but not remove one, so "" stands for unset
 * wherever tools read it that way.
 */
export function shellRestoreEnv(
  layout: OwnLayout,
  memberEnv: Environment,
  platform: NodeJS.Platform = layout.platform,
): Record<string, string> {
  const windows = platform === "win32";
  const asSet = (name: string) => [name, memberEnv[name] ?? ""] as const;
  // Windows sets no TMPDIR.
  const temporaryFolder = (windows ? ["TMPDIR", "TEMP", "TMP"] : ["TMPDIR"])
    .map((name) => environmentValue(memberEnv, name))
    .find((folder) => folder !== undefined);
  const installCache = memberInstallCache(memberEnv, platform);
  return {
    ...memberShellEnv(memberEnv, platform),
    // The engine's own variables are always blanked, even if the member has a value for them.
    OPENCODE_TEST_HOME: "",
    OPENCODE_CONFIG_DIR: "",
    OPENCODE_CONFIG: "",
    OPENCODE_TEST_MANAGED_CONFIG_DIR: "",
    ...Object.fromEntries(
      [
        ...(windows ? ["TEMP", "TMP"] : []),
        "npm_config_cache",
        ...Object.keys(INSTALLER_LIMITS),
        "BUN_RUNTIME_TRANSPILER_CACHE_PATH",
      ].map(asSet),
    ),
    // Never empty where a folder is known: LibreOffice then converts nothing, and some shells make a
    // broken folder of it.
    TMPDIR: temporaryFolder ?? (windows ? "" : "/tmp"),
    // Left out when unknown: an empty value would mean the current folder.
    ...(installCache ? { BUN_INSTALL_CACHE_DIR: installCache } : {}),
  };
}

function memberInstallCache(memberEnv: Environment, platform: NodeJS.Platform) {
  const { join } = pathRulesOf(platform);
  const home = environmentValue(memberEnv, platform === "win32" ? "USERPROFILE" : "HOME");
  const installRoot = environmentValue(memberEnv, "BUN_INSTALL") ?? (home && join(home, ".bun"));
  return (
    environmentValue(memberEnv, "BUN_INSTALL_CACHE_DIR") ??
    (installRoot && join(installRoot, "install", "cache"))
  );
}
