// Scheduled tasks and their runs as the server returns them, and the desktop's hooks for them.
import type { Schedule } from "./schedule.ts";

export const RUN_STATUSES = [
  "running",
  "completed",
  "needs_permission",
  "failed",
  "stopped",
] as const;
export const TRIGGERS = ["schedule", "run_now", "run_again"] as const;
export const FAILURE_CODES = [
  "folder_missing",
  "folder_removed",
  "signed_out",
  "engine_unavailable",
  "timed_out",
  "model_error",
  "app_closed",
  "asked",
] as const;

export type RunStatus = (typeof RUN_STATUSES)[number];
export type RunTrigger = (typeof TRIGGERS)[number];
export type FailureCode = (typeof FAILURE_CODES)[number];
export type MissedReason = "app_closed" | "previous_run_running";

export type TaskModel = { providerID: string; modelID: string };

/** Something that a task's runs may do without asking. */
export type Allowance = { permission: string; pattern: string };

export type ScheduledTask = {
  id: string;
  name: string;
  prompt: string;
  /** A workspace id; null for the chat folder. */
  folder: string | null;
  model: TaskModel;
  organisation: string;
  memberId: string;
  createdAt: number;
  /** When the schedule last changed or the task was switched on. No earlier time is due. */
  updatedAt: number | null;
  schedule: Schedule | null;
  enabled: boolean;
  /** The latest due time that the scheduler has dealt with. */
  lastClaimedOccurrence: number | null;
  /** The latest due time that passed without a run. */
  missed: { at: number; reason: MissedReason } | null;
  allowEverything: boolean;
  allowedPermissions: Allowance[];
  notifyOnComplete: boolean;
};

export type TaskView = ScheduledTask & { nextRun: number | null };
export type ListedTask = TaskView & { runs: ScheduledRun[]; attention: boolean };

/** About an attached file that a run wanted to run. `folder` is where its archive was unpacked. */
export type NeededMetadata = Partial<
  Record<"file" | "path" | "origin" | "archive" | "command" | "folder", string>
>;

/** The permission request that ended a run. `always` is what the engine suggests allowing for good. */
export type Needed = {
  permission: string;
  patterns: string[];
  always: string[];
  metadata?: NeededMetadata;
};

/** For an attached file: allow that file as it is now, or the folder that it was unpacked to. */
export type AllowScope = "file" | "folder";

export type ScheduledRun = {
  id: string;
  taskId: string;
  workspaceId: string | null;
  sessionId: string | null;
  /** The due time; null for a run that the member started. */
  occurrence: number | null;
  trigger: RunTrigger;
  startedAt: number;
  endedAt: number | null;
  status: RunStatus;
  failureCode: FailureCode | null;
  failure: string | null;
  chatDeleted: boolean;
  model: TaskModel | null;
  needed: Needed | null;
  seen: boolean;
};

/** Whether the run has a result that the member hasn't opened. */
export const isUnseen = ({ status, seen }: ScheduledRun): boolean =>
  !seen && status !== "running" && status !== "stopped";

/** What a run's own token lets it do on the rail, with nobody there to ask. */
export type RunAllowances = { allowEverything: boolean; capabilities: string[] };

/** The run that a token is for. */
export type RunOfTask = { workspaceId: string; allowances: RunAllowances };

export type TaskIdentity = { memberId: string; organisationId: string };

export type McpRenewal =
  { ok: true; unattendedToken?: string } | { ok: false; reason: FailureCode };

export type ScheduledRunNotice = {
  runId: string;
  taskId: string;
  taskName: string;
  status: "completed" | "needs_permission" | "failed";
  workspaceId: string | null;
  sessionId: string | null;
  /** Whether it needs what no task can be allowed, such as publishing. */
  needsPerson?: boolean;
  locale?: string;
};

/** What the desktop provides. A server without hooks runs every task and notifies nobody. */
export type ScheduledTaskHooks = {
  /** Whose tasks are listed and run; null for nobody's. */
  identity?(): Promise<TaskIdentity | null>;
  notify?(notice: ScheduledRunNotice): unknown;
  /** Called after a task was created or edited. */
  saved?(notice: { locale?: string }): unknown;
  /** Mints a new token for a run that is going. */
  mintUnattendedToken?(allowances: RunAllowances): Promise<string>;
  /** Renews the agent's connection to the rail before a run, and mints the run's own token. */
  renewMcpToken?(run: RunOfTask): Promise<McpRenewal>;
};
