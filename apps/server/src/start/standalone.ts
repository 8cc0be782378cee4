// The server by itself, as its command runs it.

import { once } from "node:events";
import { join } from "node:path";
import { setTimeout as after } from "node:timers/promises";
import { appVariable, isSwitchedOn } from "@ombrelay/foundation/process/app-variables";
import type { ServerConfig } from "../core/config/server-config.ts";
import { hostInAddress } from "../core/http/host-in-address.ts";
import { createServerLogger, type ServerLogger, writeLine } from "../core/http/server-log.ts";
import {
  explainDatabaseFailure,
  runtimeDbPath,
  runtimeStorageDir,
} from "../core/state/runtime-database.ts";
import { findManagedEngineWorkspace, markMissingWorkspaces } from "../core/workspaces/registry.ts";
import { syncRuntimeMcpToEngineAtStartup } from "../engine/connectors/mcp-registration.ts";
import { prepareManagedEngine } from "../engine/hosting/managed-engine.ts";
import { joinRail, type Rail } from "../features/rail/rail.ts";
import { SERVER_VERSION } from "../version.ts";
import { bindPort } from "./bind-port.ts";
import { parseCliArgs, printHelp } from "./command-line.ts";
import { resolveServerConfig } from "./configuration.ts";
import { areTasksTaken, assertFoldersAreFree, noteRunningServer } from "./folders-in-use.ts";
import { startServer } from "./server.ts";

/** Runs until a signal ends it. */
export async function runStandalone(args: string[]): Promise<void> {
  const options = parseCliArgs(args);
  if (options.help) return printHelp();
  if (options.version) return console.log(SERVER_VERSION);

  const stopping = new AbortController();
  for (const signal of ["SIGINT", "SIGTERM"] as const) {
    // Registered before the configuration is read, so that a signal during the start is remembered
    // and leads to an orderly end. `once` removes the listener after its first call; unless
    // something else listens, a second signal of the same kind then ends the process at once.
    process.once(signal, () => stopping.abort());
  }
  const { signal } = stopping;
  const config = await resolveServerConfig(options);
  const logger = createServerLogger(config);
  const say = (line: string) => logger.log("info", line);
  // An error after the abort is taken as the start giving up, and `stop` stays undefined. Any
  // other error leaves this function, and nothing below runs.
  const stop = await start(config, say, signal).catch((error: unknown) => {
    if (!signal.aborted) throw error;
  });

  // The signal may also come just as the start succeeds. Nothing between this check and `once`
  // below awaits, so the abort can't slip in unheard and leave the command waiting for ever.
  if (!signal.aborted) {
    say(`Ombrelay server listening on http://${hostInAddress(config.host)}:${config.port}`);
    showGeneratedTokens(config, logger);
    const count = config.workspaces.length;
    say(
      count === 0
        ? "No workspaces configured. Add --workspace or update server.json."
        : `Workspaces: ${count}`,
    );
    if (options.verbose) describeConfig(config).forEach(say);
    await once(signal, "abort");
  }
  // Without a stop function the race is over at once, because undefined counts as settled.
  await Promise.race([stop?.(), after(STOP_LIMIT_MS)]);
  // Ends the process even when parts of the stop have run past the limit or something still keeps
  // the event loop alive.
  process.exit(0);
}

/** Stopping the engine takes up to two and a half seconds, and the telemetry's last flush one. */
const STOP_LIMIT_MS = 3000;

/** Returns the stop function. A start that fails or is aborted leaves nothing running. */
async function start(
  config: ServerConfig,
  say: (line: string) => void,
  signal: AbortSignal,
): Promise<() => Promise<unknown>> {
  // An engine address in the configuration wins over the switch: that engine is used and none is
  // started. This is decided once, before the engine's start, because `opencodeBaseUrl` holds the
  // managed engine's address afterwards.
  const managesEngine = isSwitchedOn("OMBRELAY_MANAGE_OPENCODE") && !config.opencodeBaseUrl;
  // Before this server itself answers at the address that its last run has noted.
  if (managesEngine) await assertFoldersAreFree(config);
  const boundPort = await bindPort(config);
  let closeEngine: (() => Promise<void>) | undefined;
  let rail: Rail | undefined;
  try {
    // Must follow `assertFoldersAreFree`, which goes by the note of the last run, and `bindPort`,
    // since only then does this run hold its port.
    if (managesEngine) await noteRunningServer(config);
    await markMissingWorkspaces(config.workspaces);
    const boot = findManagedEngineWorkspace(config.workspaces);
    if (managesEngine) {
      // The engine starts before the server, so the rail is made here and the same one is handed
      // to both.
      rail = joinRail(config);
      closeEngine = await startEngine(config, boot?.path, signal);
      say(`Managed OpenCode listening on ${config.opencodeBaseUrl}`);
    }
    const server = await startServer(config, {
      boundPort,
      rail,
      areTasksTaken: () => areTasksTaken(config),
    });
    // Not awaited, so the server counts as started without it. It needs both an engine of our own
    // and a workspace to register for.
    if (closeEngine && boot) void syncRuntimeMcpToEngineAtStartup(config, boot);
    return () => Promise.all([closeEngine?.(), server.stop()]);
  } catch (error) {
    // Covers a failure at any step after the port was bound. When `startServer` itself failed it
    // has usually closed the port already, so this may be the second call.
    await Promise.all([closeEngine?.(), boundPort.stop()]);
    throw explainDatabaseFailure(runtimeDbPath(config), error);
  }
}

/** This engine has no supervisor: when it exits, it stays down. */
async function startEngine(
  config: ServerConfig,
  projectFolder: string | undefined,
  signal: AbortSignal,
): Promise<() => Promise<void>> {
  const named = appVariable("OMBRELAY_MANAGED_OPENCODE_CWD");
  const ownFolder = named ?? join(runtimeStorageDir(config), "managed-opencode-workdir");
  // The variable wins, then the first suitable project, then a folder in the server's storage.
  // With no variable and a project at `/site`, `cwd` is `/site` and `isOwn` is false. With
  // neither, both names give `managed-opencode-workdir` and `isOwn` is true. With the variable
  // set, `ownFolder` equals it too, so `isOwn` is true again.
  const cwd = named ?? projectFolder ?? ownFolder;
  const starter = await prepareManagedEngine(config, {
    bin: appVariable("OMBRELAY_OPENCODE_BIN"),
    findFolder: async () => ({ cwd, isOwn: cwd === ownFolder }),
    keepsOwnEngines: true,
  });
  // A failed start releases the starter here, since the caller then never gets the function that
  // would stop it.
  const engine = await starter.start({ signal }).catch((error: unknown) => {
    starter.release();
    throw error;
  });
  // A reload that finds something foreign stops the engine, as this start would have.
  config.stopManagedEngine = engine.close;
  return () => starter.stop(engine);
}

/** A generated token is shown once, to a person, and never becomes part of a log. */
function showGeneratedTokens(config: ServerConfig, logger: ServerLogger): void {
  for (const [name, token, source] of [
    ["Client", config.token, config.tokenSource],
    ["Host", config.hostToken, config.hostTokenSource],
  ]) {
    // Tokens that somebody chose are known to them already and aren't repeated.
    if (source !== "generated") continue;
    if (process.stdout.isTTY) writeLine(`${name} token: ${token}`);
    else logger.log("info", `The ${name?.toLowerCase()} token was generated for this run.`);
  }
}

/**
 * Names where each token came from, never the token, because these lines go through the logger.
 */
const describeConfig = (config: ServerConfig): string[] => [
  `Config path: ${config.configPath || "unknown"}`,
  `Read-only: ${config.readOnly}`,
  `Approval: ${config.approval.mode} (${config.approval.timeoutMs}ms)`,
  `CORS origins: ${config.corsOrigins.join(", ")}`,
  `Authorized roots: ${config.authorizedRoots.join(", ")}`,
  `Token source: ${config.tokenSource}`,
  `Host token source: ${config.hostTokenSource}`,
];
