// The one step by which the window's saves change a workspace's file.
import type { Stats } from "node:fs";
import { lstat, mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { moveRetrying } from "@ombrelay/foundation/files/private-files";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { auditChange } from "../../core/changes/write-steps.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { ApiError } from "../../core/http/errors.ts";
import type { RouteContext } from "../../core/http/routing.ts";
import { assertParentUnmoved, invalidPath } from "../../core/real-paths/real-paths.ts";
import { replaceFile } from "../../core/real-paths/replace-file.ts";
import { accessibleEntryAt, fileRevision } from "./file-state.ts";
import type { FileSessionStore } from "./session-store.ts";

/** Who changes which workspace, and the log that takes the change. */
export type Writer = Pick<RouteContext, "actor" | "approvals"> & {
  workspace: WorkspaceInfo;
  log: Pick<FileSessionStore, "recordWorkspaceEvent">;
};

export type PlannedWrite = {
  path: string;
  /** The real path, found before the approval. */
  target: string;
  bytes: Buffer;
  /** Throws a conflict when the file is no longer the one that the client loaded. */
  assertUnchanged(current: Stats | undefined): void;
};

export const CHANGED_SINCE_LOADED = "File changed since it was loaded";

export const conflict = (message: string, details: object) =>
  new ApiError(409, "conflict", message, details);

/** Never refuses: it skips characters outside both alphabets and stops at the first "=". */
export const decodeBase64 = (text: string): Buffer => Buffer.from(text, "base64");

/** The file that a write would replace, if there is one. */
export async function fileToReplace(target: string): Promise<Stats | undefined> {
  const entry = await accessibleEntryAt(target);
  if (entry && !entry.isFile()) throw invalidPath("Path must point to a file");
  return entry;
}

/** Applies an approved write, then logs and audits it. */
export async function applyWrite(
  writer: Writer,
  { path, target, bytes, assertUnchanged }: PlannedWrite,
  audit: { action: string; summary: string },
) {
  async function checkAgain() {
    await assertParentUnmoved(target);
    const current = await fileToReplace(target);
    assertUnchanged(current);
    return current;
  }
  const replaced = await checkAgain();
  await makeFoldersAbove(target);
  await replaceFile(target, bytes, {
    // A save must not make a private file readable, or a script no longer executable.
    mode: replaced && replaced.mode & 0o777,
    // Flushing the new file takes long enough for the agent to change the old one.
    async move(from, to) {
      await checkAgain();
      await moveRetrying(from, to);
    },
  });
  const written = await lstat(target);
  const revision = fileRevision(written);
  const { workspace, log } = writer;
  log.recordWorkspaceEvent({ workspaceId: workspace.id, type: "write", path, revision });
  await auditDoneWrite(writer, workspace, { ...audit, target });
  return { ok: true, path, bytes: bytes.length, updatedAt: written.mtimeMs, revision };
}

/** Checks first too: through a folder swapped for a link, the folders would be made outside. */
export async function makeFoldersAbove(target: string): Promise<void> {
  await assertParentUnmoved(target);
  await mkdir(dirname(target), { recursive: true }).catch((error) => {
    if (!["EEXIST", "ENOTDIR"].includes(errorCodeOf(error) ?? "")) throw error;
    throw invalidPath("Path goes through a file, which can't hold other files");
  });
  await assertParentUnmoved(target);
}

/** The file is written already, so a failed audit entry must not report the write as failed. */
export const auditDoneWrite: typeof auditChange = (context, workspace, entry) =>
  auditChange(context, workspace, entry).catch((error) => {
    console.error(`[ombrelay-server] could not audit the write of ${entry.target}:`, error);
  });
