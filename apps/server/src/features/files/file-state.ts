// What reads and writes both know about a file: its size limit, its revision and its kind.

import type { Stats } from "node:fs";
import { lstat } from "node:fs/promises";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { FILE_SESSION_MAX_FILE_BYTES } from "@ombrelay/types/limits";
import { ApiError } from "../../core/http/errors.ts";

export function assertWithinLimit(size: number): void {
  if (size <= FILE_SESSION_MAX_FILE_BYTES) return;
  const details = { maxBytes: FILE_SESSION_MAX_FILE_BYTES, size };
  throw new ApiError(413, "file_too_large", "File exceeds size limit", details);
}

export const fileRevision = ({ mtimeMs, size }: Pick<Stats, "mtimeMs" | "size">): string =>
  `${Math.floor(mtimeMs)}:${size}`;

export function entryKindOf(entry: Stats): "file" | "dir" | "other" {
  if (entry.isFile()) return "file";
  return entry.isDirectory() ? "dir" : "other";
}

const ABSENT = ["ENOENT", "ENOTDIR", "ENAMETOOLONG"];

/** The entry at a real path, if there is one. Throws where this server may not look. */
export const existingEntryAt = (realPath: string): Promise<Stats | undefined> =>
  lstat(realPath).catch((error) => {
    if (ABSENT.includes(errorCodeOf(error) ?? "")) return undefined;
    throw error;
  });
