// The tables of scheduled tasks and their runs. The desktop's move of older data creates them too.
import type { DatabaseSync } from "node:sqlite";
import { addMissingColumns } from "./open-runtime-file.ts";

/**
 * Each statement does nothing when its table or index exists, so a column that is added only here
 * never reaches an installed app. The unique index allows one run for each task and occurrence: a
 * second insert for the same pair fails. Runs without an occurrence are outside it, so a task can
 * have many of those.
 */
const TABLES = `
  CREATE TABLE IF NOT EXISTS scheduled_tasks (
    id TEXT PRIMARY KEY,
    org_id TEXT NOT NULL,
    member_id TEXT NOT NULL,
    name TEXT NOT NULL,
    prompt TEXT NOT NULL,
    folder TEXT,
    model_provider TEXT NOT NULL,
    model_id TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER,
    schedule TEXT,
    enabled INTEGER NOT NULL DEFAULT 1,
    allow_everything INTEGER NOT NULL DEFAULT 0,
    allowed_permissions TEXT NOT NULL DEFAULT '[]',
    notify_on_complete INTEGER NOT NULL DEFAULT 1,
    missed_at INTEGER,
    missed_reason TEXT,
    last_claimed_occurrence INTEGER
  );
  CREATE TABLE IF NOT EXISTS scheduled_task_runs (
    id TEXT PRIMARY KEY,
    task_id TEXT NOT NULL,
    workspace_id TEXT,
    session_id TEXT,
    occurrence INTEGER,
    trigger TEXT NOT NULL DEFAULT 'run_now',
    started_at INTEGER NOT NULL,
    ended_at INTEGER,
    status TEXT NOT NULL,
    failure_code TEXT,
    failure TEXT,
    model_provider TEXT,
    model_id TEXT,
    needed TEXT,
    seen_at INTEGER,
    chat_deleted INTEGER NOT NULL DEFAULT 0
  );
  CREATE INDEX IF NOT EXISTS scheduled_task_runs_by_task
    ON scheduled_task_runs (task_id, started_at);
  CREATE UNIQUE INDEX IF NOT EXISTS scheduled_task_runs_one_per_occurrence
    ON scheduled_task_runs (task_id, occurrence) WHERE occurrence IS NOT NULL;
`;

/** Creates whatever is missing of the two tables, their indexes and their later columns. */
export function createScheduledTaskTables(sqlite: DatabaseSync): void {
  sqlite.exec(TABLES);
  // New databases have this column from the statement above and skip it; older ones get it, with 1
  // in their existing rows. The call begins a transaction of its own, so the caller must not have
  // one open.
  addMissingColumns(sqlite, "scheduled_tasks", {
    notify_on_complete: "INTEGER NOT NULL DEFAULT 1",
  });
  // This column comes from here alone, in new databases too. SQLite adds a NOT NULL column only
  // with a default that isn't null.
  addMissingColumns(sqlite, "scheduled_task_runs", {
    chat_continued: "INTEGER NOT NULL DEFAULT 0",
  });
}
