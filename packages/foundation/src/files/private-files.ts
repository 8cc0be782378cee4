// Files only this user may read, replaced whole: a crash leaves the old version or the new one.
import { randomUUID } from "node:crypto";
import { renameSync } from "node:fs";
import { chmod, mkdir, open, readdir, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { retryOnCodes, type Sleep } from "../async/retry.ts";
import { isRunning } from "../process/is-running.ts";
import { errorCodeOf } from "../values/errors.ts";

/** What Windows returns while a scanner, an indexer or a backup holds the file open. */
export const RENAME_RETRY_CODES: readonly string[] = ["EPERM", "EBUSY", "EACCES"];

/** The desktop's retry delays: long enough for a scanner to go through a newly copied folder. */
export const RENAME_BACKOFF_MS: readonly number[] = [100, 200, 400, 800, 1600, 3200, 3200];

/** The retry delays of the server and the engine plugins. */
export const MOVE_BACKOFF_MS: readonly number[] = [200, 400, 600, 800, 1000];

type Rename = (from: string, to: string) => Promise<void>;
type RenameOptions = { renameFn?: Rename; sleep?: Sleep };

const renameRetrying =
  (delaysMs: readonly number[]) =>
  (from: string, to: string, { renameFn = rename, sleep }: RenameOptions = {}) =>
    retryOnCodes(() => renameFn(from, to), { codes: RENAME_RETRY_CODES, delaysMs, sleep });

/** The desktop's rename, which retries while Windows refuses it. */
export const renameWithRetry = renameRetrying(RENAME_BACKOFF_MS);

/** The server's rename, with shorter waits. */
export const moveRetrying = renameRetrying(MOVE_BACKOFF_MS);

/** Blocks the thread. */
export const blockFor = (ms: number) => {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
};

/** `renameWithRetry` for writers that must be done before anything else runs. */
export function renameSyncWithRetry(
  from: string,
  to: string,
  {
    renameSyncFn = renameSync,
    sleepSync = blockFor,
  }: { renameSyncFn?: (from: string, to: string) => void; sleepSync?: (ms: number) => void } = {},
): void {
  for (let tried = 0; ; tried += 1) {
    try {
      renameSyncFn(from, to);
      return;
    } catch (error) {
      const ms = RENAME_BACKOFF_MS[tried];
      if (ms === undefined || !RENAME_RETRY_CODES.includes(errorCodeOf(error) ?? "")) throw error;
      sleepSync(ms);
    }
  }
}

type WholeFileOptions = { mode?: number; move?: Rename };

/**
 * Replaces a file whole: written beside it (mode 0600 by default), flushed, then moved over it.
 * Makes a missing folder with mode 0700 and leaves one that is there as it is.
 */
export async function replaceFileWhole(
  path: string,
  contents: string | Uint8Array,
  { mode = 0o600, move = moveRetrying }: WholeFileOptions = {},
): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const removal = leftoverRemovals.get(path) ?? removeLeftovers(path);
  leftoverRemovals.set(path, removal);
  await removal;
  const temporary = `${path}.${process.pid}.${randomUUID()}.tmp`;
  try {
    const file = await open(temporary, "wx", mode);
    try {
      await file.writeFile(contents);
      await file.sync();
    } finally {
      await file.close();
    }
    await move(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/** The clean-up of leftover temporary files, run once for each file that this process replaces. */
const leftoverRemovals = new Map<string, Promise<void>>();

/** A process that was killed leaves its temporary file, with secrets that may have been deleted since. */
async function removeLeftovers(path: string): Promise<void> {
  const folder = dirname(path);
  for (const name of await readdir(folder).catch(() => [])) {
    if (!name.startsWith(`${basename(path)}.`)) continue;
    const writer = /^\.(\d+)\.[\da-f-]{36}\.tmp$/.exec(name.slice(basename(path).length))?.[1];
    if (!writer || isOtherLiveProcess(Number(writer))) continue;
    await rm(join(folder, name), { force: true }).catch(() => {});
  }
}

/** A leftover with this process's own id is from an earlier process: this one hasn't written yet. */
function isOtherLiveProcess(pid: number): boolean {
  return pid !== process.pid && isRunning(pid);
}

/**
 * Creates a folder that only this user can access, or restricts one that an older version left
 * open.
 */
export async function ensurePrivateDir(directory: string): Promise<void> {
  await mkdir(directory, { recursive: true, mode: 0o700 });
  if (process.platform !== "win32") await chmod(directory, 0o700).catch(() => {});
}

/**
 * Restricts an existing file to this user, for files that are read before they are next written.
 */
export async function ensurePrivateFile(path: string): Promise<void> {
  if (process.platform !== "win32") await chmod(path, 0o600).catch(() => {});
}

/** The desktop's whole-file write of a private file, in a private folder. */
export async function writePrivateFile(path: string, contents: string): Promise<void> {
  await ensurePrivateDir(dirname(path));
  await replaceFileWhole(path, contents, { move: renameWithRetry });
}

/** Whether the path is an accessible folder. */
export async function isExistingDirectory(path: string): Promise<boolean> {
  return stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
}
