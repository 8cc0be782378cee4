// Opens `runtime.sqlite`, for the local server and for the desktop's move of older data.
import { chmodSync, closeSync, mkdirSync, openSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as wait } from "node:timers/promises";
import { DRIVE_FAILS_MESSAGE } from "../files/disk-full.ts";
import { errorCodeOf, fieldOf } from "../values/errors.ts";
import { steadyNow } from "../values/steady-clock.ts";
import { assertDatabaseIsOpen, warnOfEmptyDatabase } from "./closed-database.ts";

/** The file's format. A higher number was written by a newer version of the app. */
export const RUNTIME_DB_USER_VERSION = 1;

export const BUSY_TIMEOUT_MS = 5000;

/** Opens the file, which is made when it is missing. */
export async function openRuntimeFile(path: string): Promise<DatabaseSync> {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  makePrivate(path);
  assertDatabaseIsOpen(path);
  let sqlite: DatabaseSync | undefined;
  try {
    sqlite = new DatabaseSync(path, { timeout: BUSY_TIMEOUT_MS });
    await useWriteAheadLog(sqlite);
    checkFormat(path, sqlite);
    // Or the key of a removed connector, and the token of a member who has left, would stay in the file.
    sqlite.exec("PRAGMA secure_delete = ON");
    return sqlite;
  } catch (error) {
    sqlite?.close();
    throw explainDatabaseFailure(path, error);
  }
}

/**
 * Says which file an SQLite error is about, and what to do; any other error is returned as it is.
 * Most damage only shows when the damaged part is read, long after the file was opened.
 */
export function explainDatabaseFailure(path: string, error: unknown): unknown {
  const advice = ADVICE.get(sqliteCodeOf(error));
  if (!advice) return error;
  return new DatabaseFailure(`The app can't use its database ${path}. ${advice}`, { cause: error });
}

/** Its message is for the member, who alone can mend it. */
export class DatabaseFailure extends Error {}

/** Node gives the extended code, whose lowest byte is the plain one. */
const sqliteCodeOf = (error: unknown) => Number(fieldOf(error, "errcode") ?? 0) & 0xff;

const NOT_ALLOWED = "Check that the file and its folder are yours and that you may write to both.";
const DAMAGED =
  "The file is damaged: restore it from a backup, or move it away to start with new settings.";

/** By SQLite's code. Its own messages don't say which file is meant. */
const ADVICE = new Map<number, string>([
  [8, NOT_ALLOWED], // read-only
  [14, NOT_ALLOWED], // can't be opened
  [10, DRIVE_FAILS_MESSAGE],
  [11, DAMAGED],
  [26, DAMAGED], // not a database
]);

/**
 * Creates an empty file that only this user can read, or restricts an existing one. An existing
 * file must not be opened for this: closing it again would drop the locks that SQLite holds on it
 * for this process's other connections.
 */
function makePrivate(path: string) {
  try {
    closeSync(openSync(path, "wx", 0o600));
  } catch (error) {
    if (errorCodeOf(error) !== "EEXIST") throw error;
    warnOfEmptyDatabase(path);
    try {
      chmodSync(path, 0o600);
    } catch {
      // Some file systems don't support permissions.
    }
  }
}

const SQLITE_BUSY = 5;

async function useWriteAheadLog(sqlite: DatabaseSync) {
  const giveUpAt = steadyNow() + BUSY_TIMEOUT_MS;
  for (;;) {
    try {
      sqlite.exec("PRAGMA journal_mode = WAL");
      return;
    } catch (error) {
      // When two servers change a new file's journal mode at once, SQLite fails one without the
      // busy wait.
      if (sqliteCodeOf(error) !== SQLITE_BUSY || steadyNow() > giveUpAt) throw error;
    }
    await wait(10);
  }
}

function checkFormat(path: string, sqlite: DatabaseSync) {
  const format = Number(sqlite.prepare("PRAGMA user_version").get()?.user_version);
  if (format === 0) sqlite.exec(`PRAGMA user_version = ${RUNTIME_DB_USER_VERSION}`);
  if (format > RUNTIME_DB_USER_VERSION) {
    console.warn(
      `[runtime-db] ${path} was made by a newer Brivane Plenvo (format ${format}, this one knows ${RUNTIME_DB_USER_VERSION})`,
    );
  }
}

/** Runs the work in a transaction: no other connection writes between its reads and writes. */
export function inTransaction<Result>(sqlite: DatabaseSync, work: () => Result): Result {
  // IMMEDIATE, since taking the write lock at the first write fails if another connection wrote
  // meanwhile.
  sqlite.exec("BEGIN IMMEDIATE");
  try {
    const result = work();
    sqlite.exec("COMMIT");
    return result;
  } catch (error) {
    if (sqlite.isTransaction) sqlite.exec("ROLLBACK");
    throw error;
  }
}

/** Gives a table the columns, with their types, that were added after its first release. */
export function addMissingColumns(
  sqlite: DatabaseSync,
  table: string,
  columns: Record<string, string>,
): void {
  inTransaction(sqlite, () => {
    const present = sqlite.prepare(`PRAGMA table_info(${table})`).all();
    for (const [column, type] of Object.entries(columns)) {
      if (present.some(({ name }) => name === column)) continue;
      sqlite.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${type}`);
    }
  });
}
