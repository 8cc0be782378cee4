// Runs a task once, unattended, in a new chat. A run that can't start becomes a failed run.
import { setTimeout as wait } from "node:timers/promises";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import type { RunTrigger, ScheduledRun, ScheduledTask } from "@ombrelay/types/scheduled-tasks";
import { type ActiveRun, createActiveRuns } from "./active-runs.ts";
import { watchChats } from "./event-watch.ts";
import { GRACE_MS, logFailure, type RunSpan, type TaskContext } from "./needs.ts";
import {
  ENGINE_NOT_READY,
  type Failure,
  failed,
  failureCodeOf,
  failureMessage,
  type RunOutcome,
  SIGN_IN_LAPSED,
  SIGN_IN_MESSAGE,
  SLEPT,
  STOPPED,
} from "./outcome.ts";
import { createRunChats } from "./run-chat.ts";
import { createRunRecords, type RunOrder } from "./run-records.ts";
import { runAllowancesOf, runRules } from "./run-rules.ts";
import type { RunToken, RunTokens } from "./run-tokens.ts";
import { noSuchTask, readScope } from "./scope.ts";

const LISTENING_WAIT_MS = 10_000;
/** The other tasks that are due wait for a start, and offline a renewal takes a minute. */
const RENEWAL_WAIT_MS = 2000;
const FIRST_PAUSE_MS = 50;
const LONGEST_PAUSE_MS = 2000;

/** A run whose folder was found. */
type Start = RunOrder & {
  workspaceId: string;
  task: ScheduledTask;
  token?: RunToken["token"];
  span?: RunSpan;
};

/** A run that has no chat yet, since the rail's token or the engine isn't ready. */
type WaitingRun = {
  run: ScheduledRun;
  deadline: number;
  /** Aborted when the wait is over without a chat. */
  signal: AbortSignal;
  /** Ends the run, and resolves when it has ended. */
  giveUp(failure: Failure): Promise<void>;
};

export type Executor = ReturnType<typeof createExecutor>;

export function createExecutor(context: TaskContext, tokens: RunTokens) {
  const { config, store, clock, hooks, telemetry, stopped, connect, hold } = context;
  const { permissions } = context;
  const { listeningWaitMs = LISTENING_WAIT_MS } = context;
  const chats = createRunChats(context);
  const records = createRunRecords(context, chats, tokens);
  const { newRun, failedStart, endRun, releaseChat } = records;
  const going = createActiveRuns(context, records);
  const waitingRuns = new Set<WaitingRun>();
  /** How the runs end whose member or organisation has changed. */
  let outOfScope = STOPPED;

  async function startTracedRun(task: ScheduledTask, order: RunOrder, span?: RunSpan) {
    const dueAt = order.occurrence ?? clock();
    // Claiming a due time clears the missed time too, and Run again only repeats an earlier run.
    if (order.trigger === "run_now") store.clearMissed(task.id);
    const { id: workspaceId, failure } = await chats.folderOf(task);
    if (failure) return failedStart({ ...order, workspaceId }, failure, span);

    const start: Start = { ...order, workspaceId, task, span };
    // The window asks for these settings from time to time, but not while the computer sleeps.
    const reading = context.readOrganisationSettings?.();
    const renewing = renewMcpToken(start).then(async (renewal) => {
      if (!renewal.failure) await reading;
      return renewal;
    });
    const limits = { ms: RENEWAL_WAIT_MS, signal: stopped };
    const renewal = await firstOf(renewing, limits).catch(() => undefined);
    if (renewal?.failure) return failedStart(start, renewal.failure, span);

    const isReady = renewal !== undefined && (await engineReady(workspaceId));
    const begun = isReady && (await begin(start, listeningWaitMs));
    if (begun) return begun;
    const waiting = newRun(start);
    store.insertRun(waiting);
    const deadline = (renewal ? dueAt : clock()) + GRACE_MS;
    void hold(beginWhenReady(start, waiting, deadline, renewing));
    return waiting;
  }

  /** Gives the run its token, or returns why it can't start. */
  async function renewMcpToken(start: Start): Promise<{ failure?: Failure }> {
    const { workspaceId, task } = start;
    try {
      const allowances = runAllowancesOf(task);
      const renewal = await hooks?.renewMcpToken?.({ workspaceId, allowances });
      if (renewal?.ok === false) return { failure: failed(renewal.reason, SIGN_IN_MESSAGE) };
      start.token = renewal?.unattendedToken;
    } catch (error) {
      // The run's first capability call tries again.
      logFailure("renew the MCP token", error);
      start.token = null;
    }
    return {};
  }

  /** The limit is for an engine that accepts connections before it can respond. */
  async function engineReady(workspaceId: string): Promise<boolean> {
    if (stopped.aborted) return false;
    const client = await connect(workspaceId);
    return Boolean((await client.global.health(AbortSignal.timeout(LISTENING_WAIT_MS))).data);
  }

  async function waitForEngine(workspaceId: string, waiting: WaitingRun): Promise<boolean> {
    const { signal } = waiting;
    let pause = FIRST_PAUSE_MS;
    while (!signal.aborted && clock() < waiting.deadline) {
      if (await engineReady(workspaceId)) return true;
      await wait(pause, undefined, { signal, ref: false }).catch(() => {});
      pause = Math.min(pause * 2, LONGEST_PAUSE_MS);
    }
    return false;
  }

  async function beginWhenReady(
    start: Start,
    run: ScheduledRun,
    deadline: number,
    renewing: ReturnType<typeof renewMcpToken>,
  ) {
    const over = Promise.withResolvers<void>();
    const givenUp = new AbortController();
    const signal = AbortSignal.any([stopped, givenUp.signal]);
    let lateFailure = ENGINE_NOT_READY;
    function giveUp(failure: Failure) {
      lateFailure = failure;
      givenUp.abort();
      return over.promise;
    }
    const waiting: WaitingRun = { run, deadline, signal, giveUp };
    waitingRuns.add(waiting);
    try {
      const renewal = await firstOf(renewing, { signal }).catch(() => undefined);
      if (renewal?.failure) return await endRun(run, renewal.failure, start.span);
      const isReady = await waitForEngine(start.workspaceId, waiting);
      const waitMs = Math.max(listeningWaitMs, deadline - clock());
      const begun = isReady && (await begin(start, waitMs, waiting));
      if (!begun) await endRun(run, lateFailure, start.span);
    } catch (error) {
      await endRun(run, failed("engine_unavailable", failureMessage(error)), start.span);
    } finally {
      waitingRuns.delete(waiting);
      over.resolve();
    }
  }

  /** Makes the chat and sends the prompt. Undefined when the engine's events can't be heard. */
  async function begin(start: Start, listeningWaitMs: number, waiting?: WaitingRun) {
    if (stopped.aborted) return undefined;
    const { task, workspaceId, token, span } = start;
    const ends = waiting?.signal ?? stopped;
    const workspace = await context.resolveWorkspace(config, workspaceId);
    // The engine may hang on this project, and the other tasks that are due wait for this start.
    const isReady = await firstOf(
      Promise.resolve(context.readCurrentSettings?.(workspace)).then(() => true),
      { ms: listeningWaitMs, signal: ends },
    ).catch(() => false);
    if (!isReady) return undefined;
    const reconnect = () => connect(workspaceId);
    const client = await reconnect();
    const watch = await watchChats({ client, reconnect, listeningWaitMs, stopped: ends });
    if (!watch) return undefined;
    if (waiting) {
      // From here on only the run's own time limit ends it.
      waitingRuns.delete(waiting);
      if (clock() >= waiting.deadline) return void watch.close();
    }

    const run = waiting ? { ...waiting.run } : newRun(start);
    let isStored = waiting !== undefined;
    let active: ActiveRun | undefined;
    let failure: RunOutcome;
    try {
      run.model = await chats.modelFor(task);
      // The member may have deleted it while the engine was waited for.
      if (!store.getTask(task.id)) throw noSuchTask();
      const sessionID = await chats.create(client, task);
      run.sessionId = sessionID;
      permissions.beginRun(sessionID, runRules(task));
      // Stored at once: the windows hear of the new chat, and take it for the member's until then.
      if (isStored) store.attachChat(run);
      else store.insertRun(run);
      isStored = true;
      await chats.markRunChat(workspaceId, sessionID, true);
      if (token !== undefined)
        tokens.keep(sessionID, { token, workspaceId, allowances: runAllowancesOf(task) });
      span?.attach(sessionID);

      const parts = [{ type: "text" as const, text: task.prompt }];
      const prompt = { sessionID, parts, model: run.model, system: await chats.systemText() };
      stopped.throwIfAborted();
      active = going.follow(task, run, sessionID, watch, span);
      const isInScope = await readScope(hooks);
      if (isInScope(task) && store.getTask(task.id)) {
        const { error } = await client.session.promptAsync(prompt);
        if (error === undefined) return run;
        failure = failed("model_error", failureMessage(error));
      } else {
        // The member has signed out, or deleted the task, while the run was being started.
        failure = outOfScope;
      }
    } catch (error) {
      if (!isStored) {
        watch.close();
        await releaseChat(run);
        throw error;
      }
      failure = failed(failureCodeOf(error), failureMessage(error));
    }
    if (active) await active.end(failure);
    else {
      watch.close();
      await endRun(run, failure, span);
    }
    return store.getRun(run.id) ?? { ...run, ...failure };
  }

  return {
    /** Returns the run as it began: with its chat, waiting for the engine, or failed. */
    async startRun(task: ScheduledTask, trigger: RunTrigger, occurrence: number | null = null) {
      const span = telemetry?.startRun();
      try {
        const order = { taskId: task.id, workspaceId: null, trigger, occurrence };
        return await startTracedRun(task, order, span);
      } catch (error) {
        span?.end(failureCodeOf(error));
        throw error;
      }
    },

    /** Keeps a due time whose start threw as a failed run, since nobody else saw the error. */
    recordFailedStart({ id: taskId }: ScheduledTask, occurrence: number, error: unknown): void {
      const order = { taskId, workspaceId: null, trigger: "schedule", occurrence } as const;
      records.save(() => {
        // The task may be gone by the time that this can be written.
        if (!store.getTask(taskId) || store.hasRunFor(taskId, occurrence)) return;
        failedStart(order, failed(failureCodeOf(error), explainFailure(error)));
      });
    },

    saveAgain: records.saveAgain,

    /** Resolves when the runs that took too long have ended. */
    async expireRuns(hasSlept: boolean): Promise<void> {
      const now = clock();
      // After the clock was set back, the limits count from then.
      for (const run of waitingRuns) run.deadline = Math.min(run.deadline, now + GRACE_MS);
      const tooLate = waitingRuns.values().filter(({ deadline }) => now >= deadline);
      const failure = hasSlept ? SLEPT : ENGINE_NOT_READY;
      const ended = tooLate.map(({ giveUp }) => giveUp(failure));
      await Promise.all([going.expire(now, hasSlept), ...ended]);
    },

    /** Stops what the task has at work, before it is deleted. */
    endRunsOf: (taskId: string): Promise<void> => going.end(({ id }) => id === taskId, STOPPED),

    /** Ends the runs of whoever has signed out or left the organisation. */
    async endRunsOutOfScope(hasSignInLapsed: boolean): Promise<void> {
      // The member stopped nothing themselves, and reads here what ended their run at night.
      outOfScope = hasSignInLapsed ? SIGN_IN_LAPSED : STOPPED;
      const isInScope = await readScope(hooks);
      await going.end((task) => !isInScope(task), outOfScope);
    },
  };
}
