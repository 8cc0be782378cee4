// Reads and writes several files in one request. Each file gets an item of its own in the response,
// also when it fails.
import type { Stats } from "node:fs";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { memberCanMend } from "@ombrelay/foundation/files/explain-failure";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { requireApproval } from "../../core/changes/approvals.ts";
import { ApiError, invalidPayload } from "../../core/http/errors.ts";
import { resolveRealChildPath } from "../../core/real-paths/real-paths.ts";
import { assertWithinLimit, fileRevision } from "./file-state.ts";
import { readWholeFile } from "./read-file.ts";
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
 * Also limits the batches of file operations, which are checked by the same `parseBatchList`.
 */
const FILE_SESSION_MAX_BATCH_ITEMS = 64;
/**
 * Only for reading, where each task holds a whole file in memory. Writes are applied one at a
 * time.
 */
const FILE_SESSION_BATCH_CONCURRENCY = 8;

/**
 * Checks the list alone and leaves its elements unknown, for the caller to parse. 64 items pass
 * and 65 are refused; `name` tells the client which field was wrong.
 */
export function parseBatchList(name: string, list: unknown): unknown[] {
  if (!Array.isArray(list)) throw invalidPayload(`${name} must be an array`);
  if (list.length === 0) throw invalidPayload(`${name} must not be empty`);
  if (list.length <= FILE_SESSION_MAX_BATCH_ITEMS) return list;
  throw invalidPayload(`${name} must include <= ${FILE_SESSION_MAX_BATCH_ITEMS} items`);
}

/**
 * All the paths are settled before the first file is read. An error while naming a path fails the
 * whole request; from then on a failure costs only its own item.
 */
export async function readBatch(root: string, list: unknown) {
  const paths = await mapBounded(parseBatchList("paths", list), (path) => pathNamedIn(root, path));
  return mapBounded(paths, (path) => readItem(root, path), FILE_SESSION_BATCH_CONCURRENCY);
}

async function readItem(root: string, path: string) {
  try {
    const { bytes, stats } = await readWholeFile(root, path);
    // The revision is built from the same stats as the time, but with the milliseconds rounded
    // down: 5 bytes changed at 1700.9 give `updatedAt` 1700.9 and revision "1700:5".
    const state = { bytes: bytes.length, updatedAt: stats.mtimeMs, revision: fileRevision(stats) };
    return { ok: true, path, kind: "file", ...state, contentBase64: bytes.toString("base64") };
  } catch (error) {
    return failedItem(path, error, "read_failed", "Unable to read file");
  }
}

/** The items of the writes that were refused beforehand come first. */
export async function writeBatch(writer: Writer, list: unknown) {
  const items: object[] = [];
  const planned: (PlannedWrite & { previousRevision: string | null })[] = [];
  const root = writer.workspace.path;
  const parse = (entry: unknown) => parseWrite(root, entry);
  // Every entry is parsed before any is planned, so one malformed entry refuses the request while
  // nothing has been written. A write that is well formed but can't be carried out, such as one
  // with an outdated revision, only gets a failed item.
  for (const write of await mapBounded(parseBatchList("writes", list), parse)) {
    try {
      planned.push(await plan(root, write));
    } catch (error) {
      items.push(failedItem(write.path, error, "invalid_payload", "Invalid write request"));
    }
  }
  // With every write refused there is nothing to approve, so the member isn't asked.
  if (planned.length === 0) return items;

  const action = "workspace.files.session.write";
  // One approval covers all the planned writes. It comes before the first of them, so if it
  // throws, no file has changed.
  await requireApproval(writer, {
    workspaceId: writer.workspace.id,
    action,
    summary: `Write ${planned.length} file(s) via file session: ${planned.map(({ path }) => path).join(", ")}`,
    paths: planned.map(({ target }) => target),
  });
  // In the order of the request, one after another. A failure neither stops the later writes nor
  // undoes the earlier ones, so the client has to look at each item.
  for (const { previousRevision, ...write } of planned) {
    const summary = `Wrote ${write.path} via file session`;
    try {
      items.push({ ...(await applyWrite(writer, write, { action, summary })), previousRevision });
    } catch (error) {
      const message = messageOf(error) || "Failed to write file";
      items.push(failedItem(write.path, error, "write_failed", message));
    }
  }
  return items;
}

async function parseWrite(root: string, entry: unknown) {
  if (!isRecord(entry)) throw invalidPayload("write entries must be objects");
  const contentBase64 = nonBlank(entry["contentBase64"]);
  if (!contentBase64) throw invalidPayload("contentBase64 is required");
  const path = await pathNamedIn(root, entry["path"]);
  // Only a literal `true` forces a write; the string "true" doesn't. Without an expected revision,
  // `plan` accepts whatever is there.
  const expectedRevision = entry["force"] === true ? undefined : nonBlank(entry["ifMatchRevision"]);
  return { path, contentBase64, expectedRevision };
}

async function plan(root: string, write: Awaited<ReturnType<typeof parseWrite>>) {
  const { path, contentBase64, expectedRevision } = write;
  // An absent file has the revision null. If "1700:5" is expected, a file now at "1800:5" is a
  // conflict, and so is a deleted one. If nothing is expected, the current revision is just
  // returned, to be reported as the previous one.
  function matchingRevision(current: Stats | undefined, message: string) {
    const currentRevision = current ? fileRevision(current) : null;
    if (!expectedRevision || expectedRevision === currentRevision) return currentRevision;
    throw conflict(message, { expectedRevision, currentRevision });
  }
  const target = await resolveRealChildPath(root, path);
  const bytes = decodeBase64(contentBase64);
  // Measures the decoded bytes, as base64 text is about a third longer than the file it stands
  // for.
  assertWithinLimit(bytes.length);
  const previousRevision = matchingRevision(await fileToReplace(target), CHANGED_SINCE_LOADED);
  // Travels with the plan so that the check can be repeated on fresh stats: waiting for approval
  // leaves time for another change. The separate message tells the two moments apart.
  const assertUnchanged = (current: Stats | undefined) =>
    void matchingRevision(current, "File changed before write could be applied");
  return { path, target, bytes, assertUnchanged, previousRevision };
}

/** A refusal keeps its own code, message and details; any other failure gets the given ones. */
function failedItem(path: string, error: unknown, code: string, message: string) {
  // The details are spread into the item itself, so a file over the limit shows `maxBytes` and
  // `size` right beside its code.
  if (!(error instanceof ApiError)) {
    return { ok: false, path, code, message: memberCanMend(error)?.message ?? message };
  }
  return { ok: false, path, code: error.code, message: error.message, ...fieldsOf(error.details) };
}
