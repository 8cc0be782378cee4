// The only way in which a file's bytes are read for publishing. The agent can replace the file with
// a link, a pipe or a file that keeps growing after any check of its path, so the file is opened
// once and only the opened object is judged.
import type { FileHandle } from "node:fs/promises";
import { CANT_BE_REACHED, isOnDriveAway } from "@ombrelay/foundation/files/drive-away";
import { naming } from "@ombrelay/foundation/files/look-up";
import { mismatchOf, openWithoutFollowing } from "@ombrelay/foundation/files/opened-file";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";

export type UnreadableReason =
  | "link"
  | "gone"
  | "not-a-file"
  | "unreadable"
  | "hard-linked"
  | "too-large"
  | "changed"
  | "outside";

/** Its message continues a sentence that the caller begins with the file's path. */
export class UnreadableFileError extends Error {
  readonly reason: UnreadableReason;
  /** The opened file's size when that is the reason; else 0. */
  readonly size: number;

  constructor(reason: UnreadableReason, message: string, size = 0) {
    super(message);
    this.name = "UnreadableFileError";
    this.reason = reason;
    this.size = size;
  }
}

type Options = {
  /** The real path of the folder that the file must lie in. */
  root: string;
  /** The exact size that the file must have. */
  size?: number;
  /** Without `size`, the most that is read. */
  maxBytes?: number;
};

export async function readGrantedFile(path: string, options: Options): Promise<Buffer> {
  const { root, size, maxBytes = Number.POSITIVE_INFINITY } = options;
  await using file = await openWithoutFollowing(path).catch((error: unknown) =>
    Promise.reject(openFailure(error)),
  );
  const opened = await file.stat({ bigint: true });
  if (!opened.isFile()) throw notAFile();
  if (opened.nlink > 1n) {
    const message = "has another name, which may be outside the workspace";
    throw new UnreadableFileError("hard-linked", message);
  }
  const length = Number(opened.size);
  if (size === undefined && length > maxBytes) {
    throw new UnreadableFileError("too-large", "is too large", length);
  }
  if (size !== undefined && length !== size) throw changedSize(length);

  const mismatch = await mismatchOf(file, opened, path, root);
  if (mismatch === "outside")
    throw new UnreadableFileError("outside", "is not inside the workspace");
  if (mismatch === "replaced") throw new UnreadableFileError("changed", "was replaced");
  // A synced file may have to be fetched only now.
  return await readExactly(file, length)
    .catch(naming(path))
    .catch((error) => Promise.reject(isOnDriveAway(error) ? openFailure(error) : error));
}

async function readExactly(file: FileHandle, length: number): Promise<Buffer> {
  const bytes = Buffer.allocUnsafe(length);
  for (let at = 0; at < length; ) {
    const { bytesRead } = await file.read(bytes, at, length - at, at);
    if (bytesRead === 0) throw changedSize();
    at += bytesRead;
  }
  const { bytesRead: beyond } = await file.read(Buffer.alloc(1), 0, 1, length);
  if (beyond > 0) throw changedSize();
  return bytes;
}

/** Why a file or folder could not be opened. */
export function openFailure(error: unknown): UnreadableFileError {
  if (isOnDriveAway(error)) return new UnreadableFileError("unreadable", CANT_BE_REACHED);
  const code = errorCodeOf(error);
  switch (code) {
    case "ELOOP":
      return new UnreadableFileError("link", "is a link, and a link is not followed");
    case "ENOENT":
    case "ENOTDIR":
      return new UnreadableFileError("gone", "is not there any more");
    case "ENXIO":
    case "EISDIR":
      return notAFile();
    default:
      return new UnreadableFileError(
        "unreadable",
        `could not be opened (${code ?? "unknown error"})`,
      );
  }
}

const notAFile = () => new UnreadableFileError("not-a-file", "is not a regular file");
const changedSize = (size?: number) => new UnreadableFileError("changed", "changed size", size);
