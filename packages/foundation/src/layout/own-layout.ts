// The app's own folders. Your content is in the app data folder, all other state in the machine
// root. The two differ on Windows, where the app data folder roams with the member's profile.
import { deepFreeze } from "../values/deep-freeze.ts";
import { desktopFiles } from "./desktop-files.ts";
import { type LayoutInput, opencodeConfigFilesIn, readLayoutInput } from "./layout-input.ts";
import { oldRoots } from "./older-layout.ts";
import { serverFiles } from "./server-files.ts";

export type OwnLayout = ReturnType<typeof resolveOwnLayout>;

/**
 * The whole layout except the beta's copy source, which is derived from the normal app's layout.
 */
export function resolveOwnLayout(input: LayoutInput) {
  const old = oldRoots(input);
  const { platform, home, realHome, userData, scratchUserData, inbox } = old;
  const { join, dirname, basename, set, local } = readLayoutInput(input);

  const machineRoot =
    set("OMBRELAY_MACHINE_ROOT") ??
    (platform === "win32" && !scratchUserData ? join(local, basename(userData)) : userData);
  const inMachineRoot = (...names: string[]) => join(machineRoot, ...names);

  const contentRoot = set("OMBRELAY_CONTENT_ROOT") ?? join(userData, "content");
  const content = {
    root: contentRoot,
    skills: join(contentRoot, "skills"),
    agentsFile: join(contentRoot, "AGENTS.md"),
  };
  const commands = join(contentRoot, "commands");
  const plugins = join(contentRoot, "plugins");
  const contentConfigFiles = opencodeConfigFilesIn(platform, contentRoot);

  const agent = {
    root: inMachineRoot("agent"),
    inbox: inMachineRoot("agent", "inbox"),
    scratch: inMachineRoot("agent", "scratch"),
    copies: inMachineRoot("agent", "added-folder-copies"),
    orgSkills: inMachineRoot("agent", "org-skills"),
    plugins: inMachineRoot("agent", "plugins"),
  };

  const serverDir = inMachineRoot("server");
  const server = serverFiles(input, {
    configFile: join(serverDir, "server.json"),
    envFile: join(serverDir, "env.json"),
  });
  const dataMoved = set("OMBRELAY_DATA_DIR") !== undefined;

  const bootstrapFile = inMachineRoot("desktop-bootstrap.json");

  const xdg = {
    XDG_CONFIG_HOME: inMachineRoot("engine", "config"),
    XDG_DATA_HOME: inMachineRoot("engine", "data"),
    XDG_CACHE_HOME: inMachineRoot("engine", "cache"),
    XDG_STATE_HOME: inMachineRoot("engine", "state"),
  };
  const data = join(xdg.XDG_DATA_HOME, "opencode");
  const cache = join(xdg.XDG_CACHE_HOME, "opencode");
  const db = join(data, "opencode.db");

  return deepFreeze({
    platform,
    home,
    realHome,
    userData,
    /** Whether a variable moved the app data folder. */
    scratchUserData,
    machineRoot,
    /** One file per project folder with what the desktop keeps for it. */
    workspaceConfigs: inMachineRoot("workspace-configs"),
    /** The records of the one-time move and of the beta's copy. */
    owner: {
      markFile: inMachineRoot("owner.json"),
      moveReportFile: inMachineRoot("move-report.json"),
      chatsFile: inMachineRoot("move-chats.json"),
    },
    content,
    agent,
    server: {
      dir: serverDir,
      ...server,
      auditDir: dataMoved ? old.server.auditDir : join(serverDir, "audit"),
      orchestratorDir: dataMoved ? old.server.orchestratorDir : join(serverDir, "orchestrator"),
      /** The runtime's compile cache of the server's code, which speeds up the next start. */
      compiledCodeDir: join(serverDir, "compiled-code"),
      /** Names the temporary files that are being written in the member's folders. */
      temporaryFilesDir: join(serverDir, "temporary-files"),
    },
    bootstrap: {
      file: set("OMBRELAY_DESKTOP_BOOTSTRAP_PATH") ?? bootstrapFile,
      defaultFile: bootstrapFile,
      legacyFile: bootstrapFile,
      pendingMarkerDir: machineRoot,
      /** A Reset that still has to finish. */
      pendingMarkerFile: inMachineRoot(".nuke-pending.json"),
    },
    desktop: desktopFiles({
      platform,
      userData,
      home,
      scratchUserData,
      scratch: agent.scratch,
      orgSkills: agent.orgSkills,
    }),
    /** Relative to a project folder: where attachments lay before the agent area. */
    inbox,
    member: {
      configHome: dirname(contentRoot),
      configDir: contentRoot,
      configDirs: [contentRoot],
      configDirOverride: null,
      skills: content.skills,
      commands,
      plugins,
      agentsFile: content.agentsFile,
      dotOpencode: old.member.dotOpencode,
      opencodeBinDir: old.member.opencodeBinDir,
      installedEngineBinDir: old.member.installedEngineBinDir,
    },
    engine: {
      /** The engine's variables; the member's own never move its folders. */
      xdg,
      configRoot: join(xdg.XDG_CONFIG_HOME, "opencode"),
      runtimeConfigFile: server.runtimeConfigFile,
      data,
      cache,
      state: join(xdg.XDG_STATE_HOME, "opencode"),
      home: inMachineRoot("engine", "home"),
      tmp: inMachineRoot("engine", "tmp"),
      /** Empty, in place of the system's managed configuration. */
      managedConfig: inMachineRoot("engine", "managed-config"),
      cacheDirs: [cache],
      dataDirs: [data],
      resetDataDirs: [data],
      dbCandidates: [db],
      db,
      resetDbOverrideFiles: [] as string[],
      harnessDb: join(xdg.XDG_DATA_HOME, "plenvo-harness", "harness.db"),
    },
    files: {
      /** The engine's sign-ins at MCP servers. */
      mcpAuthFile: join(data, "mcp-auth.json"),
      homeServerConfig: server.configFile,
      homeOpencode: { dir: contentRoot, commands, plugins, ...contentConfigFiles },
      memberConfig: contentConfigFiles,
      engineDb: { names: ["opencode.db"], override: null },
      orchestratorDataBases: [] as string[],
      claudeFolders: old.files.claudeFolders,
      skillsElsewhere: old.files.skillsElsewhere,
    },
    old,
  });
}
