// Where the app kept its state before it had folders of its own. The one-time move reads these
// places; nothing else writes to them.

import { pathRulesOf } from "../files/paths.ts";
import { readBooleanWord } from "../process/environment-values.ts";
import { desktopFiles } from "./desktop-files.ts";
import { type LayoutInput, opencodeConfigFilesIn, readLayoutInput } from "./layout-input.ts";
import { serverFiles } from "./server-files.ts";

/**
 * The small part of a layout that the candidates depend on. `oldRoots` can therefore call
 * `engineDbCandidatesIn` while its own result is still being built.
 */
type EngineDbRules = {
  platform: NodeJS.Platform;
  files: { engineDb: { names: readonly string[]; override: string | null } };
};

/** The engine database files that may exist over the given data folders, in order. */
export function engineDbCandidatesIn(
  { platform, files: { engineDb } }: EngineDbRules,
  folders: readonly string[],
): string[] {
  const { isAbsolute, join } = pathRulesOf(platform);
  const { names, override } = engineDb;
  // An absolute override is the whole answer: the folders are ignored, and even an empty list of
  // them yields this one path.
  if (override && isAbsolute(override)) return [override];
  // A relative override replaces the usual names, but is still looked for in each folder.
  const inEach = override ? [override] : names;
  // Folders come before names: folders a, b with names x, y give a/x, a/y, b/x, b/y. Callers rely
  // on this order, since the first candidate becomes `db`.
  return unique(folders.flatMap((folder) => inEach.map((name) => join(folder, name))));
}

/**
 * A `Set` keeps insertion order, so the first of two equal paths keeps its place. Paths are
 * compared as plain text: two spellings of one folder both stay.
 */
const unique = (paths: readonly string[]) => [...new Set(paths)];

/** The data folder of an engine that an older orchestrator managed, under its base or an entry. */
export const orchestratorDataDir = (platform: NodeJS.Platform, base: string, entry = "") =>
  pathRulesOf(platform).join(base, entry, "xdg", "data", "opencode");

/** Databases were named after the channel, except for the released channels. */
function databaseNames(channel: string, channelDisabled: boolean): string[] {
  if (channelDisabled || channel === "latest" || channel === "beta") return ["opencode.db"];
  // Other characters become "-", so a channel can't add a folder to the path: "dev/x" gives
  // `opencode-dev-x.db`. The plain name follows as the second choice.
  return [`opencode-${channel.replace(/[^A-Za-z0-9._-]/g, "-")}.db`, "opencode.db"];
}

/** The older layout; reached as `old` of the folder layout. */
export function oldRoots(input: LayoutInput) {
  const { platform, home } = input;
  const { join, dirname, set, roaming, local, configHome } = readLayoutInput(input);
  const windows = platform === "win32";
  const homeConfig = join(home, ".config"); // whatever XDG_CONFIG_HOME says

  const movedUserData = set("OMBRELAY_USERDATA");
  const userData = movedUserData ?? input.userData;
  // True whenever the variable is set, even if it names the same folder as `input.userData`. On
  // Windows the own layout then keeps the machine root in this folder instead of the local one.
  const scratchUserData = movedUserData !== undefined;

  // Off Windows the two files can part: `XDG_CONFIG_HOME` moves `server.json`, while `env.json`
  // stays under `~/.config`. With `/x` they are `/x/ombrelay/server.json` and
  // `/home/m/.config/ombrelay/env.json`.
  const server = serverFiles(input, {
    configFile: join(windows ? roaming : configHome, "ombrelay", "server.json"),
    envFile: join(windows ? roaming : homeConfig, "ombrelay", "env.json"),
  });
  const dataDir = set("OMBRELAY_DATA_DIR");
  // Only the audit folder uses this expanded form: `~/d` becomes `/home/m/d`. The other paths
  // built from `dataDir` take the value as it was written.
  const auditBase = dataDir?.startsWith("~/") ? join(home, dataDir.slice(2)) : dataDir;

  const xdgConfig = set("XDG_CONFIG_HOME");
  // Unlike `server.json`, this folder obeys `XDG_CONFIG_HOME` on Windows too, and falls back there
  // to the local folder, not the roaming one.
  const bootstrapDir = join(xdgConfig ?? (windows ? local : homeConfig), "ombrelay");
  const bootstrapFile = join(bootstrapDir, "desktop-bootstrap.json");

  const memberDir = join(configHome, "opencode");
  const extraConfigDir = set("OPENCODE_CONFIG_DIR") ?? null;
  const engineBinDir = join(home, ".opencode", "bin");

  // Empty without `OMBRELAY_DATA_DIR`, so that nothing is added to `dataDirs` below.
  const developmentFolders = dataDir
    ? ["ombrelay-dev-data", "opencode-dev"].map((name) => join(dataDir, name))
    : [];
  const data = join(set("XDG_DATA_HOME") ?? join(home, ".local", "share"), "opencode");
  const xdgCache = set("XDG_CACHE_HOME");
  const homeCache = join(home, ".cache", "opencode");
  // The order sets which database is preferred: development folders first, then the one
  // `XDG_DATA_HOME` names, then the usual one in the home. If that variable is unset, the last two
  // are the same path and `unique` keeps one. The roaming folder joins only if `APPDATA` is really
  // set, not when its path was derived from the home.
  const dataDirs = unique([
    ...developmentFolders.map((entry) => orchestratorDataDir(platform, entry)),
    data,
    join(home, ".local", "share", "opencode"),
    ...(platform === "darwin" ? [join(home, "Library", "Application Support", "opencode")] : []),
    ...(windows && set("APPDATA") ? [join(roaming, "opencode")] : []),
  ]);
  // A narrower list than `dataDirs`: it leaves out the development folders and, if `XDG_DATA_HOME`
  // points elsewhere, the usual folder in the home. On Windows it includes the roaming folder even
  // without `APPDATA`.
  const resetDataDirs = [data, ...(windows ? [join(roaming, "opencode")] : [])];
  // An unset channel counts as "local", which gives `opencode-local.db` before `opencode.db`. Only
  // a word read as true turns the channel's name off.
  const engineDb = {
    names: databaseNames(
      set("OPENCODE_CHANNEL") ?? "local",
      readBooleanWord(set("OPENCODE_DISABLE_CHANNEL_DB")) === true,
    ),
    override: set("OPENCODE_DB") ?? null,
  };
  const candidatesIn = (folders: readonly string[]) =>
    engineDbCandidatesIn({ platform, files: { engineDb } }, folders);
  // Never empty, since `dataDirs` always holds `data` and there is at least one name or an
  // override. Taking the first entry as `db` below depends on this.
  const dbCandidates = candidatesIn(dataDirs);

  // Relative on purpose: it is joined to a project folder, not to the home.
  const inboxDir = join(".opencode", "ombrelay", "inbox");
  // Differs from `memberDir` once `XDG_CONFIG_HOME` is set, so both places are listed in the
  // result.
  const homeOpencodeDir = join(homeConfig, "opencode");

  // `resetDbOverrideFiles` has entries only with `OPENCODE_DB`: an absolute value gives that one
  // file, which may lie outside the reset folders, and a relative one gives a path in each of
  // them. `resolveOwnLayout` carries this object as `old` and passes it to `deepFreeze` with the
  // rest.
  return {
    platform,
    home,
    /** What a "~" typed by the member means. */
    realHome: home,
    userData,
    scratchUserData,
    server: {
      dir: dirname(server.configFile),
      ...server,
      auditDir: join(auditBase ?? join(home, ".ombrelay", "ombrelay-server"), "audit"),
      orchestratorDir: dataDir ?? join(home, ".ombrelay", "ombrelay-orchestrator"),
    },
    bootstrap: {
      file: set("OMBRELAY_DESKTOP_BOOTSTRAP_PATH") ?? bootstrapFile,
      defaultFile: bootstrapFile,
      legacyFile: join(homeConfig, "ombrelay", "desktop-bootstrap.json"),
      pendingMarkerDir: bootstrapDir,
      pendingMarkerFile: join(bootstrapDir, ".nuke-pending.json"),
    },
    desktop: desktopFiles({
      platform,
      userData,
      home,
      scratchUserData,
      scratch: join(userData, "scratch"),
      orgSkills: join(userData, "org-skills"),
    }),
    inbox: {
      relativeDir: inboxDir,
      chatAttachmentsRelativeDir: join(inboxDir, "chat-attachments"),
    },
    member: {
      configHome,
      configDir: memberDir,
      configDirs: [
        memberDir,
        // Older Windows installs left files here.
        ...(windows && !xdgConfig ? [join(roaming, "opencode")] : []),
        ...(extraConfigDir ? [extraConfigDir] : []),
      ],
      configDirOverride: extraConfigDir,
      skills: join(memberDir, "skills"),
      commands: join(memberDir, "commands"),
      plugins: join(memberDir, "plugins"),
      agentsFile: join(memberDir, "AGENTS.md"),
      dotOpencode: join(home, ".opencode"),
      opencodeBinDir: engineBinDir,
      installedEngineBinDir: engineBinDir,
    },
    engine: {
      configRoot: join(server.runtimeDir, "engine-config"),
      runtimeConfigFile: server.runtimeConfigFile,
      data,
      cache: xdgCache ? join(xdgCache, "opencode") : homeCache,
      state: join(set("XDG_STATE_HOME") ?? join(home, ".local", "state"), "opencode"),
      cacheDirs: [...(xdgCache ? [join(xdgCache, "opencode")] : []), homeCache],
      dataDirs,
      dbCandidates,
      db: dbCandidates[0]!,
      resetDataDirs,
      resetDbOverrideFiles: engineDb.override ? candidatesIn(resetDataDirs) : [],
    },
    files: {
      mcpAuthFile: join(data, "mcp-auth.json"),
      homeServerConfig: join(homeConfig, "ombrelay", "server.json"),
      homeOpencode: {
        dir: homeOpencodeDir,
        commands: join(homeOpencodeDir, "commands"),
        plugins: join(homeOpencodeDir, "plugins"),
        ...opencodeConfigFilesIn(platform, homeOpencodeDir),
      },
      memberConfig: opencodeConfigFilesIn(platform, memberDir),
      engineDb,
      orchestratorDataBases: developmentFolders,
      /** Another assistant's own folders, which the agent is refused. */
      claudeFolders: [
        join(home, ".claude"),
        join(home, ".agents"),
        join(home, ".agent"),
        ...(platform === "darwin"
          ? [
              join(home, "Library", "Application Support", "Claude*"),
              "/Library/Application Support/Claude*",
            ]
          : []),
      ],
      /** Where other apps keep skills: looked at to offer a copy, never written to. */
      skillsElsewhere: {
        folders: [
          join(home, ".claude", "skills"),
          join(home, ".agents", "skills"),
          join(memberDir, "skills"),
        ],
        projectRelative: [join(".claude", "skills"), join(".opencode", "skills")],
      },
    },
  };
}
