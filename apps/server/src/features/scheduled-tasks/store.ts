// Reads and writes scheduled tasks and their runs in the runtime database.
import type { DatabaseSync, SQLInputValue, StatementSync } from "node:sqlite";
import { createScheduledTaskTables } from "@ombrelay/foundation/database/scheduled-task-tables";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { MissedReason, ScheduledRun, ScheduledTask } from "@ombrelay/types/scheduled-tasks";
import { inTransaction, openRuntimeSqliteDatabase } from "../../core/state/runtime-database.ts";
import { APP_CLOSED_MESSAGE, type RunOutcome } from "./outcome.ts";
import { taskOf } from "./rows.ts";
import {
  createRunCache,
  HAS_OWN_CHAT,
  NEWEST_FIRST,
  type RunCache,
  readRuns,
} from "./run-cache.ts";

/** In `missed_reason`, with no `missed_at`: the latest claimed time was claimed in order to run. */
const CLAIMED_TO_RUN = "claimed_to_run";

export type TaskStore = Awaited<ReturnType<typeof openTasksDb>>;

/**
 * With a time, opening also records what an earlier launch left running or starting, since nothing
 * watches it.
 */
export async function openTasksDb(path: string, now?: number) {
  const { sqlite, close } = await openRuntimeSqliteDatabase(path);
  try {
    createScheduledTaskTables(sqlite);
    const sql = createStatements(sqlite);
    const { taskDeleted, runChanged, ...cached } = createRunCache(sql.read);
    const store = {
      ...taskStatements(sql, taskDeleted),
      ...runStatements(sql, runChanged),
      ...cached,
      close,
    };
    if (now !== undefined) {
      store.failRunningRuns(now);
      store.missInterruptedStarts();
    }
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

function taskStatements({ read, write, together }: Statements, onDeleted: RunCache["taskDeleted"]) {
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
    /** With a reason the time becomes the task's missed time; without, it is about to run. */
    claimOccurrence: (id: string, occurrence: number, missed?: MissedReason) =>
      write(
        `UPDATE scheduled_tasks SET last_claimed_occurrence = ?, missed_at = ?, missed_reason = ?
         WHERE id = ?`,
        ...[occurrence, missed ? occurrence : null, missed ?? CLAIMED_TO_RUN, id],
      ),
    /** No earlier time is due any more. */
    countDueTimesFrom: (id: string, at: number) =>
      write(
        `UPDATE scheduled_tasks SET last_claimed_occurrence = ?1, updated_at = ?1,
           missed_reason = nullif(missed_reason, ?2)
         WHERE id = ?3`,
        ...[at, CLAIMED_TO_RUN, id],
      ),
    /** A run has no record until its chat exists. If the app died before that, the time was missed. */
    missInterruptedStarts: () =>
      write(
        `UPDATE scheduled_tasks SET missed_at = last_claimed_occurrence, missed_reason = 'app_closed'
         WHERE missed_reason = ? AND NOT EXISTS (
           SELECT 1 FROM scheduled_task_runs
           WHERE task_id = scheduled_tasks.id AND occurrence = last_claimed_occurrence)`,
        CLAIMED_TO_RUN,
      ),
    /** Deletes its runs too. */
    deleteTask(id: string) {
      together(() => {
        write("DELETE FROM scheduled_task_runs WHERE task_id = ?", id);
        write("DELETE FROM scheduled_tasks WHERE id = ?", id);
      });
      onDeleted(id);
    },
    getTask: (id: string) => taskOf(read("SELECT * FROM scheduled_tasks WHERE id = ?", id)[0]),
    listTasks: () =>
      read("SELECT * FROM scheduled_tasks ORDER BY created_at DESC, rowid DESC").flatMap(
        (row) => taskOf(row) ?? [],
      ),
  };
}

function runStatements({ read, write }: Statements, onChange: RunCache["runChanged"]) {
  const runs = (where: string, ...values: SQLInputValue[]) => readRuns(read, where, ...values);
  function change(changes: string, ...values: SQLInputValue[]): void {
    const returning = `RETURNING task_id, started_at, workspace_id, session_id, ${HAS_OWN_CHAT} AS own`;
    for (const row of read(`UPDATE scheduled_task_runs SET ${changes} ${returning}`, ...values)) {
      onChange({
        taskId: String(row["task_id"]),
        startedAt: Number(row["started_at"]),
        workspaceId: textOf(row["workspace_id"]) ?? null,
        sessionId: textOf(row["session_id"]) ?? null,
        hasOwnChat: row["own"] === 1,
      });
    }
  }
  const chatOf = ({ sessionId, model }: ScheduledRun) => [
    sessionId,
    model?.providerID ?? null,
    model?.modelID ?? null,
  ];
  return {
    insertRun(run: ScheduledRun) {
      // Made while the clock was ahead, they would count as newer than this one until that date. If
      // every task is newer too, it is the present clock that is wrong.
      const madeAhead = `task_id = ?1 AND started_at > ?2
        AND (SELECT min(created_at) FROM scheduled_tasks) <= ?2`;
      for (const later of runs(madeAhead, run.taskId, run.startedAt)) {
        const earlier = "started_at = ?1, ended_at = min(ended_at, ?1) WHERE id = ?2";
        change(earlier, run.startedAt, later.id);
        onChange(later);
      }
      write(
        `INSERT INTO scheduled_task_runs (session_id, model_provider, model_id, id, task_id,
           workspace_id, occurrence, trigger, started_at, ended_at, status, failure_code, failure)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        ...chatOf(run),
        ...[run.id, run.taskId, run.workspaceId, run.occurrence, run.trigger, run.startedAt],
        ...[run.endedAt, run.status, run.failureCode, run.failure],
      );
      onChange(run);
    },
    attachChat: (run: ScheduledRun) =>
      change(
        "session_id = ?, model_provider = ?, model_id = ? WHERE id = ?",
        ...chatOf(run),
        run.id,
      ),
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
    markChatContinued: (chat: string) => change("chat_continued = 1 WHERE session_id = ?", chat),
    markChatDeleted: (chat: string) => change("chat_deleted = 1 WHERE session_id = ?", chat),
    getRun: (id: string) => runs("id = ?", id)[0],
    pageRuns: (taskId: string, limit: number, offset = 0) =>
      runs(`task_id = ? ${NEWEST_FIRST} LIMIT ? OFFSET ?`, taskId, limit, offset),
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
