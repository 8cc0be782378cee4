import type { TelemetryService } from "@ombrelay/telemetry";
import type { EngineInstances } from "../engine-client/instances.ts";
import type { McpTries } from "../engine-client/mcp-tries.ts";
import type { ConfigDiagnostics, EngineMcpServerState, TrustedEngine } from "./engine-findings.ts";
import type { RailHooks } from "./rail-hooks.ts";
import type { WorkspaceInfo } from "./workspace-info.ts";

export type SettingSource = "cli" | "env" | "file" | "generated";

/** The engine's state as its supervisor sees it. */
export type ManagedEngineState = "running" | "restarting" | "gave-up";

/** Tells a project's chats as long as none changes, since asking the engine would start its connectors. */
export type ChatRecord = {
  /**
   * Call it before each request to the engine that may change a chat in the folder, with the engine's
   * path. Never throws.
   */
  willChange(folder: string, path?: string): Promise<void>;
  /** The engine's own answer to the query, as JSON bytes; undefined when the engine must be asked. */
  list(workspace: WorkspaceInfo, query: ChatListQuery): Promise<Buffer | undefined>;
  /** Records the workspace's chats, when they are not. Never throws. */
  fill(workspace: WorkspaceInfo): Promise<void>;
};

/** `start` and `search` mean what they mean to the engine. */
export type ChatListQuery = { roots?: boolean; start?: number; search?: string; limit?: number };

/** Only a type. A copied object doesn't have it, since a spread leaves protected members out. */
declare class Original {
  protected readonly isOriginal: true;
}

/**
 * One running server's settings. The workspace routes and the engine's start change them in place, so
 * a copy would soon be out of date: it doesn't pass for one.
 */
export type ServerConfig = ServerSettings & Original;

/** For the start of a server, which hands over the settings for good. */
export const asServerConfig = (settings: ServerSettings) => settings as ServerConfig;

export type ServerSettings = {
  host: string;
  /** The port asked for; once the server listens, the one it holds. */
  port: number;
  token: string;
  hostToken: string;
  tokenSource: SettingSource;
  hostTokenSource: SettingSource;
  configPath: string;
  approval: { mode: "manual" | "auto"; timeoutMs: number };
  corsOrigins: string[];
  workspaces: WorkspaceInfo[];
  authorizedRoots: string[];
  readOnly: boolean;
  /** By `steadyNow`. */
  startedAt: number;
  /** "json" for one record a line; anything else for plain lines. */
  logFormat: string;
  logRequests: boolean;
  /** How long an upload waits for the text copy, when not the default. */
  textCopyWaitMs?: number;

  opencodeBaseUrl?: string;
  opencodeDirectory?: string;
  opencodeUsername?: string;
  opencodePassword?: string;

  // Where and how mail attachments are uploaded. No file, variable or option sets these.
  attachmentUploadOrigin?: string;
  attachmentBusyBackoffMs?: readonly number[];
  attachmentUploadTimeoutMs?: number;

  // What the server has found out about the engine that it started.
  engineInstances: EngineInstances;
  mcpTries: McpTries;
  /** Whether it builds the engine's folders itself. */
  hasOwnEngine?: boolean;
  /** Whether that is the maker's harness. */
  runsHarness?: boolean;
  /** Whether the running engine was built with the artifact tools. */
  engineHasArtifacts?: boolean;
  /** Only of an engine that the server started, whose chats nobody else changes. */
  chatRecord?: ChatRecord;
  /** Why it couldn't download a package, by the package's name. */
  pluginFailures?: Map<string, string>;
  /** Whether the engine gets none of the member's plugins, since it kept ending with them. */
  leavesOutPlugins?: boolean;
  engineChecks?: ConfigDiagnostics;
  trustedEngine?: TrustedEngine | undefined;
  engineMcp?: EngineMcpServerState | undefined;

  // Injected by higher layers, at the server's start.
  /** Of what the server itself does, while it runs. */
  telemetry?: Pick<TelemetryService, "log" | "recordSpan"> | undefined;
  rail?: RailHooks;

  // Set by the embedded start. The standalone one sets `stopManagedEngine` alone.
  /** Writes into the desktop's log, since nobody reads an installed app's standard output. */
  noteFailure?: (message: string, facts: Record<string, unknown>) => void;
  tesselApiOrigins?: () => string[];
  scratchRoot?: string;
  orgSkillsRoot?: string;
  bundledSkillsDir?: string;
  enginePluginDir?: string;
  managedEngineState?: () => ManagedEngineState;
  managedEngine?: () => { isAlive(): boolean; restart(): void } | null;
  stopManagedEngine?: () => Promise<void>;
};

/** The start options, from the command line or the embedding program; an absent one is not given. */
export type CliOptions = {
  workspaces: string[];
  /**
   * What the desktop knows of those folders. The configuration file goes before it, and the remote
   * workspaces that it lists are served, too.
   */
  knownProjects?: readonly { id: string; path: string }[];
  configPath?: string;
  host?: string;
  port?: number;
  token?: string;
  hostToken?: string;
  approvalMode?: "manual" | "auto";
  approvalTimeoutMs?: number;
  opencodeBaseUrl?: string;
  opencodeDirectory?: string;
  opencodeUsername?: string;
  opencodePassword?: string;
  corsOrigins?: string[];
  readOnly?: boolean;
  logFormat?: string;
  logRequests?: boolean;
  help?: boolean;
  version?: boolean;
  verbose?: boolean;
};
