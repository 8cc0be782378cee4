// Removes entries that another program may still hold open. A link is removed, never its target.
import { lstat, mkdir, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { MOVE_BACKOFF_MS, RENAME_RETRY_CODES } from "./private-files.ts";

/** A folder that was written to meanwhile is retried as well. */
const HELD_CODES = [...RENAME_RETRY_CODES, "ENOTEMPTY"];

type Remove = (path: string) => Promise<void>;

const removeNow: Remove = (path) => rm(path, { recursive: true, force: true });

/** Removes a file, a link or a whole folder, and does nothing when there is none. */
export async function removeRetrying(
  path: string,
  { remove = removeNow, sleep = wait as (ms: number) => Promise<unknown> } = {},
): Promise<void> {
  // Not `rm`'s own `maxRetries`, whose retries multiply with each level of folders.
  for (let tried = 0; ; tried += 1) {
    try {
      await remove(path);
      return;
    } catch (error) {
      const ms = MOVE_BACKOFF_MS[tried];
      const code = (error as NodeJS.ErrnoException | undefined)?.code ?? "";
      if (ms === undefined || !HELD_CODES.includes(code)) throw error;
      await sleep(ms);
    }
  }
}

/** Leaves an empty folder at the path, even if it was a link to a folder. */
export async function emptyFolder(folder: string): Promise<void> {
  const found = await lstat(folder).catch(() => undefined);
  if (found?.isSymbolicLink()) await removeRetrying(folder);
  await mkdir(folder, { recursive: true });
  const names = await readdir(folder);
  await Promise.all(names.map((name) => removeRetrying(join(folder, name))));
}
