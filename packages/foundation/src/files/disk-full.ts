// Recognises a write that failed for lack of space, which the member can fix and should be told of.
import { statfs } from "node:fs/promises";
import { constants } from "node:os";
import { causeChainOf, fieldOf } from "../values/errors.ts";

export const DISK_FULL_MESSAGE = "The disk is full. Free some space, then try again.";

/** SQLite names a full disk, but a used-up quota is any I/O error to it. */
export const DRIVE_FAILS_MESSAGE =
  "The app can't read from or write to the drive that holds its data. Check that it is connected, and that you have space left on it.";

const SQLITE_FULL = 13;
/** Node has no code for a used-up quota, only the system's number. */
const QUOTA_USED_UP = -constants.errno.EDQUOT;

/** Whether the failure, or one of its causes, is a full disk or a used-up disk quota. */
export const isDiskFull = (failure: unknown): boolean => causeChainOf(failure).some(lacksSpace);

/** For another program's failure, of which only the database's or the system's wording arrives. */
export function diskAdviceOn(text: string): string | undefined {
  if (/database or disk is full|no space left on device|disk quota exceeded/i.test(text)) {
    return DISK_FULL_MESSAGE;
  }
  return /disk i\/o error/i.test(text) ? DRIVE_FAILS_MESSAGE : undefined;
}

export async function freeBytesAt(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder);
  return bavail * bsize;
}

function lacksSpace(error: unknown): boolean {
  const code = fieldOf(error, "code");
  if (code === "ERR_SQLITE_ERROR") return fieldOf(error, "errcode") === SQLITE_FULL;
  if (fieldOf(error, "errno") === QUOTA_USED_UP) return true;
  // Linux reports its limit on file watchers with the code of a full disk.
  return code === "ENOSPC" && fieldOf(error, "syscall") !== "watch";
}
