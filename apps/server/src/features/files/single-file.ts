// Reads and saves one file of a workspace by its path.
import type { Stats } from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { join } from "node:path";
import { naming } from "@ombrelay/foundation/files/look-up";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { requireApproval } from "../../core/changes/approvals.ts";
import { ApiError, invalidPayload } from "../../core/http/errors.ts";
import {
  invalidPath,
  resolveRealChildPath,
  resolveRealReadPath,
} from "../../core/real-paths/real-paths.ts";
import { assertWithinLimit, entryKindOf, existingEntryAt } from "./file-state.ts";
import { contentTypeForPath, isSupportedWorkspaceTextFilePath } from "./file-types.ts";
import { decodeText, fileNotFound, fileResponse, openFile, readWholeFile } from "./read-file.ts";
import { pathNamedIn } from "./relative-path.ts";
import {
  applyWrite,
  CHANGED_SINCE_LOADED,
  conflict,
  decodeBase64,
  fileToReplace,
  type PlannedWrite,
  type Writer,
} from "./write-file.ts";

/**
 * Reads, describes, streams and saves one entry of a workspace, named by its path below the root.
 * Both saves take the same course: the client's path is settled first, `plan` checks the size,
 * finds the real target and compares the file's time with the client's, and `save` then asks for
 * approval and hands the write to `applyWrite`. That step runs the comparison again, because the
 * file may change while the approval is pending.
 */
type Body = Record<string, unknown>;

/**
 * `bytes` counts the raw file, not the characters of `content`. A client can send `updatedAt` back
 * as `baseUpdatedAt`, which `plan` compares for exact equality.
 */
export async function readText(root: string, path: string) {
  assertTextPath(path, "read");
  const { bytes, stats } = await readWholeFile(root, path);
  return { path, ...decodeText(bytes), bytes: bytes.length, updatedAt: stats.mtimeMs };
}

/**
 * A missing entry is an answer here, not a 404 as in `readText`, and the entry need not be a
 * regular file.
 */
export async function statEntry(root: string, path: string) {
  const entry = await existingEntryAt(await resolveRealReadPath(root, path));
  if (!entry) return { ok: true, path, exists: false };
  const { size, mtimeMs: updatedAt } = entry;
  return { ok: true, path, exists: true, kind: entryKindOf(entry), size, updatedAt };
}

export async function streamBytes(root: string, path: string) {
  const file = await openFile(root, path);
  if (!file) throw await fileNotFound(root);
  // Has to come before `fileResponse`, which takes over the handle. When the probe fails, it has
  // closed the handle already.
  await assertReadable(file.handle).catch(naming(join(root, path)));
  return fileResponse(file, { path, type: contentTypeForPath(path), disposition: "inline" });
}

/** A synced file is fetched only now, and once the response has begun no failure can be told. */
async function assertReadable(file: FileHandle) {
  try {
    // The explicit position 0 leaves the handle's own position alone, so the stream made later
    // still starts at the first byte. An empty file reads 0 bytes without an error.
    await file.read(Buffer.alloc(1), 0, 1, 0);
  } catch (error) {
    await file.close();
    throw error;
  }
}

export async function saveBytes(writer: Writer, body: Body) {
  const path = await pathNamedIn(writer.workspace.path, body["path"]);
  const data = body["dataBase64"];
  if (typeof data !== "string") throw invalidPayload("dataBase64 must be a string");
  return save(writer, await plan(writer, path, decodeBase64(data), body));
}

export async function saveText(writer: Writer, body: Body) {
  const path = await pathNamedIn(writer.workspace.path, body["path"]);
  assertTextPath(path, "edited");
  const content = body["content"];
  if (typeof content !== "string") throw invalidPayload("content must be a string");
  // The cheap checks and the conflict come first, since `assertUtf8` may read the whole old file.
  // Both run before `save`, so no approval is asked for a write that they refuse.
  const write = await plan(writer, path, Buffer.from(content), body);
  await assertUtf8(writer.workspace.path, path);
  return save(writer, write);
}

function assertTextPath(path: string, verb: "read" | "edited") {
  if (isSupportedWorkspaceTextFilePath(path)) return;
  throw invalidPath(`Only supported text artifact files can be ${verb} inline`);
}

async function plan(writer: Writer, path: string, bytes: Buffer, body: Body) {
  assertWithinLimit(bytes.length);
  const { baseUpdatedAt, force } = body;
  // `Number.isFinite` converts nothing: a time sent as text, or none at all, leaves the write
  // unguarded, as does `force` when it is exactly true.
  const isGuarded = force !== true && Number.isFinite(baseUpdatedAt);
  function assertUnchanged(current: Stats | undefined) {
    // A file that is gone counts as unchanged, so the write creates it anew. With a base of 1000,
    // a file time of 1000 passes and 1000.5 is a conflict.
    if (!isGuarded || !current || current.mtimeMs === baseUpdatedAt) return;
    throw conflict(CHANGED_SINCE_LOADED, { baseUpdatedAt, currentUpdatedAt: current.mtimeMs });
  }
  const target = await resolveRealChildPath(writer.workspace.path, path);
  assertUnchanged(await fileToReplace(target));
  return { path, target, bytes, assertUnchanged };
}

async function save(writer: Writer, write: PlannedWrite) {
  const action = "workspace.file.write";
  const approval = { action, summary: `Write ${write.path}`, paths: [write.target] };
  await requireApproval(writer, { workspaceId: writer.workspace.id, ...approval });
  return applyWrite(writer, write, { action, summary: `Wrote ${write.path}` });
}

/** Streamed, since the file that is being replaced may have any size. */
async function assertUtf8(root: string, path: string) {
  const file = await openFile(root, path);
  if (!file) return;
  const decoder = new TextDecoder("utf-8", { fatal: true });
  try {
    // The stream closes the handle, both at its end and when an error leaves the loop.
    for await (const chunk of file.handle.createReadStream()) {
      // `stream: true` holds back a character that is split between chunks: "é" is C3 A9, and a
      // chunk ending in C3 waits for the A9 in the next.
      decoder.decode(chunk, { stream: true });
    }
    // Without this last call, a file that ends in the middle of a character would pass.
    decoder.decode();
  } catch (error) {
    // Failed reads land in this catch too; only the decoder's own code means that the text is not
    // UTF-8.
    if (errorCodeOf(error) !== "ERR_ENCODING_INVALID_ENCODED_DATA") naming(join(root, path))(error);
    const message =
      "File is not UTF-8 text; saving text would rewrite every character outside ASCII";
    throw new ApiError(409, "not_utf8", message);
  }
}
