// The table behind published-artifacts.ts, and its statements.
import { createPublishedArtifactsTable } from "@ombrelay/foundation/database/tables";
import type { ServerConfig } from "../config/server-config.ts";
import { RENAMED_PATH, WAS_RENAMED } from "./renamed-paths.ts";
import { openOnce, openRuntimeSqliteDatabase, runtimeDbPath } from "./runtime-database.ts";

const stores = new Map<string, ReturnType<typeof openTable>>();

export const publishedTable = (config: ServerConfig) =>
  openOnce(stores, runtimeDbPath(config), openTable);

async function openTable(path: string) {
  const { sqlite } = await openRuntimeSqliteDatabase(path);
  createPublishedArtifactsTable(sqlite);
  return {
    list: sqlite.prepare(
      `SELECT org_id AS organisation, workspace, path AS relativePath, artifact_id AS id, link, version, access,
         fingerprint, updated_at AS updatedAt, withdrawn_at AS withdrawnAt, key_path AS keyPath, member_id AS member
       FROM published_artifacts ORDER BY updated_at DESC`,
    ),
    write: sqlite.prepare(
      `INSERT OR REPLACE INTO published_artifacts
         (org_id, workspace, path, artifact_id, link, version, access, fingerprint, updated_at,
          key_path, member_id)
       VALUES ($organisation, $workspace, $relativePath, $id, $link, $version, $access, $fingerprint, $now,
         $keyPath, $member)`,
    ),
    folders: sqlite.prepare("SELECT DISTINCT workspace FROM published_artifacts"),
    // A live page at the new path keeps its row: without it, nothing here could withdraw that page.
    rename: sqlite.prepare(
      `UPDATE OR REPLACE published_artifacts AS moved
       SET key_path = coalesce(key_path, path), path = ${RENAMED_PATH}
       WHERE workspace = $folder AND ${WAS_RENAMED} AND NOT EXISTS (
         SELECT 1 FROM published_artifacts AS other WHERE other.org_id = moved.org_id
         AND other.workspace = $folder AND other.path = ${RENAMED_PATH} AND other.withdrawn_at IS NULL)`,
    ),
    markWithdrawn: sqlite.prepare(
      "UPDATE published_artifacts SET withdrawn_at = ? WHERE artifact_id = ?",
    ),
    // The cloud knows a renamed page by its former path, which only the record says. Without it, a new
    // file at that path would replace the page once the project is opened again.
    forget: sqlite.prepare(
      `DELETE FROM published_artifacts
       WHERE workspace = ? AND (withdrawn_at IS NOT NULL OR coalesce(key_path, path) = path)`,
    ),
  };
}
