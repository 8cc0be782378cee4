// The previous release's shell left a snapshot for the window, which takes it in once.
import { readFile, rename } from "node:fs/promises";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { MigrationChannels } from "@ombrelay/types/desktop/move";
import type { Handlers } from "../bridge/handlers.ts";

/**
 * The caller chooses both paths; the rename in "ack" stays atomic only while they lie on one
 * volume.
 */
type Files = { migrationSnapshotFile: string; migrationSnapshotDoneFile: string };

const isMissing = (error: unknown) => errorCodeOf(error) === "ENOENT";

/**
 * Reading leaves the file where it is, and only "ack" moves it away. A window that closes between
 * the two calls can therefore read the snapshot again.
 */
export const createMigrationChannels = (files: Files): Handlers<MigrationChannels, unknown> => ({
  async "ombrelay:migration:read"() {
    try {
      const snapshot = fieldsOf(JSON.parse(await readFile(files.migrationSnapshotFile, "utf8")));
      // The number 1 is required: a file with version "1" or 2 gives null, as a missing file does,
      // but without a warning.
      return snapshot.version === 1 ? snapshot : null;
    } catch (error) {
      // The parser's message quotes the file, and so may quote a token.
      const reason = error instanceof SyntaxError ? "it is not JSON" : error;
      if (!isMissing(error)) console.warn("[migration] failed to read snapshot", reason);
      return null;
    }
  },

  async "ombrelay:migration:ack"() {
    try {
      await rename(files.migrationSnapshotFile, files.migrationSnapshotDoneFile);
      return { ok: true, moved: true };
    } catch (error) {
      if (!isMissing(error)) console.warn("[migration] failed to rename snapshot", error);
      // A repeated "ack" finds the file gone and gets ok: true, moved: false. After any other
      // error ok is false.
      return { ok: isMissing(error), moved: false };
    }
  },
});
