// `runtime.sqlite`: one file for the server's own state, in which every store keeps its tables.
import { chmodSync, closeSync, mkdirSync, openSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as wait } from "node:timers/promises";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import type { ServerConfig } from "../config/server-config.ts";

/** The key of the app's own row in tables that were once keyed by workspace. */
export const APP_RECORD_ID = "__ombrelay_app__";

/** The file's format. A higher number was written by a newer version of the app. */
export const RUNTIME_DB_USER_VERSION = 1;

const BUSY_TIMEOUT_MS = 5000;

const paths = new WeakMap<object, string>();

/** Cached for each server, since computing the folder layout takes longer than reading a row. */
export function runtimeDbPath(config: Pick<ServerConfig, "configPath">): string {
  const known = paths.get(config);
  if (known) return known;
  const path = serverRoots({ configPath: config.configPath }).server.runtimeDb;
  paths.set(config, path);
  return path;
}

/** Where files made from the database lie. */
export const runtimeStorageDir = (config: Pick<ServerConfig, "configPath">): string =>
  dirname(runtimeDbPath(config));

export type RuntimeSqliteDatabase = {
  readonly path: string;
  readonly sqlite: DatabaseSync;
  /** Ends the connection and its prepared statements; a second call does nothing. */
  close(): void;
};

const connections = new Set<RuntimeSqliteDatabase>();

/** Opens the file, made when missing, and runs the SQL that creates the caller's tables. */
export async function openRuntimeSqliteDatabase(
  path: string,
  createTables = "",
): Promise<RuntimeSqliteDatabase> {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  makePrivate(path);
  const sqlite = new DatabaseSync(path);
  const database: RuntimeSqliteDatabase = {
    path,
    sqlite,
    close() {
      if (connections.delete(database)) sqlite.close();
    },
  };
  connections.add(database);
  try {
    sqlite.exec(`PRAGMA busy_timeout = ${BUSY_TIMEOUT_MS}`);
    await useWriteAheadLog(sqlite);
    checkFormat(database);
    // The sidebar's chat groups of earlier versions: projects hold the chats now.
    sqlite.exec("DROP TABLE IF EXISTS session_group_states");
    sqlite.exec(createTables);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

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
    try {
      chmodSync(path, 0o600);
    } catch {
      // Some file systems don't support permissions.
    }
  }
}

const SQLITE_BUSY = 5;

async function useWriteAheadLog(sqlite: DatabaseSync) {
  const giveUpAt = Date.now() + BUSY_TIMEOUT_MS;
  for (;;) {
    try {
      sqlite.exec("PRAGMA journal_mode = WAL");
      return;
    } catch (error) {
      // When two servers change a new file's journal mode at once, SQLite fails one without the
      // busy wait.
      const isBusy = (error as { errcode?: number }).errcode === SQLITE_BUSY;
      if (!isBusy || Date.now() > giveUpAt) throw error;
    }
    await wait(10);
  }
}

function checkFormat({ path, sqlite }: RuntimeSqliteDatabase) {
  const format = Number(sqlite.prepare("PRAGMA user_version").get()?.user_version);
  if (format === 0) sqlite.exec(`PRAGMA user_version = ${RUNTIME_DB_USER_VERSION}`);
  if (format > RUNTIME_DB_USER_VERSION) {
    console.warn(
      `[runtime-db] ${path} was made by a newer Brivane Plenvo (format ${format}, this one knows ${RUNTIME_DB_USER_VERSION})`,
    );
  }
}

/** Runs the work in a transaction: no other connection writes between its reads and writes. */
export function inOneStep<Result>(sqlite: DatabaseSync, work: () => Result): Result {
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
  inOneStep(sqlite, () => {
    const present = sqlite.prepare(`PRAGMA table_info(${table})`).all();
    for (const [column, type] of Object.entries(columns)) {
      if (present.some(({ name }) => name === column)) continue;
      sqlite.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${type}`);
    }
  });
}

type StoreCache<Store> = Map<string, Promise<Store>>;

const caches = new Set<StoreCache<unknown>>();

/** Opens the file once for a store. After a failure, the next call tries again. */
export function openOnce<Store>(
  cache: StoreCache<Store>,
  path: string,
  open: (path: string) => Promise<Store>,
): Promise<Store> {
  const known = cache.get(path);
  if (known) return known;
  caches.add(cache);
  const opening = open(path);
  cache.set(path, opening);
  opening.catch(() => {
    if (cache.get(path) === opening) cache.delete(path);
  });
  return opening;
}

/** Closes every database in the folder, so that it can be removed. The next use reopens it. */
export function closeRuntimeDatabasesUnder(folder: string): void {
  for (const cache of caches) {
    for (const path of cache.keys()) if (isOrLiesIn(folder, path)) cache.delete(path);
  }
  for (const database of connections) if (isOrLiesIn(folder, database.path)) database.close();
}
