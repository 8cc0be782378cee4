// Reads and writes scheduled tasks and their runs in the runtime database.
import type { DatabaseSync, SQLInputValue, StatementSync } from "node:sqlite";
import { createScheduledTaskTables } from "@ombrelay/foundation/database/scheduled-task-tables";
import type { MissedReason, ScheduledRun, ScheduledTask } from "@ombrelay/types/scheduled-tasks";
import { inTransaction, openRuntimeSqliteDatabase } from "../../core/state/runtime-database.ts";
import { APP_CLOSED_MESSAGE, type RunOutcome } from "./outcome.ts";
import { runOf, taskOf } from "./rows.ts";
import { createRunCache, type RunCache } from "./run-cache.ts";

/** How far ahead a stored time may lie, since clocks are put right by a little now and then. */
const CLOCK_SLACK_MS = 5 * 60_000;

export type TaskStore = Awaited<ReturnType<typeof openTasksDb>>;

/** With a time, opening also ends the runs that an earlier launch left, since nothing watches them. */
export async function openTasksDb(path: string, now?: number) {
  const { sqlite, close } = await openRuntimeSqliteDatabase(path);
  try {
    createScheduledTaskTables(sqlite);
    const sql = createStatements(sqlite);
    const cache = createRunCache(sql.read);
    const store = {
      ...taskStatements(sql, cache),
      ...runStatements(sql, cache),
      runsOf: cache.runsOf,
      runChatsIn: cache.runChatsIn,
      close,
    };
    if (now !== undefined) store.failRunningRuns(now);
    return store;
  } catch (error) {
    close();
    throw error;
  }
}

type Statements = ReturnType<typeof createStatements>;

/** Prepares each statement once, at its first use. */
function createStatements(sqlite: DatabaseSync) {
  const prepared = new Map<string, StatementSync>();
  const statementOf = (text: string) => {
    const statement = prepared.get(text) ?? sqlite.prepare(text);
    prepared.set(text, statement);
    return statement;
  };
  return {
    read: (text: string, ...values: SQLInputValue[]) => statementOf(text).all(...values),
    write: (text: string, ...values: SQLInputValue[]) => void statementOf(text).run(...values),
    together: (writes: () => void) => inTransaction(sqlite, writes),
  };
}

function taskStatements({ read, write, together }: Statements, cache: RunCache) {
  /** The columns that the member can edit, in the order of both statements below. */
  const edited = (task: ScheduledTask) => [
    task.name,
    task.prompt,
    task.folder,
    task.model.providerID,
    task.model.modelID,
    task.schedule && JSON.stringify(task.schedule),
    Number(task.enabled),
    Number(task.allowEverything),
    JSON.stringify(task.allowedPermissions),
    Number(task.notifyOnComplete),
    task.updatedAt,
  ];
  return {
    insertTask: (task: ScheduledTask) =>
      write(
        `INSERT INTO scheduled_tasks (name, prompt, folder, model_provider, model_id, schedule,
           enabled, allow_everything, allowed_permissions, notify_on_complete, updated_at,
           id, org_id, member_id, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        ...edited(task),
        ...[task.id, task.organisation, task.memberId, task.createdAt],
      ),
    /**
     * One statement, so that a crash can't leave half an edit. A task without a schedule may have one of a
     * newer version, which that one finds again.
     */
    updateTask: (task: ScheduledTask) =>
      write(
        `UPDATE scheduled_tasks SET name = ?, prompt = ?, folder = ?, model_provider = ?,
           model_id = ?, schedule = coalesce(?, schedule), enabled = ?, allow_everything = ?, allowed_permissions = ?,
           notify_on_complete = ?, updated_at = ?
         WHERE id = ?`,
        ...edited(task),
        task.id,
      ),
    clearMissed: (id: string) =>
      write("UPDATE scheduled_tasks SET missed_at = NULL, missed_reason = NULL WHERE id = ?", id),
    /** With a reason, the time becomes the task's missed time. */
    claimOccurrence: (id: string, occurrence: number, missed: MissedReason | null = null) =>
      write(
        `UPDATE scheduled_tasks SET last_claimed_occurrence = ?, missed_at = ?, missed_reason = ?
         WHERE id = ?`,
        ...[occurrence, missed && occurrence, missed, id],
      ),
    /**
     * What was stored while the clock was ahead becomes now. Until that date, it would keep the tasks
     * from running, and the runs from ending.
     */
    correctTimesAhead(now: number) {
      const latest = now + CLOCK_SLACK_MS;
      write(
        `UPDATE scheduled_tasks SET updated_at = ?1, last_claimed_occurrence = ?1
         WHERE max(coalesce(updated_at, created_at), coalesce(last_claimed_occurrence, 0)) > ?2`,
        ...[now, latest],
      );
      // With the tasks' ids, the index finds them.
      write(
        `UPDATE scheduled_task_runs SET started_at = ?1
         WHERE task_id IN (SELECT id FROM scheduled_tasks) AND started_at > ?2 AND status = 'running'`,
        ...[now, latest],
      );
    },
    /** Deletes its runs too. */
    deleteTask(id: string) {
      together(() => {
        write("DELETE FROM scheduled_task_runs WHERE task_id = ?", id);
        write("DELETE FROM scheduled_tasks WHERE id = ?", id);
      });
      cache.taskDeleted(id);
    },
    getTask: (id: string) => taskOf(read("SELECT * FROM scheduled_tasks WHERE id = ?", id)[0]),
    listTasks: () =>
      read("SELECT * FROM scheduled_tasks ORDER BY created_at DESC, rowid DESC").flatMap(
        (row) => taskOf(row) ?? [],
      ),
  };
}

function runStatements({ read, write, together }: Statements, cache: RunCache) {
  const runs = (where: string, ...values: SQLInputValue[]) =>
    read(`SELECT * FROM scheduled_task_runs WHERE ${where}`, ...values).flatMap(
      (row) => runOf(row) ?? [],
    );
  function change(changes: string, ...values: SQLInputValue[]): void {
    const sql = `UPDATE scheduled_task_runs SET ${changes} RETURNING task_id, rowid AS position`;
    for (const { task_id: task, position } of read(sql, ...values)) {
      cache.runChanged(String(task), Number(position));
    }
  }
  return {
    /** A run answers its task's missed time, while Run again only repeats an earlier run. */
    insertRun(run: ScheduledRun) {
      // Its due time is claimed with it, so that a crash or a full disk can't lose the time.
      together(() => {
        if (run.trigger !== "run_again") {
          write(
            `UPDATE scheduled_tasks SET missed_at = NULL, missed_reason = NULL,
               last_claimed_occurrence = coalesce(?, last_claimed_occurrence)
             WHERE id = ?`,
            ...[run.occurrence, run.taskId],
          );
        }
        write(
          `INSERT INTO scheduled_task_runs
             (id, task_id, workspace_id, occurrence, trigger, started_at, ended_at, status)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
          ...[run.id, run.taskId, run.workspaceId, run.occurrence, run.trigger],
          ...[run.startedAt, run.endedAt, run.status],
        );
      });
    },
    attachChat(run: ScheduledRun) {
      const { id, sessionId, model } = run;
      change(
        "session_id = ?, model_provider = ?, model_id = ? WHERE id = ?",
        ...[sessionId, model?.providerID ?? null, model?.modelID ?? null, id],
      );
      cache.chatMade(run);
    },
    /** A run ends once: one that has ended already is left as it is. */
    endRun(id: string, outcome: RunOutcome, at: number) {
      const failure = "failure" in outcome ? [outcome.failureCode, outcome.failure] : [null, null];
      const needed = "needed" in outcome ? JSON.stringify(outcome.needed) : null;
      change(
        `status = ?, ended_at = ?, failure_code = ?, failure = ?, needed = ?
         WHERE id = ? AND status = 'running'`,
        ...[outcome.status, at, ...failure, needed, id],
      );
    },
    failRunningRuns: (at: number) =>
      change(
        `status = 'failed', ended_at = ?, failure_code = 'app_closed', failure = ?
         WHERE status = 'running'`,
        at,
        APP_CLOSED_MESSAGE,
      ),
    /** What these runs asked for can't be allowed any more. */
    forgetNeeded(isGone: (permission: string) => boolean) {
      for (const { id, needed } of runs("needed IS NOT NULL")) {
        if (needed && isGone(needed.permission)) change("needed = NULL WHERE id = ?", id);
      }
    },
    markSeen: (id: string, at: number) =>
      change("seen_at = ? WHERE id = ? AND seen_at IS NULL", at, id),
    markChatContinued(chat: string) {
      change("chat_continued = 1 WHERE session_id = ?", chat);
      cache.chatLeft(chat);
    },
    markChatDeleted(chat: string) {
      change("chat_deleted = 1 WHERE session_id = ?", chat);
      cache.chatLeft(chat);
    },
    getRun: (id: string) => runs("id = ?", id)[0],
    /** The newest first, whatever the clock said when they began. */
    pageRuns: (taskId: string, limit: number, offset = 0) =>
      runs("task_id = ? ORDER BY rowid DESC LIMIT ? OFFSET ?", taskId, limit, offset),
    countRuns: (taskId: string) =>
      Number(
        read("SELECT count(*) AS total FROM scheduled_task_runs WHERE task_id = ?", taskId)[0]
          ?.total,
      ),
    hasRunningRun: (taskId: string) =>
      runs("task_id = ? AND status = 'running'", taskId).length > 0,
    hasRunFor: (taskId: string, occurrence: number) =>
      runs("task_id = ? AND occurrence = ?", taskId, occurrence).length > 0,
  };
}
