import { accessSync, constants, statSync } from "node:fs";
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
