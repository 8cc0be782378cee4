// The table behind published-artifacts.ts, and its statements.
import { createPublishedArtifactsTable } from "@ombrelay/foundation/database/tables";
import type { ServerConfig } from "../config/server-config.ts";
import { openOnce, openRuntimeSqliteDatabase, runtimeDbPath } from "./runtime-database.ts";

const stores = new Map<string, ReturnType<typeof openTable>>();

export const publishedTable = (config: ServerConfig) =>
  openOnce(stores, runtimeDbPath(config), openTable);

const IN_FOLDER = `SELECT path, artifact_id AS id, link, version, access, fingerprint,
  updated_at AS updatedAt, withdrawn_at AS withdrawnAt
  FROM published_artifacts WHERE org_id = ? AND workspace = ?`;

async function openTable(path: string) {
  const { sqlite } = await openRuntimeSqliteDatabase(path);
  createPublishedArtifactsTable(sqlite);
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
