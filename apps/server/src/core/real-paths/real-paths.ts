// Resolves a name below a folder to the path that the server acts on. The agent works in the same
// folders and may plant a link, or swap a folder for one, so every path is checked by its real
// path.
import { constants } from "node:fs";
import { type FileHandle, lstat, mkdir, realpath } from "node:fs/promises";
import { basename, dirname, join, resolve, sep } from "node:path";
import { CANT_BE_REACHED, isOnDriveAway } from "@ombrelay/foundation/files/drive-away";
import { pathOnDisk } from "@ombrelay/foundation/files/look-up";
import { mismatchOf, openWithoutFollowing } from "@ombrelay/foundation/files/opened-file";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { isRefusedAccess } from "@ombrelay/foundation/files/refused-access";
import { unwritableIn } from "@ombrelay/foundation/files/writable-name";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { ApiError } from "../http/errors.ts";

/** Makes an open fail at a link; Windows has no such flag. */
export const NO_FOLLOW: number = constants.O_NOFOLLOW ?? 0;

/**
 * The longest file name on Windows. Other systems allow as many bytes, so never more characters.
 */
const NAME_MAX = 255;

export const invalidPath = (message: string) => new ApiError(400, "invalid_path", message);
const leavesRoot = () => invalidPath("Path leaves the workspace through a link");
const alwaysReplaced = () =>
  new ApiError(409, "file_busy", "Another program keeps replacing the file. Try again later.");

/** The system can't look up a path. */
export class CannotLookAt extends ApiError {
  /** No folder can hold a file of that name. */
  readonly isTooLong: boolean;

  constructor(code: string | undefined, cause?: unknown) {
    super(400, "invalid_path", "Path cannot be looked at", undefined, { cause });
    this.name = "CannotLookAt";
    this.isTooLong = code === "ENAMETOOLONG";
  }
}

/** What the member can mend stays as it is, since they are told how. */
const failedLook = (error: unknown) =>
  isRefusedAccess(error) || isOnDriveAway(error)
    ? error
    : new CannotLookAt(errorCodeOf(error), error);

const isMissing = (error: unknown) => ["ENOENT", "ENOTDIR"].includes(errorCodeOf(error) ?? "");

/** For before the first look at a path. On a silent drive it fails, and holds no thread. */
export const assertAnswers = (path: string, patienceMs?: number): Promise<void> =>
  assertDriveAnswers(path, patienceMs).catch((cause) => {
    throw new ApiError(409, "folder_busy", messageOf(cause), undefined, { cause });
  });

/** The real path, also of a file that doesn't exist yet: names that are missing stay as they are. */
export async function strictRealPath(path: string): Promise<string> {
  const missing: string[] = [];
  for (let current = resolve(path); ; current = dirname(current)) {
    try {
      const real = join(await realpath(current), ...missing);
      const spelled = missing.length > 0 ? await pathOnDisk(real) : real;
      return spelled === real ? real : await strictRealPath(spelled);
    } catch (error) {
      if (errorCodeOf(error) === "ELOOP") throw invalidPath("Path goes round in links");
      if (!isMissing(error)) throw failedLook(error);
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

/** For reading a file. One with a name that no folder can hold reads as missing. */
export async function resolveRealReadPath(root: string, child: string): Promise<string> {
  try {
    return await resolveRealChildPath(root, child);
  } catch (error) {
    if (error instanceof CannotLookAt && error.isTooLong) return childByName(root, child);
    throw error;
  }
}

/** For removing, moving or creating the entry itself: a final link is not followed. */
export async function resolveRealEntryPath(root: string, child: string): Promise<string> {
  const named = childByName(root, child);
  const entry = await pathOnDisk(join(await strictRealPath(dirname(named)), basename(named)));
  await assertInside(root, entry);
  await lstat(entry).catch((error) => {
    if (!isMissing(error)) throw failedLook(error);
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

/** Makes the missing folders above a path that was resolved earlier, where something new is to lie. */
export async function makeFoldersAbove(path: string): Promise<void> {
  // It would write "10:30.md" into a hidden stream of a file "10", and no program opens "aux.md".
  const unwritable = process.platform === "win32" && unwritableIn(path);
  if (unwritable) throw invalidPath(`Windows can't keep the name "${unwritable}". Choose another.`);
  // Through a folder swapped for a link, they would be made outside.
  await assertParentUnmoved(path);
  await mkdir(dirname(path), { recursive: true }).catch((error) => {
    if (!["EEXIST", "ENOTDIR"].includes(errorCodeOf(error) ?? "")) throw error;
    throw invalidPath("Path goes through a file, which can't hold other files");
  });
  await assertParentUnmoved(path);
}

const ABSENT = ["ENOENT", "ENOTDIR", "EISDIR", "ENAMETOOLONG"];
/** Another program may replace the file each time before it is judged. */
const MOST_OPENS = 100;

/** Opens a path from `resolveRealReadPath`; undefined when nothing is there. The caller closes it. */
export async function openInside(root: string, path: string): Promise<FileHandle | undefined> {
  for (let opens = 1; ; opens += 1) {
    const file = await openWithoutFollowing(path).catch((error) => {
      const code = errorCodeOf(error) ?? "";
      if (code === "ELOOP") throw leavesRoot();
      if (!ABSENT.includes(code)) throw error;
    });
    if (!file) return undefined;
    try {
      // The path may point elsewhere by now, so check the file that was actually opened.
      const opened = await file.stat({ bigint: true });
      const mismatch = await mismatchOf(file, opened, path, await strictRealPath(root));
      if (mismatch === "outside") throw leavesRoot();
      // Linux has told where the opened file lay, so an older version may be read as well.
      if (!mismatch || process.platform === "linux") return file;
      if (opens === MOST_OPENS) throw alwaysReplaced();
    } catch (error) {
      await file.close();
      throw error;
    }
    await file.close();
  }
}

/** Whether an entry is there; a link counts, wherever it leads. */
export const entryExists = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    () => false,
  );

/** What to say of a file that isn't there. Its whole root may be gone, with the drive it lies on. */
export const missingMessage = async (root: string, usual: string): Promise<string> =>
  (await entryExists(root)) ? usual : `${root} ${CANT_BE_REACHED}.`;
