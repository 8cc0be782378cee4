// What the parts of the scheduled-task service are given.
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { ScheduledTaskHooks } from "@ombrelay/types/scheduled-tasks";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import type { EngineClient } from "../../core/engine-client/client.ts";
import type { ResolveWorkspace } from "../../core/workspaces/resolve.ts";
import type { PermissionAnswers } from "../../engine/proxy/permission-answers.ts";
import type { TaskStore } from "./store.ts";

/** How late a due time may still run, and how long a run waits for the engine. */
export const GRACE_MS = 5 * 60_000;

/** How long a run may take. */
export const RUN_LIMIT_MS = 30 * 60_000;

export type RunSpan = { attach(chat: string): void; end(failure?: string): void };

export type ScheduledTaskNeeds = {
  config: ServerConfig;
  clock(): number;
  permissions: PermissionAnswers;
  /** The member's home folder, which holds the chat folder. */
  home?: string;
  resolveWorkspace: ResolveWorkspace;
  createWorkspaceOpencodeClient(config: ServerConfig, workspace: WorkspaceInfo): EngineClient;
  /** The names of the member's saved environment variables. */
  envKeys(): Promise<string[]>;
  /**
   * Has the server ask what the organisation allows and which models it has. Without an answer what
   * was last known holds. Never rejects.
   */
  readOrganisationSettings?(): Promise<void>;
  /** Has the workspace's engine read what changed since its last reload. Never rejects. */
  getReadyForRun?(workspace: WorkspaceInfo): Promise<unknown>;
  hooks?: ScheduledTaskHooks;
  /** Whether another server on the same data runs the tasks now, and records how their runs end. */
  areTasksTaken?(): Promise<boolean>;
  telemetry?: { startRun(): RunSpan; observe(event: unknown): void };
  onCreated?(): void;
  /** How long whoever starts a run waits for it to begin. */
  startWaitMs?: number;
};

export type TaskContext = ScheduledTaskNeeds & {
  store: TaskStore;
  /** Aborted when the service stops. */
  stopped: AbortSignal;
  /** A new client of the workspace's engine, whose address changes when it restarts. */
  connect(workspaceId: string): Promise<EngineClient>;
  /** Keeps the store open until the work is done, also when the service stops meanwhile. */
  hold<Result>(work: Promise<Result>): Promise<Result>;
};

/** Logs a failure that the service carries on after. */
export function logFailure(action: string, error: unknown): undefined {
  console.warn(`[scheduled-tasks] could not ${action}:`, messageOf(error));
}
