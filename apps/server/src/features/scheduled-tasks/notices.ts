// Tells the desktop what the member should be notified of. Nothing waits for it or fails with it.
import type { RunStatus, ScheduledRun } from "@ombrelay/types/scheduled-tasks";
import { readStoredLocale } from "../../core/state/app-rows.ts";
import { logFailure, type TaskContext } from "./needs.ts";

type Needs = Pick<TaskContext, "config" | "hooks" | "store">;

/** Call it once the run's end is stored. */
export function announceEnd(needs: Needs, run: ScheduledRun, status: RunStatus): void {
  const { hooks, store } = needs;
  const task = hooks?.notify && store.getTask(run.taskId);
  if (!task || status === "running" || status === "stopped") return;
  // A task is announced when it starts going wrong, not again for every run that ends the same way.
  const previous = store.pageRuns(task.id, 2).find(({ id }) => id !== run.id);
  if (status === "completed" ? !task.notifyOnComplete : previous?.status === status) return;
  const { id: runId, taskId, workspaceId, sessionId } = run;
  const notice = { runId, taskId, taskName: task.name, status, workspaceId, sessionId };
  languageOf(needs)
    .then((language) => hooks.notify?.({ ...notice, ...language }))
    .catch((error) => logFailure("notify", error));
}

export function announceSaved(needs: Needs): void {
  const { hooks } = needs;
  if (!hooks?.saved) return;
  languageOf(needs)
    .then((language) => hooks.saved?.(language))
    .catch((error) => logFailure("tell the shell a task was saved", error));
}

async function languageOf({ config }: Needs): Promise<{ locale?: string }> {
  const locale = await readStoredLocale(config).catch(() => undefined);
  return locale ? { locale } : {};
}
