import { accessSync, constants } from "node:fs";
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
