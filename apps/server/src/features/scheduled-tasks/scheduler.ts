// Decides when a task runs: at a due time that isn't too late, or when the member asks. A task has
// at most one run at a time.
import type { MissedReason, RunTrigger, ScheduledTask } from "@ombrelay/types/scheduled-tasks";
import { DAY_MS } from "@ombrelay/types/wall-clock";
import { ApiError } from "../../core/http/errors.ts";
import type { DueTimes } from "./due-times.ts";
import type { Executor } from "./executor.ts";
import { GRACE_MS, logFailure, type TaskContext } from "./needs.ts";
import { readScope } from "./scope.ts";

export type Scheduler = ReturnType<typeof createScheduler>;

type Needs = Pick<TaskContext, "store" | "clock" | "hooks" | "stopped"> & {
  dueTimes: DueTimes;
  loadExecutor(): Promise<() => Executor>;
};

export function createScheduler(needs: Needs) {
  const { store, clock, hooks, stopped, dueTimes, loadExecutor } = needs;
  /** The tasks whose run is being started, and so may have no record yet. */
  const starting = new Set<string>();
  let executor: Executor | undefined;

  const isBusy = ({ id }: ScheduledTask) => starting.has(id) || store.hasRunningRun(id);

  /** Call it right after `isBusy`, with no wait between them. */
  async function whileStarting<Result>(
    { id }: ScheduledTask,
    start: (executor: Executor) => Promise<Result>,
  ): Promise<Result> {
    starting.add(id);
    try {
      const createExecutor = await loadExecutor();
      executor ??= createExecutor();
      return await start(executor);
    } finally {
      starting.delete(id);
    }
  }

  async function checkTask(listed: ScheduledTask, now: number): Promise<void> {
    const { updatedAt, createdAt, lastClaimedOccurrence } = listed;
    if (Math.max(updatedAt ?? createdAt, lastClaimedOccurrence ?? 0) > now) {
      // Stored while the clock was ahead, it would silence the task until that date.
      store.countDueTimesFrom(listed.id, now - GRACE_MS);
    } else if (dueTimes.latestDue(listed, now) === undefined) return;
    // While an earlier task of this check was starting, the member may have left, or changed or
    // deleted this one.
    const isInScope = await readScope(hooks);
    const task = store.getTask(listed.id);
    const due = task && dueTimes.latestDue(task, now);
    if (!task || due === undefined || !isInScope(task)) return;

    // Claimed before the run starts, so that no later check deals with this time again.
    const claim = (missed?: MissedReason) => store.claimOccurrence(task.id, due, missed);
    // After the clock was set back, it passes this time again.
    if (store.hasRunFor(task.id, due)) return claim();
    if (now - due > GRACE_MS) return claim("app_closed");
    if (isBusy(task)) return claim("previous_run_running");
    claim();
    await whileStarting(task, ({ startRun, recordFailedStart }) =>
      startRun(task, "schedule", due).catch((error) => recordFailedStart(task, due, error)),
    );
  }

  return {
    /** Checks every task once. Calls must not overlap. */
    async checkSchedules(hasSlept = false): Promise<void> {
      executor?.saveAgain();
      // Their ends are recorded before their tasks' next times are judged.
      await executor?.expireRuns(hasSlept);
      const isInScope = await readScope(hooks);
      const now = clock();
      const tasks = store.listTasks();
      // A clock that lost its date begins at a midnight long ago, at which nothing is due.
      if (tasks.every(({ createdAt }) => createdAt - now > 365 * DAY_MS)) return;
      for (const task of tasks.filter(isInScope)) {
        // What is due stays unclaimed, for the next server to run.
        if (stopped.aborted) return;
        await checkTask(task, now).catch((error) => logFailure("check a task's schedule", error));
      }
    },

    endRunsOf: async (taskId: string) => executor?.endRunsOf(taskId),

    endRunsOutOfScope: async (hasSignInLapsed: boolean) =>
      executor?.endRunsOutOfScope(hasSignInLapsed),

    async startManually(task: ScheduledTask, trigger: RunTrigger) {
      executor?.saveAgain();
      if (isBusy(task)) throw new ApiError(409, "run_in_progress", "This task is already running.");
      return whileStarting(task, ({ startRun }) => startRun(task, trigger));
    },
  };
}
