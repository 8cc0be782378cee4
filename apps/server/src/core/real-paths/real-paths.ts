// From a name under a folder to the path the server acts on. The agent works in the same folders and
// may plant a link, or swap a folder for one, so every path is judged by where it really leads.
import { constants } from "node:fs";
import { type FileHandle, lstat, open, realpath } from "node:fs/promises";
import { basename, dirname, join, resolve, sep } from "node:path";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { ApiError } from "../http/errors.ts";

/** Makes an open fail at a link; Windows has no such flag. */
export const NO_FOLLOW: number = constants.O_NOFOLLOW ?? 0;
/** So that a pipe never holds an open. */
const NON_BLOCKING: number = constants.O_NONBLOCK ?? 0;

/** The longest name a Windows folder holds; other systems count bytes, which are never fewer. */
const NAME_MAX = 255;

const invalidPath = (message: string) => new ApiError(400, "invalid_path", message);
const leavesRoot = () => invalidPath("Path leaves the workspace through a link");

/** The system refuses to look at a path. */
export class CannotLookAt extends ApiError {
  /** Whether the refusal would come again, whoever asks and whenever. */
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
    // A write through such a link would create the file it names.
    if (await entryExists(current)) {
      throw invalidPath("Path goes through a link that leads nowhere");
    }
    if (dirname(current) === current) return resolve(path);
    // Windows calls a name that is too long "not there".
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

/** For whatever writes the file: its real path, which lies in the root. */
export async function resolveRealChildPath(root: string, child: string): Promise<string> {
  return assertInside(root, await strictRealPath(childByName(root, child)));
}

/**
 * For whatever only reads the file. A path that this server may never look at comes back as named:
 * its open is refused as well, and so the file reads as missing.
 */
export async function resolveRealReadPath(root: string, child: string): Promise<string> {
  try {
    return await resolveRealChildPath(root, child);
  } catch (error) {
    if (error instanceof CannotLookAt && error.repeats) return childByName(root, child);
    throw error;
  }
}

/** For whatever removes, moves or makes the entry itself: a link stays the link. */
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
 * Asked right before a write to a path that was resolved earlier: the member may have taken minutes to
 * approve it, in which the agent could put a link in place of a folder on the way.
 */
export async function assertParentUnmoved(path: string): Promise<void> {
  const folder = dirname(path);
  if ((await strictRealPath(folder)) !== folder) throw leavesRoot();
}

const UNREADABLE = ["ENOENT", "ENOTDIR", "EISDIR", "EACCES", "EPERM", "ENAMETOOLONG"];

/** Opens what `resolveRealReadPath` answered; none when there is nothing to read. The caller closes it. */
export async function openInside(root: string, path: string): Promise<FileHandle | undefined> {
  let file: FileHandle;
  try {
    file = await open(path, constants.O_RDONLY | NO_FOLLOW | NON_BLOCKING);
  } catch (error) {
    const code = errorCodeOf(error) ?? "";
    if (code === "ELOOP") throw leavesRoot();
    if (UNREADABLE.includes(code)) return undefined;
    throw error;
  }
  try {
    // The name may lead elsewhere by now: what counts is the file that was opened.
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
