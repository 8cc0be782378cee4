// Reads and saves a text file that the member also edits by hand.
import { access, constants, readFile, realpath, stat } from "node:fs/promises";
import { renameWithRetry, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";

/** The permissions of a new file, before the member's umask takes its part. */
const USUAL_MODE = 0o666;

/** The file's text, or undefined when there is no such file. */
export const readIfPresent = (path: string) => readFile(path, "utf8").catch(unlessMissing);

/**
 * Replaces the file whole, so that neither a crash nor the engine meets half of it. As with a plain
 * write, a link is followed, the permissions stay and a read-only file is refused.
 */
export async function saveMemberFile(path: string, text: string): Promise<void> {
  const existing = await realpath(path).catch(unlessMissing);
  if (existing) await access(existing, constants.W_OK);
  const mode = existing ? (await stat(existing)).mode & 0o777 : USUAL_MODE;
  await replaceFileWhole(existing ?? path, text, { mode, move: renameWithRetry });
}

function unlessMissing(error: unknown): undefined {
  if (errorCodeOf(error) !== "ENOENT") throw error;
}
