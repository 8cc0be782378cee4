// Removes entries that another program may still hold open, and folders that are read-only. A link
// is removed, never its target.
import { rm, rmdir } from "node:fs/promises";
import { dirname } from "node:path";
import { retryOnCodes, type Sleep } from "../async/retry.ts";
import { errorCodeOf } from "../values/errors.ts";
import { makeWritable } from "./make-writable.ts";
import { isOrLiesIn } from "./paths.ts";
import { MOVE_BACKOFF_MS, RENAME_RETRY_CODES } from "./private-files.ts";

/** A folder that was written to meanwhile is retried as well. */
const HELD_CODES = ["EBUSY", "ENOTEMPTY"];
/** Elsewhere a refusal is final, and the waits would hold up a start for each such file. */
const HELD_CODES_ON_WINDOWS = [...RENAME_RETRY_CODES, ...HELD_CODES];

type Remove = (path: string) => Promise<void>;

const removeNow: Remove = (path) => rm(path, { recursive: true, force: true });

async function removeReadOnlyToo(path: string): Promise<void> {
  try {
    await removeNow(path);
  } catch (error) {
    if (!["EACCES", "EPERM"].includes(errorCodeOf(error) ?? "")) throw error;
    // A folder without write permission keeps its entries, and Windows keeps read-only files.
    await makeWritable(path);
    await removeNow(path);
  }
}

/** Removes a file, a link or a whole folder, and does nothing when there is none. */
export const removeRetrying = (
  path: string,
  { remove = removeReadOnlyToo, sleep }: { remove?: Remove; sleep?: Sleep } = {},
): Promise<void> => {
  const codes = process.platform === "win32" ? HELD_CODES_ON_WINDOWS : HELD_CODES;
  // Not `rm`'s own `maxRetries`, whose retries multiply with each level of folders.
  return retryOnCodes(() => remove(path), { codes, delaysMs: MOVE_BACKOFF_MS, sleep });
};

/** Removes the folder and those above it while they are empty, but not `top`. */
export async function removeEmptyFolders(folder: string, top: string): Promise<void> {
  if (!isOrLiesIn(top, folder) || isOrLiesIn(folder, top)) return;
  const isRemoved = await rmdir(folder).then(
    () => true,
    () => false, // it holds something else
  );
  if (isRemoved) await removeEmptyFolders(dirname(folder), top);
}
