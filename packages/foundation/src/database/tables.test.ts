/*
 * Compares the columns of an upgraded database with those of a new one. Both go through
 * `createRecordTables`; the first starts with the tables as they were first released, so a column
 * that is only in a CREATE TABLE statement is missing there and the test fails.
 */
import assert from "node:assert/strict";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { createRecordTables } from "./tables.ts";

/** Installed apps have at least these columns, so this list stays as it is. */
const FIRST_RELEASE = {
  workspace_artifacts:
    "workspace_id, path, title, first_presented_at, last_presented_at, last_session_id, count",
  published_artifacts:
    "org_id, workspace, path, artifact_id, link, version, access, fingerprint, updated_at",
  scheduled_tasks: `id, org_id, member_id, name, prompt, folder, model_provider, model_id, created_at,
    updated_at, schedule, enabled, allow_everything, allowed_permissions, missed_at, missed_reason,
    last_claimed_occurrence`,
  scheduled_task_runs: `id, task_id, workspace_id, session_id, occurrence, trigger, started_at, ended_at,
    status, failure_code, failure, model_provider, model_id, needed, seen_at, chat_deleted`,
};

/** By table, in the database of an app that had these tables before. */
function columnsAfter(tables: object) {
  const sqlite = new DatabaseSync(":memory:");
  for (const [table, columns] of Object.entries(tables)) {
    // Types and keys are left out, as only the column names are compared.
    sqlite.exec(`CREATE TABLE ${table} (${columns})`);
  }
  createRecordTables(sqlite);
  // The table's name is bound twice: as the prefix of the result, such as "scheduled_tasks.id",
  // and as the table to look up.
  const columns = sqlite.prepare("SELECT ? || '.' || name AS column FROM pragma_table_info(?)");
  const tablesAndColumns = Object.keys(FIRST_RELEASE).flatMap((table) => columns.all(table, table));
  // Sorted, because an added column comes last in an old table but may stand in the middle of a
  // new one.
  return tablesAndColumns.map(({ column }) => column).sort();
}

test("the tables of an installed app get every later column", () => {
  const hint = "Add a new column with addMissingColumns: installed apps have the table already.";
  assert.deepEqual(columnsAfter(FIRST_RELEASE), columnsAfter({}), hint);
});
