// The local server and the agent engine, as the window sees them.
import type { ExecResult } from "./exec-result.ts";

/** Where the engine's program was found: in the app, named by a variable, installed, or on PATH. */
export type EngineBinSource = "bundled" | "custom" | "installed" | "path";

export type EngineInfo = {
  running: boolean;
  runtime: "direct";
  managedByServer: boolean;
  baseUrl: string | null;
  hostname: string | null;
  port: number | null;
  projectDir: string | null;
  opencodeUsername: string | null;
  opencodePassword: string | null;
  opencodeBinPath: string | null;
  opencodeBinSource: EngineBinSource | null;
  pid: number | null;
  lastStdout: string | null;
  lastStderr: string | null;
  /** Which attempt the latest start is at, or ended with; 2 means that the first one failed. */
  startAttempt: 1 | 2 | null;
};

export type OmbrelayServerInfo = {
  running: boolean;
  remoteAccessEnabled: boolean;
  host: string | null;
  port: number | null;
  baseUrl: string | null;
  connectUrl: string | null;
  mdnsUrl: string | null;
  lanUrl: string | null;
  clientToken: string | null;
  ownerToken: string | null;
  hostToken: string | null;
  managedOpencodeBinPath: string | null;
  managedOpencodeBinSource: EngineBinSource | null;
  pid: number | null;
  lastStdout: string | null;
  lastStderr: string | null;
};

export type EngineStartOptions = {
  runtime?: "direct";
  /** The folders the local server serves besides the one the engine starts in. */
  workspacePaths?: string[];
  /** How long the engine may take to send its first response. */
  engineFirstAnswerWaitMs?: number;
};

/** The program that a start would run now. */
export type EngineDoctor = {
  /** Whether the program's file exists; null for a name that only a start looks up on PATH. */
  found: boolean | null;
  harness: boolean;
  resolvedPath: string;
  resolvedSource: EngineBinSource;
};

export type RuntimeStatus = {
  lifecycleState: "idle" | "starting" | "running" | "stopping";
  engine: EngineInfo;
  ombrelayServer: OmbrelayServerInfo;
};

export type StartFailureKind =
  | "engine_timeout"
  | "engine_exited"
  | "engine_spawn_failed"
  | "engine_not_isolated"
  | "port_in_use"
  | "folder"
  | "unknown";

export type StartupSuccess = {
  ok: true;
  skipped: false;
  /** Absent when no project folder was started. */
  engine?: EngineInfo;
  ombrelayServer: OmbrelayServerInfo;
  workspaceId: string | null;
  /** Whether the engine had its providers before this boot. */
  runtimeConfigPresent: boolean;
};

export type StartupFailure = {
  ok: false;
  error: string;
  kind: StartFailureKind;
  /** The raw text for the failure screen's Details. */
  detail: string;
};

export type StartupOutcome = StartupSuccess | StartupFailure;

export type RuntimeCommands = {
  /** The boot's one outcome, with the server and the engine as they run now; waits for the boot. */
  runtimeBootstrap(): StartupOutcome;
  runtimeBootstrapRetry(): StartupOutcome;
  engineStart(projectDir: string, options?: EngineStartOptions): EngineInfo;
  engineStop(): EngineInfo;
  engineRestart(options?: EngineStartOptions): EngineInfo;
  engineInfo(): EngineInfo;
  engineDoctor(options?: object): EngineDoctor;
  engineInstall(): ExecResult;
  runtimeStatus(): RuntimeStatus;
  prepareFreshRuntime(): void;
  ombrelayServerInfo(): OmbrelayServerInfo;
  ombrelayServerRestart(options?: EngineStartOptions): OmbrelayServerInfo;
  sandboxCleanupOmbrelayContainers(): ExecResult;
  /** Begins a sign-in at an MCP server. `stdout` is the address to open in the browser. */
  opencodeMcpAuth(projectDir: string, serverName: string): ExecResult;
  /**
   * Stores whether the organisation chose the harness. Returns whether a restart is due, for that or
   * since the computer has moved to a network with another proxy.
   */
  setOrgAgentEngine(harness: boolean): boolean;
};

export type RuntimePushes = {
  /** After a good start, the server gave up on its engine, or a restart failed. */
  "ombrelay:runtime:failed": StartupFailure;
};
