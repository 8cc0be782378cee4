// For reading a file that the agent can replace with a link or a pipe after any check of its path:
// open it once, and judge the opened object.
import { type BigIntStats, constants } from "node:fs";
import { type FileHandle, open, readlink, realpath, stat } from "node:fs/promises";
import { isOrLiesIn } from "./paths.ts";

/** Fails with "ELOOP" for a link, and doesn't wait for a pipe's writer. Windows has neither flag. */
export const openWithoutFollowing = (
  path: string,
  access: number = constants.O_RDONLY,
): Promise<FileHandle> =>
  open(path, access | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0));

export const isSameFile = (one: BigIntStats, other: BigIntStats | undefined): boolean =>
  other !== undefined && volumeOf(one) === volumeOf(other) && one.ino === other.ino;

/** Windows may give a volume's whole number for a path, and only its lower half for an open file. */
const volumeOf = ({ dev }: BigIntStats) =>
  process.platform === "win32" ? BigInt.asUintN(32, dev) : dev;

/** Why the opened file isn't the one that `path` names inside the real folder `root`, if it isn't. */
export async function mismatchOf(
  { fd }: FileHandle,
  opened: BigIntStats,
  path: string,
  root: string,
) {
  const isInside = (place: string) => isOrLiesIn(root, place) && !isOrLiesIn(place, root);
  const real = await realpath(path).catch(() => undefined);
  // A folder on the way may be swapped with a link before each look and back after it. On Linux the
  // system itself tells where the opened file lies, or lay when it was removed.
  const place = await readlink(`/proc/self/fd/${fd}`).catch(() => real);
  if ([real, place].some((one) => one !== undefined && !isInside(one))) return "outside";
  const named = real ? await stat(real, { bigint: true }).catch(() => undefined) : undefined;
  return isSameFile(opened, named) ? undefined : "replaced";
}
