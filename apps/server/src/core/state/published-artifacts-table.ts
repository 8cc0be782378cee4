// The table behind published-artifacts.ts, and its statements.
import type { ServerConfig } from "../config/server-config.ts";
import {
  addMissingColumns,
  openOnce,
  openRuntimeSqliteDatabase,
  runtimeDbPath,
} from "./runtime-database.ts";

const stores = new Map<string, ReturnType<typeof openTable>>();

export const publishedTable = (config: ServerConfig) =>
  openOnce(stores, runtimeDbPath(config), openTable);

const IN_FOLDER = `SELECT path, artifact_id AS id, link, version, access, fingerprint,
  updated_at AS updatedAt, withdrawn_at AS withdrawnAt
  FROM published_artifacts WHERE org_id = ? AND workspace = ?`;

async function openTable(path: string) {
  const { sqlite } = await openRuntimeSqliteDatabase(
    path,
    `CREATE TABLE IF NOT EXISTS published_artifacts (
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
    )`,
  );
  addMissingColumns(sqlite, "published_artifacts", { withdrawn_at: "INTEGER" });
  return {
    readLive: sqlite.prepare(`${IN_FOLDER} AND path = ? AND withdrawn_at IS NULL`),
    listLive: sqlite.prepare(`${IN_FOLDER} AND withdrawn_at IS NULL`),
    list: sqlite.prepare(IN_FOLDER),
    write: sqlite.prepare(
      `INSERT OR REPLACE INTO published_artifacts
         (org_id, workspace, path, artifact_id, link, version, access, fingerprint, updated_at)
       VALUES ($organisation, $workspace, $relativePath, $id, $link, $version, $access, $fingerprint, $now)`,
    ),
    markWithdrawn: sqlite.prepare(
      "UPDATE published_artifacts SET withdrawn_at = ? WHERE artifact_id = ?",
    ),
    forget: sqlite.prepare("DELETE FROM published_artifacts WHERE workspace = ?"),
  };
}
