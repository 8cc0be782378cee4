// Runs tasks unattended. A run is stored before anything else is done, and ends once: by itself, at its
// time limit, or when the member stops it, signs out or deletes its task.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import type { RunTrigger, ScheduledRun, ScheduledTask } from "@ombrelay/types/scheduled-tasks";
import { GRACE_MS, RUN_LIMIT_MS, type TaskContext } from "./needs.ts";
import {
  failed,
  failureCodeOf,
  type RunOutcome,
  SIGN_IN_LAPSED,
  SLEPT,
  STOPPED,
} from "./outcome.ts";
import { createRunChats } from "./run-chat.ts";
import { createRunRecords } from "./run-records.ts";
import { createRunSteps } from "./run-steps.ts";
import type { RunTokens } from "./run-tokens.ts";
import { readScope } from "./scope.ts";

/** The other tasks that are due wait for a start, and offline one takes minutes. */
const START_WAIT_MS = 3000;

type ActiveRun = {
  task: ScheduledTask;
  run: ScheduledRun;
  /** Resolves when the run has ended. */
  end(outcome: RunOutcome): Promise<void>;
};

export type Executor = ReturnType<typeof createExecutor>;

export function createExecutor(context: TaskContext, tokens: RunTokens) {
  const { store, clock, hooks, telemetry, stopped, hold } = context;
  const { startWaitMs = START_WAIT_MS } = context;
  const chats = createRunChats(context);
  const { newRun, endRun, saveAgain } = createRunRecords(context, chats, tokens);
  const steps = createRunSteps(context, chats, tokens);
  const active = new Set<ActiveRun>();

  /** Resolves when the run's prompt was sent, or the run has ended. */
  function carryOut(task: ScheduledTask, run: ScheduledRun): Promise<void> {
    const span = telemetry?.startRun();
    const begun = Promise.withResolvers<void>();
    const ending = new AbortController();
    const signal = AbortSignal.any([stopped, ending.signal]);
    let decided: RunOutcome | undefined;

    async function follow() {
      const work = hold(steps.carryOut({ task, run, signal, span, onBegun: begun.resolve }));
      const outcome = await firstOf<RunOutcome, never>(work, { signal }).catch((error) =>
        failed(failureCodeOf(error), explainFailure(error)),
      );
      active.delete(entry);
      await endRun(run, decided ?? outcome, span);
      begun.resolve();
    }
    const finished = hold(follow());
    const entry: ActiveRun = {
      task,
      run,
      async end(outcome) {
        // Decided before the abort's error comes, which would be taken for the member's Stop.
        decided ??= outcome;
        await steps.stopChat(run);
        ending.abort();
        await finished;
      },
    };
    active.add(entry);
    return begun.promise;
  }

  function isLate({ id, sessionId }: ScheduledRun): boolean {
    const age = clock() - (store.getRun(id)?.startedAt ?? 0);
    return sessionId ? age > RUN_LIMIT_MS : age >= GRACE_MS;
  }

  async function endAll(isMeant: (run: ActiveRun) => boolean, outcome: RunOutcome) {
    await Promise.all([...active].filter(isMeant).map((one) => one.end(outcome)));
  }

  return {
    /**
     * Returns the run after a few seconds at most: with its chat, still waiting for the rail or the
     * engine, or failed. It is stored before the first wait.
     */
    async startRun(task: ScheduledTask, trigger: RunTrigger, occurrence: number | null = null) {
      const workspaceId = chats.workspaceOf(task)?.id ?? null;
      const run = newRun({ taskId: task.id, workspaceId, trigger, occurrence });
      store.insertRun(run);
      await firstOf(carryOut(task, run), { ms: startWaitMs });
      return store.getRun(run.id) ?? run;
    },

    saveAgain,

    /** Resolves when the runs that took too long have ended. */
    async expireRuns(hasSlept: boolean): Promise<void> {
      const late = [...active].filter(({ run }) => isLate(run));
      await Promise.all(
        late.map(async ({ run, end }) => end(hasSlept ? SLEPT : await steps.lateOutcome(run))),
      );
    },

    /** Stops what the task has at work, before it is deleted. */
    endRunsOf: (taskId: string) => endAll(({ task }) => task.id === taskId, STOPPED),

    /** Ends the runs of whoever has signed out or left the organisation. */
    async endRunsOutOfScope(hasSignInLapsed: boolean): Promise<void> {
      const isInScope = await readScope(hooks);
      // The member stopped nothing themselves, and reads here what ended their run at night.
      await endAll(({ task }) => !isInScope(task), hasSignInLapsed ? SIGN_IN_LAPSED : STOPPED);
    },
  };
}
