// `runtime.sqlite`: one file for the server's own state, in which every store keeps its tables.
import { dirname } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { openRuntimeFile } from "@ombrelay/foundation/database/open-runtime-file";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import type { ServerConfig } from "../config/server-config.ts";

export {
  DatabaseFailure,
  explainDatabaseFailure,
  inTransaction,
} from "@ombrelay/foundation/database/open-runtime-file";
export { APP_RECORD_ID } from "@ombrelay/foundation/database/row-keys";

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

// Until the last connection ends, the newest changes lie in a second file, which a member who backs up
// or restores the database by itself would miss.
process.on("exit", () => {
  for (const database of connections) database.close();
});

/** Opens the file, made when missing, and runs the SQL that creates the caller's tables. */
export async function openRuntimeSqliteDatabase(
  path: string,
  createTables = "",
): Promise<RuntimeSqliteDatabase> {
  const sqlite = await openRuntimeFile(path);
  const database: RuntimeSqliteDatabase = {
    path,
    sqlite,
    close() {
      if (connections.delete(database)) sqlite.close();
    },
  };
  connections.add(database);
  try {
    // The sidebar's chat groups of earlier versions: projects hold the chats now.
    sqlite.exec("DROP TABLE IF EXISTS session_group_states");
    sqlite.exec(createTables);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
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
