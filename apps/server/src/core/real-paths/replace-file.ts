import { randomUUID } from "node:crypto";
import { rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { moveRetrying, RENAME_RETRY_CODES } from "@ombrelay/foundation/files/private-files";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { ApiError } from "../http/errors.ts";

type Options = {
  /** The new file's permissions; the system's default unless given. */
  mode?: number;
  platform?: NodeJS.Platform;
  move?: (from: string, to: string) => Promise<void>;
};

/**
 * Replaces one of the member's files whole, so that no reader ever sees half of it. A link at the path
 * is replaced, never written through.
 */
export async function replaceFile(
  path: string,
  data: string | Uint8Array | AsyncIterable<Uint8Array>,
  { mode, platform = process.platform, move = moveRetrying }: Options = {},
): Promise<void> {
  // Truncated, since a name of the maximum length would have no space for the suffix.
  const name = `${basename(path).slice(0, 60)}.tmp-${randomUUID()}`;
  const temporary = join(dirname(path), name);
  try {
    await writeFile(temporary, data, { flag: "wx", flush: true, mode });
    await move(temporary, path).catch((error) => {
      if (platform !== "win32" || !RENAME_RETRY_CODES.includes(errorCodeOf(error) ?? "")) {
        throw error;
      }
      const message = "The file is open in another program. Close it there and save again.";
      throw new ApiError(409, "file_locked", message, undefined, { cause: error });
    });
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}
