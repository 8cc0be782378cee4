// Changes the member's own files: those of a project, of Your content, or wherever they save one.
import { constants, type Stats } from "node:fs";
import { access, type FileHandle, lstat, open, readFile, stat } from "node:fs/promises";
import { createJobQueues } from "../async/job-queue.ts";
import { openWithoutFollowing } from "./opened-file.ts";
import { moveRetrying } from "./private-files.ts";
import { withTemporaryFile } from "./temporary-files.ts";

/** All changes that this process makes to one path. What a job finds there stays until it ends. */
export const changesByPath = createJobQueues();

type Options = {
  /** The permissions of a file that isn't there yet; the system's default unless given. */
  mode?: number;
  move?: (from: string, to: string) => Promise<void>;
  /** Runs right before the change, and may throw to leave the file as it is. */
  beforeChange?: () => Promise<unknown>;
};

/**
 * Replaces the file whole, so that no reader meets half of it. It keeps its owner, its group and its
 * permissions, and isn't replaced when it may not be written. A link at the path is replaced, never
 * written through. Returns the state of the file as written, whatever others do to it afterwards.
 */
export async function replaceMemberFile(
  path: string,
  data: string | Uint8Array | AsyncIterable<Uint8Array>,
  { mode, move = moveRetrying, beforeChange }: Options = {},
): Promise<Stats> {
  const found = await lstat(path).catch(() => undefined);
  const old = found?.isFile() ? found : undefined;
  if (old) await access(path, constants.W_OK);

  return withTemporaryFile(path, async (temporary) => {
    const file = await open(temporary, "wx", old ? 0o600 : mode);
    let canReplace = true;
    try {
      if (old) canReplace = await takeAccessOf(old, file);
      await file.writeFile(data);
      await file.sync();
    } finally {
      await file.close();
    }
    // A network share sets a file's time once more when it is closed.
    const written = await stat(temporary);
    return changesByPath.run(path, async () => {
      if (!canReplace) return overwrite(path, await readFile(temporary), beforeChange);
      await beforeChange?.();
      await move(temporary, path);
      return written;
    });
  });
}

/** Returns false where the system refuses: a member can't give their file to somebody else. */
async function takeAccessOf({ uid, gid, mode }: Stats, file: FileHandle): Promise<boolean> {
  try {
    const own = await file.stat();
    if (own.uid !== uid || own.gid !== gid) await file.chown(uid, gid);
    await file.chmod(mode & 0o777);
    return true;
  } catch {
    return false;
  }
}

/**
 * Writes into the file itself. What lies beyond its old end comes first, since only that takes space:
 * a full disk then leaves the old text.
 */
async function overwrite(
  path: string,
  bytes: Buffer,
  beforeChange: Options["beforeChange"],
): Promise<Stats> {
  await using file = await openWithoutFollowing(path, constants.O_WRONLY);
  const { size } = await file.stat();
  await beforeChange?.();
  await writeAt(file, bytes.subarray(size), size).catch(async (error) => {
    await file.truncate(size);
    throw error;
  });
  await writeAt(file, bytes.subarray(0, size), 0);
  // Otherwise, what lies beyond the new end is what another program has just added.
  if (size > bytes.length) await file.truncate(bytes.length);
  const written = await file.stat();
  await file.sync();
  return written;
}

async function writeAt(file: FileHandle, bytes: Buffer, position: number): Promise<void> {
  for (let at = 0; at < bytes.length; ) {
    at += (await file.write(bytes, at, bytes.length - at, position + at)).bytesWritten;
  }
}
