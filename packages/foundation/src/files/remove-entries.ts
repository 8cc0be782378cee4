// Removes entries that another program may still hold open. A link is removed, never its target.
import { mkdir, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { retryOnCodes, type Sleep } from "../async/retry.ts";
import { entryAt } from "./look-up.ts";
import { MOVE_BACKOFF_MS, RENAME_RETRY_CODES } from "./private-files.ts";

/** A folder that was written to meanwhile is retried as well. */
const HELD_CODES = [...RENAME_RETRY_CODES, "ENOTEMPTY"];

type Remove = (path: string) => Promise<void>;

const removeNow: Remove = (path) => rm(path, { recursive: true, force: true });

/** Removes a file, a link or a whole folder, and does nothing when there is none. */
export const removeRetrying = (
  path: string,
  { remove = removeNow, sleep }: { remove?: Remove; sleep?: Sleep } = {},
): Promise<void> =>
  // Not `rm`'s own `maxRetries`, whose retries multiply with each level of folders.
  retryOnCodes(() => remove(path), { codes: HELD_CODES, delaysMs: MOVE_BACKOFF_MS, sleep });

/** Leaves an empty folder at the path, even if it was a link to a folder. */
export async function emptyFolder(folder: string): Promise<void> {
  const found = await entryAt(folder);
  if (found?.isSymbolicLink()) await removeRetrying(folder);
  await mkdir(folder, { recursive: true });
  const names = await readdir(folder);
  await Promise.all(names.map((name) => removeRetrying(join(folder, name))));
}
