// The runs whose chats are at work.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { ScheduledRun, ScheduledTask } from "@ombrelay/types/scheduled-tasks";
import { runsHarness } from "../../engine/configuration/file.ts";
import { chatOutcome } from "./chat-outcome.ts";
import type { EventWatch } from "./event-watch.ts";
import { RUN_LIMIT_MS, type RunSpan, type TaskContext } from "./needs.ts";
import { ENGINE_STOPPED, type RunOutcome, SLEPT, tookTooLong } from "./outcome.ts";
import type { createRunRecords } from "./run-records.ts";

const ABORT_WAIT_MS = 5000;

export type ActiveRun = {
  task: ScheduledTask;
  startedAt: number;
  /** Resolves when the run has ended. */
  end(outcome: RunOutcome): Promise<void>;
  /** Ends it at its time limit, which the computer may have slept through. */
  expire(hasSlept: boolean): Promise<void>;
};

export function createActiveRuns(
  { config, store, permissions, telemetry, hold }: TaskContext,
  { endRun }: Pick<ReturnType<typeof createRunRecords>, "endRun">,
) {
  const going = new Set<ActiveRun>();

  /** Ends the run with its chat's outcome, unless somebody ends it before. */
  function follow(
    task: ScheduledTask,
    run: ScheduledRun,
    sessionID: string,
    watch: EventWatch,
    span?: RunSpan,
  ): ActiveRun {
    const ending = Promise.withResolvers<RunOutcome>();
    /** Whether the member has written in the chat, which is theirs since. */
    const isContinued = () => !store.runChatsIn(run.workspaceId ?? "").has(sessionID);
    const options = {
      isAnswered: permissions.answerIfDecided,
      isContinued,
      observe: telemetry?.observe,
      hasPlugins: !runsHarness(config),
    };
    chatOutcome(watch, sessionID, options).then(ending.resolve, () =>
      ending.resolve(ENGINE_STOPPED),
    );
    async function finish() {
      const outcome = await ending.promise;
      going.delete(active);
      watch.close();
      await endRun(run, outcome, span);
    }
    const finished = hold(finish());
    const active: ActiveRun = {
      task,
      startedAt: run.startedAt,
      end(outcome) {
        const aborted = isContinued()
          ? Promise.resolve(undefined)
          : watch.client().session.abort({ sessionID });
        // Settled before the abort's error comes, which would be taken for the member's Stop. The
        // task's rules hold until the agent has stopped.
        ending.resolve(firstOf(aborted, { ms: ABORT_WAIT_MS }).then(() => outcome));
        return finished;
      },
      async expire(hasSlept) {
        if (hasSlept) return active.end(SLEPT);
        const asked = watch.client().session.status();
        const statuses = (await firstOf(asked, { ms: ABORT_WAIT_MS }))?.data;
        await active.end(tookTooLong(fieldsOf(statuses)[sessionID]));
      },
    };
    going.add(active);
    return active;
  }

  return {
    follow,

    /** Resolves when the runs that took too long have ended. */
    async expire(now: number, hasSlept: boolean): Promise<void> {
      // After the clock was set back, the limit counts from then.
      for (const run of going) run.startedAt = Math.min(run.startedAt, now);
      const late = [...going].filter(({ startedAt }) => now - startedAt > RUN_LIMIT_MS);
      await Promise.all(late.map((run) => run.expire(hasSlept)));
    },

    /** Ends the runs of such tasks. */
    async end(isMeant: (task: ScheduledTask) => boolean, outcome: RunOutcome): Promise<void> {
      const meant = [...going].filter(({ task }) => isMeant(task));
      await Promise.all(meant.map((run) => run.end(outcome)));
    },
  };
}
