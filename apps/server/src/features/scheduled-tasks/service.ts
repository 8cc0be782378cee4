// The scheduled tasks of one server run: opens their store, checks their schedules, and stops.
import { setMaxListeners } from "node:events";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { steadyNowWithSleep } from "@ombrelay/foundation/values/steady-clock";
import { wasToolOf } from "@ombrelay/types/mcp-tool-names";
import { addedFoldersFile } from "../../core/added-folders/engine-rules.ts";
import { clearScheduledMarks } from "../../core/added-folders/record.ts";
import { onMcpServersChange } from "../../core/state/engine-record.ts";
import { runtimeDbPath } from "../../core/state/runtime-database.ts";
import { createDueTimes } from "./due-times.ts";
import { logFailure, type ScheduledTaskNeeds } from "./needs.ts";
import type { TaskOperations } from "./operations.ts";
import { createRunTokens } from "./run-tokens.ts";
import { createScheduler } from "./scheduler.ts";
import { openTasksDb } from "./store.ts";

const CHECK_EVERY_MS = 30_000;

export type ScheduledTasks = ReturnType<typeof createScheduledTasks>;

export function createScheduledTasks(needs: ScheduledTaskNeeds) {
  const { config, clock, hooks } = needs;
  const stopping = new AbortController();
  const stopped = stopping.signal;
  setMaxListeners(0, stopped); // every active run listens
  const connect = async (workspaceId: string) =>
    needs.createWorkspaceOpencodeClient(config, await needs.resolveWorkspace(config, workspaceId));
  const tokens = createRunTokens({ clock, hooks, connect });
  const dueTimes = createDueTimes();
  const checks = createJobQueue();
  const unfinished = new Set<Promise<unknown>>();
  let opening: ReturnType<typeof open> | undefined;
  let timer: NodeJS.Timeout | undefined;
  let stopFollowing: (() => void) | undefined;
  /** Another server has run the tasks, and may leave runs behind when it ends. */
  let wasTaken = false;

  async function areTasksTaken(): Promise<boolean> {
    const isTaken = (await needs.areTasksTaken?.()) ?? false;
    wasTaken ||= isTaken;
    return isTaken;
  }

  function hold<Result>(work: Promise<Result>): Promise<Result> {
    const release = () => unfinished.delete(work);
    unfinished.add(work);
    work.then(release, release);
    return work;
  }

  async function open() {
    const isTaken = await areTasksTaken();
    const store = await openTasksDb(runtimeDbPath(config), isTaken ? undefined : clock());
    // The member may go on with the chat of a run that the app's end cut off.
    const unmarked = isTaken ? undefined : clearScheduledMarks(addedFoldersFile(config));
    await unmarked?.catch((error) => logFailure("take the marks off earlier runs' chats", error));
    const context = { ...needs, store, stopped, connect, hold };
    async function loadExecutor() {
      const { createExecutor } = await import("./executor.ts");
      return () => createExecutor(context, tokens);
    }
    return { store, context, scheduler: createScheduler({ ...context, dueTimes, loadExecutor }) };
  }

  /** Opens the store at its first use. After a failure, the next use tries again. */
  function opened() {
    opening ??= open().catch((error) => {
      opening = undefined;
      throw error;
    });
    return opening;
  }

  let lastWake = steadyNowWithSleep();

  /** Resolves when the scheduler has looked for due tasks. Never rejects. */
  function wake(): Promise<void> {
    const now = steadyNowWithSleep();
    // While the computer sleeps, the timer stands still.
    const hasSlept = now - lastWake > 2 * CHECK_EVERY_MS;
    lastWake = now;
    const checked = checks.run(async () => {
      if (stopped.aborted || (await areTasksTaken())) return;
      const { store, scheduler } = await opened();
      if (wasTaken) store.failRunningRuns(clock());
      wasTaken = false;
      await scheduler.checkSchedules(hasSlept);
    });
    return hold(checked).catch((error) => logFailure("check schedules", error));
  }

  /** The next connector of that name may be another program. */
  async function forgetConnectors(names: readonly string[]): Promise<void> {
    const { store } = await opened();
    const isGone = (permission: string) => names.some((name) => wasToolOf(name, permission));
    store.forgetNeeded(isGone);
    for (const task of store.listTasks()) {
      const kept = task.allowedPermissions.filter(({ permission }) => !isGone(permission));
      if (kept.length === task.allowedPermissions.length) continue;
      store.updateTask({ ...task, allowedPermissions: kept });
    }
  }

  async function closeWhenIdle(close: () => void): Promise<void> {
    do await Promise.allSettled(unfinished);
    while (unfinished.size > 0);
    close();
  }

  return {
    wake,

    async start(): Promise<void> {
      // Before the store is opened: each check tries again to open one that can't be.
      timer ??= setInterval(wake, CHECK_EVERY_MS).unref();
      stopFollowing ??= onMcpServersChange(async (changed, { removed, replaced }) => {
        const gone = [...removed, ...replaced];
        if (changed !== config || gone.length === 0) return;
        await hold(forgetConnectors(gone)).catch((error) =>
          logFailure("drop what tasks were allowed of a removed connector", error),
        );
      });
      await opened();
      void wake();
    },

    /** The active runs are recorded as ended by the app's closing. Nothing here waits for the engine. */
    async stop(): Promise<void> {
      if (stopped.aborted) return;
      stopping.abort();
      clearInterval(timer);
      stopFollowing?.();
      try {
        const store = (await opening)?.store;
        if (!store) return;
        const isTaken = await areTasksTaken();
        void closeWhenIdle(store.close);
        if (!isTaken) store.failRunningRuns(clock());
      } catch (error) {
        logFailure("record how a run ended", error);
      }
    },

    /** Does something for the member: `tasks.use((tasks) => tasks.list())`. */
    use<Result>(work: (operations: TaskOperations) => Promise<Result>): Promise<Result> {
      const loaded = Promise.all([opened(), import("./operations.ts")]);
      return hold(
        loaded.then(([{ context, scheduler }, { createOperations }]) =>
          work(createOperations(context, { dueTimes, scheduler, wake })),
        ),
      );
    },

    /** Call it when the member or their organisation may have changed. Never rejects. */
    memberChanged: (hasSignInLapsed = false): Promise<void> =>
      hold(
        Promise.resolve(opening).then((open) => open?.scheduler.endRunsOutOfScope(hasSignInLapsed)),
      ).catch((error) => logFailure("end the runs of a member who left", error)),

    unattendedToken: tokens.unattendedToken,

    /** The chats that only runs wrote in, whoever was signed in then. */
    runChats: async (workspaceId: string): Promise<ReadonlySet<string>> =>
      (await opened()).store.runChatsIn(workspaceId),

    /** From now on the chat is an ordinary one. Never rejects: the message was sent. */
    chatContinued: (workspaceId: string, chat: string): Promise<void> =>
      opened()
        .then(({ store }) => {
          if (store.runChatsIn(workspaceId).has(chat)) store.markChatContinued(chat);
        })
        .catch((error) => logFailure("mark the run of a continued chat", error)),

    /** The run stays in its task's history. Never rejects: the chat is gone either way. */
    chatDeleted: (chat: string): Promise<void> =>
      opened()
        .then(({ store }) => store.markChatDeleted(chat))
        .catch((error) => logFailure("mark the runs of a deleted chat", error)),
  };
}
