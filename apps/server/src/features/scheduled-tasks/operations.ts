// What the member can do with their tasks and runs.
import { randomUUID } from "node:crypto";
import {
  type AllowScope,
  isUnseen,
  type ScheduledRun,
  type ScheduledTask,
  type TaskIdentity,
  type TaskView,
} from "@ombrelay/types/scheduled-tasks";
import { readBrivaneOrganization } from "../../agent/models/facts-cache.ts";
import { ApiError } from "../../core/http/errors.ts";
import { allowancesToAdd, checkAttachedAllowances, withAllowances } from "./allowances.ts";
import type { DueTimes } from "./due-times.ts";
import type { TaskContext } from "./needs.ts";
import { announceSaved } from "./notices.ts";
import type { Scheduler } from "./scheduler.ts";
import { noSuchTask, readScope } from "./scope.ts";

/**
 * Checks that a task or run is within the member's scope, then reads or changes it in the store,
 * often answering with the task and its next due time. A run is judged by its task: the run's id
 * leads to the task, and the scope decides on that. Creating and editing both end in `saved`,
 * which calls `wake` and announces the change, while starting and ending runs is left to
 * `scheduler`. `updateTask` gets a whole record, so the slow checks come first and the task is
 * read after them, right before the write.
 */
type Optional = "schedule" | "allowEverything" | "notifyOnComplete";
type Given = "name" | "prompt" | "folder" | "model";

/** `memberId` is used only by a server without the identity hook. */
export type NewTask = Pick<ScheduledTask, Given> &
  Partial<Pick<ScheduledTask, Optional | "memberId">>;

/** A field that is undefined stays as it is. A schedule can be replaced, but not removed. */
export type TaskChange = Partial<
  Pick<ScheduledTask, Given | Optional | "enabled" | "allowedPermissions">
>;

type Parts = { dueTimes: DueTimes; scheduler: Scheduler; wake(): Promise<void> };

export type TaskOperations = ReturnType<typeof createOperations>;

export function createOperations(context: TaskContext, { dueTimes, scheduler, wake }: Parts) {
  const { config, store, clock, hooks, resolveWorkspace } = context;

  // The next run is worked out from the clock for each view. It is no part of the record that goes
  // to `updateTask`.
  const viewOf = (task: ScheduledTask): TaskView => ({
    ...task,
    nextRun: dueTimes.nextRun(task, clock()),
  });

  /** Read a task again after every wait, or its write would undo an edit made meanwhile. */
  function stored(id: string): ScheduledTask {
    const task = store.getTask(id);
    if (!task) throw noSuchTask();
    return task;
  }

  // The scope is awaited first, so that the task is fetched and judged without a wait in between.
  // A task out of scope gives the same error as one that doesn't exist, which keeps its existence
  // from the caller.
  async function taskInScope(id: string): Promise<ScheduledTask> {
    const isInScope = await readScope(hooks);
    const task = stored(id);
    if (!isInScope(task)) throw noSuchTask();
    return task;
  }

  async function runInScope(id: string) {
    const run = store.getRun(id);
    if (!run) throw new ApiError(404, "scheduled_run_not_found", "There is no such run.");
    return { run, task: await taskInScope(run.taskId) };
  }

  // With an identity hook the given `memberId` is ignored, and a hook that yields no identity ends
  // in a 401 before anything is stored.
  async function ownerOfNewTask(memberId = ""): Promise<TaskIdentity> {
    if (!hooks?.identity) {
      return { memberId, organisationId: (await readBrivaneOrganization(config)) ?? "" };
    }
    const identity = await hooks.identity();
    if (identity) return identity;
    throw new ApiError(401, "signed_out", "Sign in to Brivane Plenvo to make a scheduled task.");
  }

  // Call it after the write. `wake` isn't awaited, so the answer doesn't wait for it.
  function saved(task: ScheduledTask): TaskView {
    void wake();
    announceSaved(context);
    return viewOf(task);
  }

  async function allowNeeded(runId: string, scope?: AllowScope): Promise<TaskView> {
    const { run } = await runInScope(runId);
    const added = await allowancesToAdd(context, run.needed, scope);
    // `allowancesToAdd` was a wait, so the task that `runInScope` found may be out of date by now.
    // This throws if the task was deleted meanwhile.
    const task = stored(run.taskId);
    task.allowedPermissions = withAllowances(task.allowedPermissions, added);
    store.updateTask(task);
    return viewOf(task);
  }

  // The old run serves just to find the task. What starts is the task as it stands now, with its
  // present prompt and allowances.
  const runAgain = async (runId: string) =>
    scheduler.startManually((await runInScope(runId)).task, "run_again");

  return {
    /** All tasks with all of their runs, as `{ items: ListedTask[], attention }` in JSON. */
    async listAsJson(): Promise<Buffer[]> {
      const isInScope = await readScope(hooks);
      const listed = [];
      for (const task of store.listTasks().filter(isInScope)) {
        const { newest, json } = await store.runsOf(task.id);
        listed.push({ task, json, attention: needsAttention(task, newest) });
      }
      // The runs arrive as JSON text, so they are spliced in without being parsed. `slice(0, -1)`
      // takes the closing brace off the task: `{"id":"a"}` becomes `{"id":"a","runs":[`, then come
      // the runs and `],"attention":false}`. From the second item on, a comma goes before it.
      const items = listed.flatMap(({ task, json, attention }, index) => [
        Buffer.from(`${index ? "," : ""}${JSON.stringify(viewOf(task)).slice(0, -1)},"runs":[`),
        ...json,
        Buffer.from(`],"attention":${attention}}`),
      ]);
      // One task that needs attention is enough. With no tasks the whole text is
      // `{"items":[],"attention":false}`.
      const end = `],"attention":${listed.some(({ attention }) => attention)}}`;
      return [Buffer.from('{"items":['), ...items, Buffer.from(end)];
    },

    async runsPage(taskId: string, limit: number, offset: number) {
      await taskInScope(taskId);
      return { items: store.pageRuns(taskId, limit, offset), total: store.countRuns(taskId) };
    },

    async create(input: NewTask): Promise<TaskView> {
      const { name, prompt, folder, model } = input;
      // Resolved before anything is stored, so a folder that is refused leaves no task behind.
      if (folder) await resolveWorkspace(config, folder);
      const { memberId, organisationId } = await ownerOfNewTask(input.memberId);
      // A task starts without allowances; `allowNeeded` and `update` can add them. The defaults
      // use `??`, so an explicit false for `notifyOnComplete` is kept.
      const task: ScheduledTask = {
        id: randomUUID(),
        name,
        prompt,
        folder,
        model,
        organisation: organisationId,
        memberId,
        createdAt: clock(),
        updatedAt: null,
        schedule: input.schedule ?? null,
        enabled: true,
        lastClaimedOccurrence: null,
        missed: null,
        allowEverything: input.allowEverything ?? false,
        allowedPermissions: [],
        notifyOnComplete: input.notifyOnComplete ?? true,
      };
      store.insertTask(task);
      context.onCreated?.();
      return saved(task);
    },

    async update(taskId: string, change: TaskChange): Promise<TaskView> {
      const { folder } = await taskInScope(taskId);
      // An unchanged folder isn't resolved again, so a task whose folder is gone can still be
      // renamed or switched off.
      if (change.folder && change.folder !== folder) await resolveWorkspace(config, change.folder);
      await checkAttachedAllowances(context, change.allowedPermissions ?? []);
      const task = edited(stored(taskId), change, clock());
      store.updateTask(task);
      return saved(task);
    },

    /** A run at work is stopped. The chats of its runs stay, as ordinary chats. */
    async delete(taskId: string): Promise<void> {
      await taskInScope(taskId);
      // Awaited while the task is still stored, so that the task isn't removed before `endRunsOf`
      // is done.
      await scheduler.endRunsOf(taskId);
      store.deleteTask(taskId);
      dueTimes.forget(taskId);
    },

    async dismissMissed(taskId: string): Promise<TaskView> {
      const task = await taskInScope(taskId);
      store.clearMissed(taskId);
      return viewOf({ ...task, missed: null });
    },

    async markSeen(runId: string): Promise<ScheduledRun> {
      const { run } = await runInScope(runId);
      if (run.status === "running") return run;
      store.markSeen(runId, clock());
      return { ...run, seen: true };
    },

    runNow: async (taskId: string) => scheduler.startManually(await taskInScope(taskId), "run_now"),
    runAgain,
    allowNeeded,

    // The allowance must be stored first, since `runAgain` reads the task anew and so starts it
    // with what was just added. If the start fails, the allowance stays.
    async allowAndRunAgain(runId: string, scope?: AllowScope) {
      const task = await allowNeeded(runId, scope);
      return { task, run: await runAgain(runId) };
    },
  };
}

/**
 * Of the runs just the newest counts: an unseen failure no longer matters once a later run has
 * completed. A missed time counts by itself.
 */
const needsAttention = ({ missed }: ScheduledTask, newest?: ScheduledRun): boolean =>
  missed !== null || (newest !== undefined && newest.status !== "completed" && isUnseen(newest));

/** A new schedule, or switching the task on, drops the times that were due before now. */
function edited(before: ScheduledTask, change: TaskChange, now: number): ScheduledTask {
  // Spreading a field that is undefined would overwrite the stored value, so those are taken out
  // first.
  const given = Object.entries(change).filter(([, value]) => value !== undefined);
  const schedule = change.schedule ?? before.schedule;
  const task = { ...before, ...Object.fromEntries(given), schedule };
  // Compared as text, so sending the same schedule again is no change. A mere new name leaves
  // `updatedAt` alone, and with it the times that are due.
  const isRescheduled = JSON.stringify(schedule) !== JSON.stringify(before.schedule);
  return isRescheduled || (task.enabled && !before.enabled) ? { ...task, updatedAt: now } : task;
}
