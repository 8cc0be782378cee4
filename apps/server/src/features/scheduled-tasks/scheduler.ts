// Decides when a task runs: at a due time that isn't too late, or when the member asks. A task has
// at most one run at a time.
import type { MissedReason, RunTrigger, ScheduledTask } from "@ombrelay/types/scheduled-tasks";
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
  let executor: Executor | undefined;

  async function loadedExecutor(): Promise<Executor> {
    const createExecutor = await loadExecutor();
    executor ??= createExecutor();
    return executor;
  }

  async function checkTask(listed: ScheduledTask, now: number): Promise<void> {
    if (dueTimes.latestDue(listed, now) === undefined) return;
    const { startRun } = await loadedExecutor();
    // While an earlier task of this check was starting, the member may have left, or changed or
    // deleted this one.
    const isInScope = await readScope(hooks);
    const task = store.getTask(listed.id);
    const due = task && dueTimes.latestDue(task, now);
    if (!task || due === undefined || !isInScope(task)) return;

    const claim = (missed?: MissedReason) => store.claimOccurrence(task.id, due, missed);
    // After the clock was set back, it passes this time again.
    if (store.hasRunFor(task.id, due)) return claim();
    if (now - due > GRACE_MS) return claim("app_closed");
    if (store.hasRunningRun(task.id)) return claim("previous_run_running");
    await startRun(task, "schedule", due);
  }

  return {
    /** Checks every task once. Calls must not overlap. */
    async checkSchedules(hasSlept = false): Promise<void> {
      store.correctTimesAhead(clock());
      executor?.saveAgain();
      // Their ends are recorded before their tasks' next times are judged.
      await executor?.expireRuns(hasSlept);
      const isInScope = await readScope(hooks);
      const now = clock();
      for (const task of store.listTasks().filter(isInScope)) {
        // What is due stays unclaimed, for the next server to run.
        if (stopped.aborted) return;
        await checkTask(task, now).catch((error) => logFailure("check a task's schedule", error));
      }
    },

    endRunsOf: async (taskId: string) => executor?.endRunsOf(taskId),

    endRunsOutOfScope: async (hasSignInLapsed: boolean) =>
      executor?.endRunsOutOfScope(hasSignInLapsed),

    async startManually(task: ScheduledTask, trigger: RunTrigger) {
      const { saveAgain, startRun } = await loadedExecutor();
      saveAgain();
      // The run is stored with no wait after this question.
      if (store.hasRunningRun(task.id))
        throw new ApiError(409, "run_in_progress", "This task is already running.");
      return startRun(task, trigger);
    },
  };
}
