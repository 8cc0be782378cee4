// Resolves a name below a folder to the path that the server acts on. The agent works in the same
// folders and may plant a link, or swap a folder for one, so every path is checked by its real
// path.
import { constants } from "node:fs";
import { type FileHandle, lstat, realpath } from "node:fs/promises";
import { basename, dirname, join, resolve, sep } from "node:path";
import { openWithoutFollowing } from "@ombrelay/foundation/files/opened-file";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { ApiError } from "../http/errors.ts";

/** Makes an open fail at a link; Windows has no such flag. */
export const NO_FOLLOW: number = constants.O_NOFOLLOW ?? 0;

/**
 * The longest file name on Windows. Other systems allow as many bytes, so never more characters.
 */
const NAME_MAX = 255;

export const invalidPath = (message: string) => new ApiError(400, "invalid_path", message);
const leavesRoot = () => invalidPath("Path leaves the workspace through a link");

/** The system refuses to look up a path. */
export class CannotLookAt extends ApiError {
  /** Whether the failure is permanent, so that retrying can't help. */
  readonly repeats: boolean;

  constructor(code: string | undefined, cause?: unknown) {
    super(400, "invalid_path", "Path cannot be looked at", undefined, { cause });
    this.name = "CannotLookAt";
    this.repeats = ["EACCES", "EPERM", "ENAMETOOLONG"].includes(code ?? "");
  }
}

const isMissing = (error: unknown) => ["ENOENT", "ENOTDIR"].includes(errorCodeOf(error) ?? "");

/** The real path, also of a file that doesn't exist yet: names that are missing stay as they are. */
export async function strictRealPath(path: string): Promise<string> {
  const missing: string[] = [];
  for (let current = resolve(path); ; current = dirname(current)) {
    try {
      return join(await realpath(current), ...missing);
    } catch (error) {
      if (errorCodeOf(error) === "ELOOP") throw invalidPath("Path goes round in links");
      if (!isMissing(error)) throw new CannotLookAt(errorCodeOf(error), error);
    }
    // A write through such a link would create the file it names. Any other entry has only just
    // appeared, and its real path is its name below its folder's.
    if ((await lstat(current).catch(() => undefined))?.isSymbolicLink()) {
      throw invalidPath("Path goes through a link that leads nowhere");
    }
    if (dirname(current) === current) return resolve(path);
    // Windows reports a name that is too long as "not found".
    if (basename(current).length > NAME_MAX) throw new CannotLookAt("ENAMETOOLONG");
    missing.unshift(basename(current));
  }
}

/** Whether the path lies strictly below the folder, by name. */
export const isInsideFolder = (folder: string, path: string): boolean =>
  isOrLiesIn(folder, path) && !isOrLiesIn(path, folder);

function childByName(root: string, child: string): string {
  const folder = resolve(root);
  const path = resolve(folder, child);
  if (path === folder) throw invalidPath("Path must point to a file");
  // A drive's root, or "/", ends in a separator already.
  if (!path.startsWith(folder.endsWith(sep) ? folder : folder + sep)) {
    throw invalidPath("Path traversal is not allowed");
  }
  return path;
}

async function assertInside(root: string, realPath: string): Promise<string> {
  if (!isInsideFolder(await strictRealPath(root), realPath)) throw leavesRoot();
  return realPath;
}

/** For writing a file: its real path, which must be inside the root. */
export async function resolveRealChildPath(root: string, child: string): Promise<string> {
  return assertInside(root, await strictRealPath(childByName(root, child)));
}

/**
 * For reading a file. A path that this server is never allowed to look up is returned as given:
 * opening it fails too, so the file reads as missing.
 */
export async function resolveRealReadPath(root: string, child: string): Promise<string> {
  try {
    return await resolveRealChildPath(root, child);
  } catch (error) {
    if (error instanceof CannotLookAt && error.repeats) return childByName(root, child);
    throw error;
  }
}

/** For removing, moving or creating the entry itself: a final link is not followed. */
export async function resolveRealEntryPath(root: string, child: string): Promise<string> {
  const named = childByName(root, child);
  const entry = join(await strictRealPath(dirname(named)), basename(named));
  await assertInside(root, entry);
  await lstat(entry).catch((error) => {
    if (!isMissing(error)) throw new CannotLookAt(errorCodeOf(error), error);
  });
  return entry;
}

/**
 * Call this right before writing to a path that was resolved earlier. The approval may have taken
 * minutes, in which the agent could replace one of its folders with a link.
 */
export async function assertParentUnmoved(path: string): Promise<void> {
  const folder = dirname(path);
  if ((await strictRealPath(folder)) !== folder) throw leavesRoot();
}

const UNREADABLE = ["ENOENT", "ENOTDIR", "EISDIR", "EACCES", "EPERM", "ENAMETOOLONG"];

/**
 * Opens a path from `resolveRealReadPath`; undefined when there is nothing to read. The caller
 * closes it.
 */
export async function openInside(root: string, path: string): Promise<FileHandle | undefined> {
  let file: FileHandle;
  try {
    file = await openWithoutFollowing(path);
  } catch (error) {
    const code = errorCodeOf(error) ?? "";
    if (code === "ELOOP") throw leavesRoot();
    if (UNREADABLE.includes(code)) return undefined;
    throw error;
  }
  try {
    // The path may point elsewhere by now, so check the file that was actually opened.
    const opened = await file.stat({ bigint: true });
    const named = await realpath(path)
      .then((real) => assertInside(root, real))
      .then((real) => lstat(real, { bigint: true }))
      .catch(() => undefined);
    if (named?.dev !== opened.dev || named.ino !== opened.ino) throw leavesRoot();
    return file;
  } catch (error) {
    await file.close();
    throw error;
  }
}

/** Whether an entry is there; a link counts, wherever it leads. */
export const entryExists = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    () => false,
  );
