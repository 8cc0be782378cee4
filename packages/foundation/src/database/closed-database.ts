import { accessSync, constants, statSync } from "node:fs";
import { open } from "node:fs/promises";
import { dirname } from "node:path";
import { unlessMissing } from "../files/look-up.ts";
import { wrongKindMessage } from "../files/wrong-kind.ts";

/**
 * Throws the system's refusal of a database that is closed to this user, as after a start as root.
 * SQLite's own doesn't say which file is meant.
 */
export function assertDatabaseIsOpen(path: string): void {
  for (const file of [dirname(path), path, `${path}-wal`, `${path}-shm`]) {
    try {
      accessSync(file, constants.R_OK | constants.W_OK);
    } catch (error) {
      unlessMissing(error);
      // No database can be made behind a link to nowhere, such as one to an unplugged drive.
      if (wrongKindMessage(error)) throw error;
    }
  }
}

/** SQLite takes an empty file for a new database. A full disk or a crash may have emptied it. */
export function warnOfEmptyDatabase(path: string): void {
  if (statSync(path, { throwIfNoEntry: false })?.size !== 0) return;
  console.warn(
    `[database] ${path} is empty, so the app starts without what it held. Restore the file from a backup to have that again.`,
  );
}

/**
 * Whether the file is shorter than its own header says. While a program is writing it or after a
 * crash it may be, and still be whole with the log beside it: ask only once it couldn't be used.
 */
export async function isDatabaseCutShort(path: string): Promise<boolean> {
  const file = await open(path).catch(() => undefined);
  if (!file) return false;
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(100));
    if (bytesRead < buffer.length) return bytesRead > 0;
    const pageSize = buffer.readUInt16BE(16);
    const isCountValid = buffer.readUInt32BE(24) === buffer.readUInt32BE(92);
    const size = buffer.readUInt32BE(28) * (pageSize === 1 ? 65_536 : pageSize);
    return isCountValid && (await file.stat()).size < size;
  } finally {
    await file.close();
  }
}
