// Each workspace's deliverables: the files and folders that were presented to the member or published.

import { posix } from "node:path";
import type { SQLOutputValue } from "node:sqlite";
import { createWorkspaceArtifactsTable } from "@ombrelay/foundation/database/tables";
import type { ServerConfig } from "../config/server-config.ts";
import { RENAMED_PATH, WAS_RENAMED } from "./renamed-paths.ts";
import { openOnce, openRuntimeSqliteDatabase, runtimeDbPath } from "./runtime-database.ts";

export type ArtifactKind = "file" | "folder";

export type WorkspaceArtifact = {
  /** Below the workspace's folder, with slashes, in NFC. */
  path: string;
  title: string | null;
  firstPresentedAt: number;
  lastPresentedAt: number;
  /** Empty when no hand-over named a chat. */
  lastSessionId: string;
  /** The number of hand-overs. Several in one turn count once. */
  count: number;
};

type Listed = {
  path: string;
  title: string | null;
  /** The page's own title. It only fills a row that has none. */
  pageTitle?: string | null;
  kind: ArtifactKind;
};
type Presented = Listed & { sessionId: string; turnId?: string | null };

const stores = new Map<string, ReturnType<typeof openTable>>();
const open = (config: ServerConfig) => openOnce(stores, runtimeDbPath(config), openTable);

/** Records one hand-over and returns the row as it now is. */
export async function recordArtifact(
  config: ServerConfig,
  workspaceId: string,
  presented: Presented,
): Promise<WorkspaceArtifact> {
  const { handOver } = await open(config);
  const chat = { session: presented.sessionId, turn: presented.turnId || null };
  return writtenRow(handOver.all({ ...valuesOf(workspaceId, presented), ...chat }));
}

/** Lists a path that the member published. Nobody handed it over, so nothing is counted. */
export async function recordMemberPublish(
  config: ServerConfig,
  workspaceId: string,
  published: Listed,
): Promise<WorkspaceArtifact> {
  return writtenRow((await open(config)).memberPublish.all(valuesOf(workspaceId, published)));
}

/** Newest first. Rows from before kinds were recorded have none. */
export async function listArtifacts(
  config: ServerConfig,
  workspaceId: string,
): Promise<(WorkspaceArtifact & { kind: ArtifactKind | null })[]> {
  return (await open(config)).list.all(workspaceId).map((row) => ({
    ...artifactOf(row),
    kind: row.kind === "file" || row.kind === "folder" ? row.kind : null,
  }));
}

/**
 * Moves the row of a renamed file or folder, and those of all that the folder holds, over any row that
 * is there. A title that was only the file's name follows the name.
 */
export async function renameArtifact(
  config: ServerConfig,
  workspaceId: string,
  from: string,
  to: string,
): Promise<void> {
  const paths = { from: from.normalize("NFC"), to: to.normalize("NFC") };
  const names = { fromName: posix.basename(paths.from), toName: posix.basename(paths.to) };
  const stems = { fromStem: stemOf(names.fromName), toStem: stemOf(names.toName) };
  (await open(config)).rename.run({ workspace: workspaceId, ...paths, ...names, ...stems });
}

export async function deleteArtifacts(config: ServerConfig, workspaceId: string): Promise<void> {
  (await open(config)).remove.run(workspaceId);
}

const stemOf = (name: string) => name.replace(/\.[^.]+$/, "");

const valuesOf = (workspace: string, { path, title, pageTitle = null, kind }: Listed) => ({
  workspace,
  path: path.normalize("NFC"),
  title,
  pageTitle,
  kind,
  now: Date.now(),
});

type Row = Record<string, SQLOutputValue>;

/** Takes all rows of a write: `get` stops before the write is committed, and hides that it failed. */
function writtenRow([row]: Row[]): WorkspaceArtifact {
  if (!row) throw new Error("workspace_artifacts returned no row");
  return artifactOf(row);
}

function artifactOf(row: Row): WorkspaceArtifact {
  return {
    path: String(row.path),
    title: typeof row.title === "string" ? row.title : null,
    firstPresentedAt: Number(row.first_presented_at),
    lastPresentedAt: Number(row.last_presented_at),
    lastSessionId: String(row.last_session_id),
    count: Number(row.count),
  };
}

const INSERT = `INSERT INTO workspace_artifacts (workspace_id, path, title, kind, first_presented_at,
  last_presented_at, last_session_id, last_turn_id, count)`;

async function openTable(path: string) {
  const { sqlite } = await openRuntimeSqliteDatabase(path);
  createWorkspaceArtifactsTable(sqlite);
  return {
    handOver: sqlite.prepare(
      `${INSERT}
       VALUES ($workspace, $path, coalesce($title, $pageTitle), $kind, $now, $now, $session, $turn, 1)
       ON CONFLICT (workspace_id, path) DO UPDATE SET
         title = coalesce($title, title, $pageTitle),
         last_presented_at = $now,
         last_session_id = coalesce(nullif($session, ''), last_session_id),
         count = count + iif($turn = last_turn_id, 0, 1),
         last_turn_id = $turn,
         kind = $kind
       RETURNING *`,
    ),
    memberPublish: sqlite.prepare(
      `${INSERT}
       VALUES ($workspace, $path, coalesce($title, $pageTitle), $kind, $now, $now, '', NULL, 0)
       ON CONFLICT (workspace_id, path) DO UPDATE SET
         title = coalesce($title, title, $pageTitle),
         kind = $kind
       RETURNING *`,
    ),
    list: sqlite.prepare(
      "SELECT * FROM workspace_artifacts WHERE workspace_id = ? ORDER BY last_presented_at DESC, path",
    ),
    rename: sqlite.prepare(
      `UPDATE OR REPLACE workspace_artifacts AS moved
       SET path = ${RENAMED_PATH}, title = CASE
         WHEN path = $from AND title = $fromStem THEN $toStem
         -- The title of a published component.
         WHEN path = $from AND title = $fromName THEN $toName
         ELSE title END
       WHERE workspace_id = $workspace AND ${WAS_RENAMED}`,
    ),
    remove: sqlite.prepare("DELETE FROM workspace_artifacts WHERE workspace_id = ?"),
  };
}
