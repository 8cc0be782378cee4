// The tables of `runtime.sqlite`, which the local server keeps and the desktop's move fills.
import type { DatabaseSync } from "node:sqlite";
import { addMissingColumns } from "./open-runtime-file.ts";
import { createScheduledTaskTables } from "./scheduled-task-tables.ts";

// Each of these holds one JSON document for each key.
export const SETTINGS_TABLE = "ombrelay_workspace_configs";
/**
 * With another name here, an installed app would get a new, empty table and its documents would
 * stay behind in the old one.
 */
export const RUNTIME_TABLE = "runtime_opencode_configs";
export const INSTALL_RECORD_TABLE = "cloud_plugin_install_configs";

/**
 * Can run on a new database or a filled one, since it adds only what is missing and keeps the
 * rows. It must run outside a transaction: the steps that add columns begin their own, and SQLite
 * doesn't nest them.
 */
export function createRecordTables(sqlite: DatabaseSync): void {
  for (const table of [SETTINGS_TABLE, RUNTIME_TABLE, INSTALL_RECORD_TABLE])
    createJsonTable(sqlite, table);
  createWorkspaceArtifactsTable(sqlite);
  createPublishedArtifactsTable(sqlite);
  createScheduledTaskTables(sqlite);
}

/**
 * The primary key is what `upsertJsonRow` relies on: its ON CONFLICT clause needs a unique column,
 * and replaces the document of a key that is already there. NOT NULL is spelled out because SQLite
 * otherwise accepts null in a text primary key.
 */
export function createJsonTable(sqlite: DatabaseSync, table: string): void {
  sqlite.exec(`CREATE TABLE IF NOT EXISTS ${table} (
      workspace_id TEXT PRIMARY KEY NOT NULL,
      config_json TEXT NOT NULL,
      updated_at INTEGER NOT NULL
    )`);
}

/** The statement that writes a document. It takes the key, the JSON text and the time. */
export const upsertJsonRow = (
  table: string,
) => `INSERT INTO ${table} (workspace_id, config_json, updated_at) VALUES (?, ?, ?)
     ON CONFLICT (workspace_id)
     DO UPDATE SET config_json = excluded.config_json, updated_at = excluded.updated_at`;

/**
 * A path is unique only within its workspace, so the same path in two workspaces has two rows.
 */
export function createWorkspaceArtifactsTable(sqlite: DatabaseSync): void {
  sqlite.exec(`CREATE TABLE IF NOT EXISTS workspace_artifacts (
      workspace_id TEXT NOT NULL,
      path TEXT NOT NULL,
      title TEXT,
      first_presented_at INTEGER NOT NULL,
      last_presented_at INTEGER NOT NULL,
      last_session_id TEXT NOT NULL,
      count INTEGER NOT NULL DEFAULT 1,
      PRIMARY KEY (workspace_id, path)
    )`);
  // Neither column has a default, so rows from before hold null in both.
  addMissingColumns(sqlite, "workspace_artifacts", { last_turn_id: "TEXT", kind: "TEXT" });
}

/**
 * The organisation is part of the key, so one file can have a separate row for each organisation.
 */
export function createPublishedArtifactsTable(sqlite: DatabaseSync): void {
  sqlite.exec(`CREATE TABLE IF NOT EXISTS published_artifacts (
      org_id TEXT NOT NULL,
      workspace TEXT NOT NULL,
      path TEXT NOT NULL,
      artifact_id TEXT NOT NULL,
      link TEXT NOT NULL,
      version INTEGER NOT NULL,
      access TEXT NOT NULL,
      fingerprint TEXT NOT NULL,
      updated_at INTEGER NOT NULL,
      PRIMARY KEY (org_id, workspace, path)
    )`);
  // Added to new databases here as well. All three may be null, and are in rows written before
  // they existed.
  addMissingColumns(sqlite, "published_artifacts", {
    withdrawn_at: "INTEGER",
    key_path: "TEXT",
    member_id: "TEXT",
  });
}
