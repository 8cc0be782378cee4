// Tells the desktop what the member should be notified of. Nothing waits for it or fails with it.
import type { ScheduledRun, ScheduledTask } from "@ombrelay/types/scheduled-tasks";
import { ruleAction } from "../../core/engine-client/permission-rules.ts";
import { readStoredLocale } from "../../core/state/app-rows.ts";
import { logFailure, type TaskContext } from "./needs.ts";
import type { RunOutcome } from "./outcome.ts";
import { NEEDS_PERSON, runRules } from "./run-rules.ts";

type Needs = Pick<TaskContext, "config" | "hooks" | "store">;

/** Call it once the run's end is stored. */
export function announceEnd(needs: Needs, run: ScheduledRun, outcome: RunOutcome): void {
  const { hooks, store } = needs;
  const { status } = outcome;
  const task = hooks?.notify && store.getTask(run.taskId);
  if (!task || status === "stopped") return;
  // A task is announced when it starts going wrong, not again for every run that ends the same way.
  const previous = store.pageRuns(task.id, 2).find(({ id }) => id !== run.id);
  const isKnown =
    previous?.status === status && wasAnnounced(previous) && !isAllowed(task, previous);
  if (status === "completed" ? !task.notifyOnComplete : isKnown) return;
  const { id: runId, taskId, workspaceId, sessionId } = run;
  const needsPerson = "needed" in outcome && NEEDS_PERSON.has(outcome.needed.permission);
  const notice = {
    runId,
    taskId,
    taskName: task.name,
    status,
    workspaceId,
    sessionId,
    needsPerson,
  };
  languageOf(needs)
    .then((language) => hooks.notify?.({ ...notice, ...language }))
    .catch((error) => logFailure("notify", error));
}

/** Nobody is told of a run that the app's closing ended. */
const wasAnnounced = ({ failureCode }: ScheduledRun) => failureCode !== "app_closed";

/** Whether the member has since allowed what the run asked for, and so expects the next to do more. */
function isAllowed(task: ScheduledTask, { needed }: ScheduledRun): boolean {
  if (!needed || needed.patterns.length === 0) return false;
  const rules = runRules(task);
  return needed.patterns.every((one) => ruleAction(rules, needed.permission, one) === "allow");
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
