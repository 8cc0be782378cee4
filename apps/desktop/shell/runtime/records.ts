// The records of the running server and engine that the shell and the window read.
import type { EngineInfo, OmbrelayServerInfo } from "@ombrelay/types/desktop/runtime";
import type { EmbeddedServerHandle } from "ombrelay-server";
import type { EngineProgram } from "./engine-programs.ts";

/**
 * The manager sets this only after a start has resolved and clears it before it stops the server,
 * so a record exists only between those two points.
 */
export type RunningServer = {
  handle: EmbeddedServerHandle;
  /**
   * Kept from the start, so that the records name the program this server was started with,
   * whatever a later choice would give.
   */
  program: EngineProgram;
  /** The project the engine works in; none when that is a folder of the app's. */
  projectDir: string | null;
};

/**
 * Frozen because callers without an engine get this very object. With one, fields that
 * `engineInfoOf` does not set, such as `lastStdout`, keep these values.
 */
export const IDLE_ENGINE_INFO: Readonly<EngineInfo> = Object.freeze({
  running: false,
  runtime: "direct",
  managedByServer: false,
  baseUrl: null,
  hostname: null,
  port: null,
  projectDir: null,
  opencodeUsername: null,
  opencodePassword: null,
  opencodeBinPath: null,
  opencodeBinSource: null,
  pid: null,
  lastStdout: null,
  lastStderr: null,
  startAttempt: null,
});

export const IDLE_OMBRELAY_SERVER_INFO: Readonly<OmbrelayServerInfo> = Object.freeze({
  running: false,
  remoteAccessEnabled: false,
  host: null,
  port: null,
  baseUrl: null,
  connectUrl: null,
  mdnsUrl: null,
  lanUrl: null,
  clientToken: null,
  ownerToken: null,
  hostToken: null,
  managedOpencodeBinPath: null,
  managedOpencodeBinSource: null,
  pid: null,
  lastStdout: null,
  lastStderr: null,
});

/** Read anew at each call: an engine that the server restarted has another address and password. */
export function engineInfoOf(server: RunningServer | undefined): EngineInfo {
  // Also empty for a server that manages no engine, so the engine can read as idle while the
  // server reads as running.
  const engine = server?.handle.managedOpencode;
  if (!server || !engine) return IDLE_ENGINE_INFO;
  const { opencodeBaseUrl, opencodeUsername, opencodePassword } = server.handle.config;
  // Gives null instead of throwing on a malformed address. An address that names no port yields 0
  // below, which becomes null.
  const address = URL.parse(opencodeBaseUrl ?? "");
  return {
    ...IDLE_ENGINE_INFO,
    running: engine.isAlive(),
    managedByServer: true,
    baseUrl: opencodeBaseUrl ?? null,
    hostname: address?.hostname ?? null,
    port: Number(address?.port) || null,
    projectDir: server.projectDir,
    opencodeUsername: opencodeUsername ?? null,
    opencodePassword: opencodePassword ?? null,
    opencodeBinPath: server.program.path,
    opencodeBinSource: server.program.source,
    pid: engine.pid,
  };
}

/**
 * Here `running` follows from the record alone, while the engine is asked whether it lives. The
 * pid is this process's own, since the server runs inside it.
 */
export function serverInfoOf(server: RunningServer | undefined): OmbrelayServerInfo {
  if (!server) return IDLE_OMBRELAY_SERVER_INFO;
  const { config, port, url, managedOpencode } = server.handle;
  return {
    ...IDLE_OMBRELAY_SERVER_INFO,
    running: true,
    host: config.host,
    port,
    baseUrl: url,
    clientToken: config.token,
    hostToken: config.hostToken,
    managedOpencodeBinPath: managedOpencode && server.program.path,
    managedOpencodeBinSource: managedOpencode && server.program.source,
    pid: process.pid,
  };
}
