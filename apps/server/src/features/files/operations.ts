// Makes folders, deletes entries and renames them, several under one approval. They act on the entry
// itself: a link is deleted or moved, never what it points to.
import { lstat, mkdir, rename, rm } from "node:fs/promises";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { memberCanMend } from "@ombrelay/foundation/files/explain-failure";
import { changesByPath } from "@ombrelay/foundation/files/member-files";
import { isSameFile } from "@ombrelay/foundation/files/opened-file";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { retryWhileBusy } from "@ombrelay/skills/retry-while-busy";
import { requireApproval } from "../../core/changes/approvals.ts";
import { invalidPayload } from "../../core/http/errors.ts";
import {
  entryExists,
  makeFoldersAbove,
  resolveRealEntryPath,
} from "../../core/real-paths/real-paths.ts";
import { followRename } from "../../core/state/published-artifacts.ts";
import { parseBatchList } from "./batches.ts";
import { asText, normalizeListedPath, pathNamedIn } from "./relative-path.ts";
import type { Writer } from "./write-file.ts";

type Operation = Awaited<ReturnType<typeof parseOperation>>;

/**
 * Works in stages: parse every operation, resolve every name, ask once for approval, then apply.
 * An error in the first three rejects the whole request before anything on disk is touched; during
 * the last it becomes the item of that operation.
 */
export async function applyOperations(writer: Writer, list: unknown) {
  // Missing and empty lists share one message here, which leaves only the maximum length to
  // `parseBatchList`.
  if (!Array.isArray(list) || list.length === 0) {
    throw invalidPayload("operations must be a non-empty array");
  }
  const parse = (entry: unknown) => parseOperation(writer.workspace.path, entry);
  const operations = await mapBounded(parseBatchList("operations", list), parse);
  const paths: string[] = [];
  // An operation fills only some of the three names, and the others are "". A rename contributes
  // both its ends, so the approval covers the place it leaves as well as the new one.
  for (const name of operations.flatMap(({ path, from, to }) => [path, from, to])) {
    if (name) paths.push((await locate(writer, name)).entry);
  }
  if (paths.length > 0) {
    await requireApproval(writer, {
      workspaceId: writer.workspace.id,
      action: "workspace.files.session.ops",
      summary: `Apply ${operations.length} file operation(s) via file session: ${operations.map(inWords).join(", ")}`,
      paths,
    });
  }
  const items: object[] = [];
  // Strictly in order, because an operation may rely on an earlier one: make "a", then rename "b"
  // to "a/b". A failed one doesn't stop those after it.
  for (const operation of operations) {
    const outcome = await apply(writer, operation).catch((error) => {
      const message = memberCanMend(error)?.message ?? messageOf(error);
      return failed("operation_failed", message || "Operation failed");
    });
    items.push({ type: operation.type, ...outcome });
  }
  return items;
}

async function parseOperation(root: string, entry: unknown) {
  const fields = fieldsOf(entry);
  const type = asText(fields["type"]).trim();
  async function nameIn(key: string, isNew: boolean): Promise<string> {
    // The default covers only a missing field. An explicit null isn't a string, so it refuses the
    // request.
    const { [key]: name = "" } = fields;
    if (typeof name !== "string") throw invalidPayload(`${key} must be a string`);
    if (!name.trim()) return "";
    // When " a" is already gone, as after another window deleted it, "a" mustn't go in its place.
    return isNew ? pathNamedIn(root, name) : normalizeListedPath(name);
  }
  // A folder to be made and the target of a rename are new names; what is deleted or renamed must
  // be found under exactly the name given.
  return {
    type,
    path: await nameIn("path", type === "mkdir"),
    from: await nameIn("from", false),
    to: await nameIn("to", true),
    recursive: fields["recursive"] === true,
    /** Whether a rename may replace what has the new name. */
    overwrite: fields["overwrite"] === true,
  };
}

const inWords = ({ type, path, from, to }: Operation) =>
  type === "rename" ? `rename ${from} to ${to}` : `${type} ${path}`;

/**
 * `path` is the name for responses and the event log, `entry` the place on disk that the file
 * calls act on.
 */
async function locate({ workspace }: Writer, name: string) {
  const path = normalizeListedPath(name);
  return { path, entry: await resolveRealEntryPath(workspace.path, path) };
}

const failed = (code: string, message: string) => ({ ok: false, code, message });

/** Resolves the names again: the approval, or an earlier operation, may have changed the folders. */
async function apply(writer: Writer, operation: Operation): Promise<object> {
  const { type, recursive } = operation;
  const workspaceId = writer.workspace.id;
  if (type === "rename") {
    const [from, to] = [await locate(writer, operation.from), await locate(writer, operation.to)];
    const names = { from: from.path, to: to.path };
    // Checked before the folders are made, so that a rename without a source doesn't leave empty
    // folders behind.
    if (!(await entryExists(from.entry))) {
      return { ...names, ...failed("file_not_found", "Source path not found") };
    }
    await makeFoldersAbove(to.entry);
    // The check and the rename run as one change under the target's path. Were they apart, another
    // change queued for that path could create the target in between, and `rename` may replace an
    // existing file without any error.
    const isRenamed = await changesByPath.run(to.entry, async () => {
      if (!operation.overwrite && (await isTaken(to.entry, from.entry))) return false;
      await retryWhileBusy(() => rename(from.entry, to.entry));
      return true;
    });
    if (!isRenamed) {
      return { ...names, ...failed("destination_taken", "Another file or folder has that name") };
    }
    // Reached only once the entry has moved, so a refused rename leaves no event.
    writer.log.recordWorkspaceEvent({ workspaceId, type, path: from.path, toPath: to.path });
    await followRename(writer.config, from.entry, to.entry);
    return { ok: true, ...names };
  }
  // An unknown type costs only its own item, not the whole request. It is tested before the path
  // is resolved, so the client hears of the type and not of a missing path.
  if (type !== "mkdir" && type !== "delete") {
    return failed("invalid_operation", `Unsupported operation type: ${type}`);
  }
  // `mkdir` succeeds for a folder that already exists, because of its `recursive` option. For a
  // deletion that option comes from the request: without it `rm` rejects a folder, even an empty
  // one, and the item reports the failure.
  const { path, entry } = await locate(writer, operation.path);
  if (type === "mkdir") {
    await makeFoldersAbove(entry);
    await mkdir(entry, { recursive: true });
  } else if (await entryExists(entry)) await retryWhileBusy(() => rm(entry, { recursive }));
  else return { path, ...failed("file_not_found", "Path not found") };
  writer.log.recordWorkspaceEvent({ workspaceId, type, path });
  return { ok: true, path };
}

/** Where letter case doesn't count, a new spelling of a name still finds the same entry. */
async function isTaken(path: string, by: string): Promise<boolean> {
  // `lstat` makes a link count as an entry of its own, even when its target is gone. Big integers
  // are needed because file numbers can exceed what a double holds exactly, and two files might
  // then look the same.
  const found = await lstat(path, { bigint: true }).catch(() => undefined);
  // On a disk that ignores case, renaming "readme.md" to "README.md" finds the source itself under
  // the new name. That doesn't count as taken, so the spelling can be changed without `overwrite`.
  return found !== undefined && !isSameFile(await lstat(by, { bigint: true }), found);
}
