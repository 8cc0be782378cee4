// Reads and copies rows of databases whose tables and columns may be those of any older version.
import { DatabaseSync, type SQLInputValue } from "node:sqlite";
import { RUNTIME_DB_USER_VERSION } from "@ombrelay/foundation/database/open-runtime-file";
import { upsertJsonRow } from "@ombrelay/foundation/database/tables";
import { parseJsonObject } from "@ombrelay/foundation/files/json-object";
import type { MoveStepContext } from "../step.ts";

export type Row = Record<string, SQLInputValue>;

export const NEWER_FORMAT = "made by a newer version of the app than this one knows, left out";

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;

/** None when the table is missing. */
export const columnsOf = (database: DatabaseSync, table: string) =>
  database
    .prepare("SELECT name FROM pragma_table_info(?)")
    .all(table)
    .map(({ name }) => String(name));

export const hasTable = (database: DatabaseSync, table: string) =>
  columnsOf(database, table).length > 0;

export const openOldRuntimeDatabase = async ({ old, stageCopy }: MoveStepContext) =>
  new DatabaseSync(await stageCopy(old.server.runtimeDb));

/** Only the other edition can be newer: the older layout was last written before this format. */
export const isTooNew = ({ copy }: MoveStepContext, database: DatabaseSync) =>
  copy &&
  Number(database.prepare("PRAGMA user_version").get()?.user_version) > RUNTIME_DB_USER_VERSION;

/** The object in a row of a table of JSON documents; undefined when any of that is missing. */
export function readDocument(database: DatabaseSync, table: string, key: string) {
  if (!hasTable(database, table)) return undefined;
  const sql = `SELECT config_json FROM ${quoted(table)} WHERE workspace_id = ?`;
  return parseJsonObject(database.prepare(sql).get(key)?.config_json);
}

export function writeDocument(database: DatabaseSync, table: string, key: string, value: object) {
  database.prepare(upsertJsonRow(table)).run(key, JSON.stringify(value), Date.now());
}

/** Adds the rows that `choose` returns, in the columns that both tables have, and replaces none. */
export function copyRows(
  from: DatabaseSync,
  to: DatabaseSync,
  table: string,
  choose: (row: Row) => Row | false = (row) => row,
): { copied: number; missing: boolean } {
  const oldColumns = columnsOf(from, table);
  const columns = columnsOf(to, table).filter((name) => oldColumns.includes(name));
  if (columns.length === 0) return { copied: 0, missing: oldColumns.length === 0 };
  const names = columns.map(quoted).join(", ");
  const marks = columns.map(() => "?").join(", ");
  const insert = to.prepare(`INSERT OR IGNORE INTO ${quoted(table)} (${names}) VALUES (${marks})`);
  let copied = 0;
  for (const read of from.prepare(`SELECT ${names} FROM ${quoted(table)}`).all()) {
    const row = choose(read);
    if (row) copied += Number(insert.run(...columns.map((name) => row[name] ?? null)).changes);
  }
  return { copied, missing: false };
}
