// The one step by which the window's saves change a workspace's file.
import type { Stats } from "node:fs";
import { auditChange } from "../../core/changes/write-steps.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { ApiError } from "../../core/http/errors.ts";
import type { RouteContext } from "../../core/http/routing.ts";
import {
  assertParentUnmoved,
  invalidPath,
  makeFoldersAbove,
} from "../../core/real-paths/real-paths.ts";
import { replaceFile } from "../../core/real-paths/replace-file.ts";
import { existingEntryAt, fileRevision } from "./file-state.ts";
import type { FileSessionStore } from "./session-store.ts";

/** Who changes which workspace, and the log that takes the change. */
export type Writer = Pick<RouteContext, "actor" | "approvals" | "request"> & {
  config: ServerConfig;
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
  const entry = await existingEntryAt(target);
  if (entry && !entry.isFile()) throw invalidPath("Path must point to a file");
  return entry;
}

/** Applies an approved write, then logs and audits it. */
export async function applyWrite(
  writer: Writer,
  { path, target, bytes, assertUnchanged }: PlannedWrite,
  audit: { action: string; summary: string },
) {
  await makeFoldersAbove(target);
  const written = await replaceFile(target, bytes, {
    async beforeChange() {
      await assertParentUnmoved(target);
      assertUnchanged(await fileToReplace(target));
    },
  });
  const revision = fileRevision(written);
  const { workspace, log } = writer;
  log.recordWorkspaceEvent({ workspaceId: workspace.id, type: "write", path, revision });
  await auditChange(writer, workspace, { ...audit, target });
  return { ok: true, path, bytes: bytes.length, updatedAt: written.mtimeMs, revision };
}
