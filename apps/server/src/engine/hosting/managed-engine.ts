// The server's own engine: started in the app's folders with the app's settings, refused when it has
// loaded anything else, and made the one that requests go to.
import { mkdir, open } from "node:fs/promises";
import { optionalStep } from "@ombrelay/foundation/async/optional-step";
import {
  assertDatabaseIsOpen,
  isDatabaseCutShort,
  warnOfEmptyDatabase,
} from "@ombrelay/foundation/database/closed-database";
import { unlessMissing } from "@ombrelay/foundation/files/look-up";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { pathTextOf } from "@ombrelay/foundation/values/texts";
import {
  buildManagedOpencodeEnv,
  engineServerUrl,
} from "../../agent/environment/engine-environment.ts";
import {
  memberSavedCredentialEnv,
  provisionedProviderEnvNames,
} from "../../agent/environment/inherited-environment.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { getArtifactsPort } from "../../core/desktop-slots/artifacts-port.ts";
import { basicCredentials } from "../../core/engine-client/addresses.ts";
import { createChatRecord } from "../../core/engine-client/chat-record.ts";
import { patientClients } from "../../core/http/patient.ts";
import {
  readRuntimeOpencodeConfig,
  sweepForeignRuntimeProviders,
} from "../../core/state/engine-record.ts";
import {
  keepOmbrelayRuntimeConfigFileFresh,
  noteEngineBinary,
  runsHarness,
  writeOmbrelayRuntimeConfigFile,
} from "../configuration/file.ts";
import { watchPluginInstallFailures } from "../configuration/plugin-failures.ts";
import { assertEnginePluginFiles } from "../configuration/plugin-files.ts";
import { keepWrittenEngineConfigs } from "../configuration/written-versions.ts";
import {
  clearTrustedOpencodeProcess,
  registerTrustedOpencodeProcess,
} from "../connectors/mcp-server-state.ts";
import { refreshProviderIntegrityStatus } from "./config-diagnostics.ts";
import { prepareEngineConfigRoot } from "./folders.ts";
import {
  assertEngineIsolated,
  ENGINE_FIRST_ANSWER_WAIT_MS,
  readOurEngineConfig,
} from "./isolation.ts";
import { createManagedOpencodeServer, type ManagedOpencodeServer } from "./process.ts";
import { startShellRestoreCheck } from "./shell-check.ts";

type Options = {
  /** The engine's program. */
  bin: string | undefined;
  /**
   * Finds the folder that the engine works in, at each start. Only one of the app's own is made when
   * it is missing, never a project's.
   */
  findFolder(): Promise<{ cwd: string; isOwn: boolean }>;
  /** Doesn't take over a project that names an engine of its own. */
  keepsOwnEngines?: boolean;
  /** Overrides the URL from which the engine reads its catalogue of models. */
  modelsUrl?: string;
  readyTimeoutMs?: number;
  /** Called for each engine as soon as it listens, since its checks may take half an hour. */
  onSpawn?(pid: number | null): void;
};

type StartOptions = {
  /** How long the engine may take to say what it has loaded. */
  firstAnswerWaitMs?: number;
  /** Ends a start that is under way. */
  signal?: AbortSignal;
};

/**
 * Prepares everything that the engine reads. The server must be listening, since the engine gets
 * its port.
 */
export async function prepareManagedEngine(
  config: ServerConfig,
  { bin, findFolder, keepsOwnEngines, modelsUrl, readyTimeoutMs, onSpawn }: Options,
) {
  assertEnginePluginFiles();
  await sweepForeignRuntimeProviders(config);
  const { root: engineConfigRoot } = await prepareEngineConfigRoot(config);
  noteEngineBinary(config, bin);
  const roots = serverRoots({ configPath: config.configPath });
  const database = runsHarness(config) ? roots.engine.harnessDb : roots.engine.db;
  await assertDatabaseIsUsable(database);
  const stopRewrites = keepOmbrelayRuntimeConfigFileFresh();
  const { path: runtimeConfigPath, inherited } = await readInputs(config).catch((error) => {
    stopRewrites();
    throw error;
  });
  const chats = createChatRecord(config, database);
  await optionalStep("the record of chats", chats.begin, undefined);
  let identity: string | undefined;

  /** For a start that failed: releases the listeners and state for this server's engines. */
  function release(): void {
    stopRewrites();
    if (identity) clearTrustedOpencodeProcess(config, identity);
  }

  return {
    release,
    /**
     * Resolves once the engine has passed the isolation check. One that fails it is stopped first.
     */
    async start({ firstAnswerWaitMs, signal }: StartOptions = {}): Promise<ManagedOpencodeServer> {
      const { cwd, isOwn } = await findFolder();
      if (isOwn) await mkdir(cwd, { recursive: true });
      const consoleOrigin = await getArtifactsPort()?.read?.consoleOrigin();
      const forgetVersions = keepWrittenEngineConfigs(runtimeConfigPath, engineConfigRoot);
      // Loads the HTTP client while the engine starts. A failure is reported where it is first used.
      patientClients().catch(() => {});
      let engine: ManagedOpencodeServer | undefined;
      try {
        engine = await createManagedOpencodeServer({
          ...inherited,
          bin,
          cwd,
          excludedPorts: [config.port],
          timeoutMs: readyTimeoutMs,
          signal,
          env: buildManagedOpencodeEnv({
            roots,
            runtimeConfigPath,
            engineConfigRoot,
            serverUrl: engineServerUrl(config),
            serverToken: config.token,
            scratchRoot: config.scratchRoot,
            orgSkillsRoot: config.orgSkillsRoot,
            modelsUrl,
            consoleOrigin: consoleOrigin ?? undefined,
          }),
        });
        onSpawn?.(engine.pid);
        await watchPluginInstallFailures(config, engine, { signal });
        await assertEngineIsolated({
          baseUrl: engine.url,
          authorization: basicCredentials(engine.username, engine.password),
          directory: cwd,
          roots,
          ourConfig: await readOurEngineConfig(runtimeConfigPath),
          ourConfigFile: runtimeConfigPath,
          isAlive: engine.isAlive,
          waitMs: firstAnswerWaitMs ?? ENGINE_FIRST_ANSWER_WAIT_MS,
          signal,
        });
      } catch (error) {
        if (engine && !engine.isAlive()) {
          const output = engine.lastOutput();
          console.error(
            `[engine-isolation] the engine stopped while it started; its last output: ${output}`,
          );
        }
        await engine?.close();
        throw (await isDatabaseCutShort(database)) ? damagedDatabase(database, error) : error;
      } finally {
        forgetVersions();
      }

      config.engineInstances.begin(engine.url, cwd);
      serveWith(config, engine, keepsOwnEngines);
      const { url: baseUrl, username, password, pid, isAlive } = engine;
      identity = [pid ?? "unknown", username, password].join(":");
      registerTrustedOpencodeProcess(config, { baseUrl, identity, isAlive });
      // The harness has no shell.
      if (!runsHarness(config)) startShellRestoreCheck(config, engine, cwd);
      refreshProviderIntegrityStatus(config).catch((error: unknown) => {
        console.warn("[ombrelay-server] the engine's provider could not be checked", error);
      });
      return engine;
    },

    /** Stops the engine, after which none is started again. */
    async stop({ close }: ManagedOpencodeServer): Promise<void> {
      await chats.readChanged();
      release();
      await close();
      chats.end();
    },
  };
}

/**
 * Throws when the engine couldn't use its database. The engine itself may not say which file it can't
 * open, or only fail at the first chat.
 */
async function assertDatabaseIsUsable(path: string): Promise<void> {
  assertDatabaseIsOpen(path);
  warnOfEmptyDatabase(path);
  const file = await open(path, "r+").catch(unlessMissing);
  if (!file) return;
  const head = await file.read(Buffer.alloc(16)).finally(() => file.close());
  if (head.bytesRead === 0 || head.buffer.toString("latin1") === "SQLite format 3\0") return;
  throw damagedDatabase(path);
}

const damagedDatabase = (path: string, cause?: unknown) =>
  new Error(
    `${path} is damaged. Restore it from a backup, or move it away to start without the earlier chats.`,
    { cause },
  );

/** Writes the engine's configuration, and reads what every engine of this run may inherit. */
async function readInputs(config: ServerConfig) {
  const { path } = await writeOmbrelayRuntimeConfigFile(config);
  const record = await readRuntimeOpencodeConfig(config);
  const allowedProviderEnvNames = provisionedProviderEnvNames(record);
  return {
    path,
    inherited: { allowedProviderEnvNames, memberEnv: await memberSavedCredentialEnv() },
  };
}

/** Points the projects at this engine. Remote workspaces must never get its credentials. */
function serveWith(
  config: ServerConfig,
  { url, username, password }: ManagedOpencodeServer,
  keepsOwnEngines = false,
): void {
  const credentials = { opencodeUsername: username, opencodePassword: password };
  Object.assign(config, { opencodeBaseUrl: url, ...credentials });
  for (const workspace of config.workspaces) {
    const { workspaceType, path, baseUrl, directory } = workspace;
    if (workspaceType === "remote" || (keepsOwnEngines && baseUrl?.trim())) continue;
    const folder = (keepsOwnEngines && pathTextOf(directory)) || path;
    Object.assign(workspace, { baseUrl: url, directory: folder, ...credentials });
  }
}

/** Refreshes the folders and the file that an engine reads at a restart or a reload. */
export async function refreshEngineInputs(config: ServerConfig): Promise<void> {
  await prepareEngineConfigRoot(config).catch((error: unknown) => {
    console.warn(
      "[engine-reload] the engine's folders could not be rebuilt; it is reloaded on the ones it had",
      error,
    );
  });
  // A change may not be in the file yet, or may come from another server on the same database.
  await writeOmbrelayRuntimeConfigFile(config).catch((error: unknown) => {
    console.warn(
      "[engine-reload] the engine's configuration could not be written; it reads the one it had",
      error,
    );
  });
}
