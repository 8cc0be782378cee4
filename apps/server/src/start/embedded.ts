// The server as part of the desktop's own process.
import { join } from "node:path";
import { optionalStep } from "@ombrelay/foundation/async/optional-step";
import { entriesIfPresent } from "@ombrelay/foundation/files/look-up";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { removeOldCopies } from "../agent/attachment-extractors/copies/old-copies.ts";
import { engineServerUrl } from "../agent/environment/engine-environment.ts";
import { DOCUMENT_COPIES_DIR } from "../agent/environment/scratch-and-inbox.ts";
import { cleanOrgSkillCopiesAtStart } from "../agent/skills/org-copies/upkeep.ts";
import type { CliOptions, ServerConfig } from "../core/config/server-config.ts";
import {
  type AccessTokenProvider,
  getBrivaneAccessTokenProvider,
  setBrivaneAccessTokenProvider,
} from "../core/desktop-slots/access-token.ts";
import { type ArtifactsPort, setArtifactsPort } from "../core/desktop-slots/artifacts-port.ts";
import { type BrowserPort, setBrowserPort } from "../core/desktop-slots/browser-port.ts";
import {
  type PluginFileReader,
  setPluginFileReader,
} from "../core/desktop-slots/plugin-file-reader.ts";
import { type PrintPort, setPrintPort } from "../core/desktop-slots/print-port.ts";
import { explainDatabaseFailure, runtimeDbPath } from "../core/state/runtime-database.ts";
import { finishRemovals, makeScratchDirs } from "../core/workspaces/chat-folders.ts";
import { markMissingWorkspaces, onWorkspaceListChange } from "../core/workspaces/registry.ts";
import { readDesktopServerFile } from "../core/workspaces/server-file.ts";
import type { ManagedOpencodeServer } from "../engine/hosting/process.ts";
import { joinRail, type Rail } from "../features/rail/rail.ts";
import { watchEngineModels } from "../features/telemetry/models-watch.ts";
import { bindPort } from "./bind-port.ts";
import { resolveServerConfig } from "./configuration.ts";
import {
  type EmbeddedEngine,
  type EmbeddedEngineOptions,
  startEmbeddedEngine,
} from "./embedded-engine.ts";
import { noteRunningServer } from "./folders-in-use.ts";
import { type ServerHandle, type ServerStartOptions, startServer } from "./server.ts";

export type EmbeddedServerOptions = Omit<CliOptions, "help" | "version" | "verbose"> &
  Omit<ServerStartOptions, "boundPort" | "rail"> &
  EmbeddedEngineOptions & {
    // What the desktop provides to the server while it runs.
    artifacts?: ArtifactsPort;
    browser?: BrowserPort;
    print?: PrintPort;
    readPluginFile?: PluginFileReader;
    brivaneAccessToken?: AccessTokenProvider;
    /** Returns the cloud's addresses. It is called at each use. */
    tesselApiOrigins?: () => string[];

    /** Holds each project's scratch folder for its chats' intermediate files. */
    scratchRoot?: string;
    orgSkillsRoot?: string;
    bundledSkillsDir?: string;
    enginePluginDir?: string;
    /** Starts an engine, unless the settings name one that runs already. */
    manageOpencode?: boolean;
  };

export type EmbeddedServerHandle = Omit<ServerHandle, "stopScheduledTasks"> & {
  url: string;
  /** Names the engine that runs now, also after a restart. */
  config: ServerConfig;
  managedOpencode: { readonly pid: number | null; isAlive(): boolean } | null;
  /** What was run as the first engine. */
  managedOpencodeExecution: ManagedOpencodeServer["execution"] | null;
};

/** A start that fails leaves nothing running. */
export async function startEmbeddedServer(
  options: EmbeddedServerOptions,
): Promise<EmbeddedServerHandle> {
  // Before anything else: what the engine is offered depends on them.
  setArtifactsPort(options.artifacts ?? null);
  setBrowserPort(options.browser ?? null);
  setPrintPort(options.print ?? null);
  setPluginFileReader(options.readPluginFile ?? null);

  const config = await resolveServerConfig(options, process.env, readDesktopServerFile);
  const { tesselApiOrigins, orgSkillsRoot, bundledSkillsDir, enginePluginDir } = options;
  Object.assign(config, { tesselApiOrigins, orgSkillsRoot, bundledSkillsDir, enginePluginDir });
  config.noteFailure = (message, facts) =>
    console.warn(`[ombrelay-server] ${message}`, JSON.stringify(facts));
  const { brivaneAccessToken } = options;
  // Wrapped, so that this start can tell its provider from a later start's, which may be the same
  // function.
  const getAccessToken: AccessTokenProvider | null = brivaneAccessToken
    ? (how) => brivaneAccessToken(how)
    : null;

  const boundPort = await bindPort(config);
  let stopScratchSync: (() => void) | undefined;
  let stopModelsWatch: (() => void) | undefined;
  let rail: Rail | undefined;
  let engine: EmbeddedEngine | undefined;
  let server: ServerHandle | undefined;
  async function stop(): Promise<void> {
    stopModelsWatch?.();
    stopScratchSync?.();
    await server?.stopScheduledTasks();
    await engine?.stop();
    await (server ?? boundPort).stop();
    if (getBrivaneAccessTokenProvider() === getAccessToken) setBrivaneAccessTokenProvider(null);
  }

  try {
    await markMissingWorkspaces(config.workspaces);
    if (options.scratchRoot) stopScratchSync = await keepScratchDirs(config, options.scratchRoot);
    await cleanOrgSkillCopiesAtStart(config);
    if (options.manageOpencode && !config.opencodeBaseUrl) {
      await noteRunningServer(config);
      const tidied = optionalStep(
        "removing old text copies",
        () => removeOldTextCopies(config),
        null,
      );
      rail = joinRail(config);
      engine = await startEmbeddedEngine(config, options);
      await tidied;
    }
    setBrivaneAccessTokenProvider(getAccessToken);
    const { clock, home, scheduledTaskHooks, telemetry, brivaneFetch } = options;
    server = await startServer(config, {
      clock,
      home,
      scheduledTaskHooks,
      telemetry,
      brivaneFetch,
      boundPort,
      rail,
    });
  } catch (error) {
    await stop();
    throw explainDatabaseFailure(runtimeDbPath(config), error);
  }
  engine?.registerMcpServers();
  if (engine) stopModelsWatch = watchEngineModels(config);

  const { current, execution } = engine ?? {};
  return {
    port: server.port,
    url: engineServerUrl(config),
    config,
    managedOpencode: current
      ? {
          get pid() {
            return current().pid;
          },
          isAlive: () => current().isAlive(),
        }
      : null,
    managedOpencodeExecution: execution ?? null,
    wakeScheduledTasks: server.wakeScheduledTasks,
    memberSignedIn: server.memberSignedIn,
    memberLeft: server.memberLeft,
    organisationChanged: server.organisationChanged,
    telemetryLevel: server.telemetryLevel,
    stop,
  };
}

/** While the agent works in a project, the engine's plugin does it there. Others may rest for years. */
async function removeOldTextCopies({ configPath }: ServerConfig): Promise<void> {
  const { inbox } = serverRoots({ configPath }).agent;
  for (const { name } of await entriesIfPresent(inbox)) {
    await removeOldCopies(join(inbox, name, DOCUMENT_COPIES_DIR));
  }
}

/**
 * Gives each of the server's projects a scratch folder, also those added later. Returns a function
 * that stops this.
 */
async function keepScratchDirs(config: ServerConfig, root: string): Promise<() => void> {
  config.scratchRoot = root;
  const makeMissing = () =>
    optionalStep(
      "a project's scratch folder",
      () => makeScratchDirs(root, config.workspaces),
      null,
    );
  await makeMissing();
  await optionalStep("deleting what removed projects left", () => finishRemovals(root), null);
  return onWorkspaceListChange((changed) => {
    if (changed === config) void makeMissing();
  });
}
