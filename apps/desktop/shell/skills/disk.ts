// Looks at paths that may be missing, where that is an answer and not an error.
import { lstat, realpath } from "node:fs/promises";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";

/** What is at the path, without following a final link. */
export const entryAt = (path: string) => lstat(path).catch(() => undefined);

export const realPathOf = (path: string) => realpath(path).catch(() => undefined);

/** Whether `path` lies below `root` once all links in both are resolved. */
export async function liesStrictlyInside(root: string, path: string): Promise<boolean> {
  const [realRoot, real] = await Promise.all([realPathOf(root), realPathOf(path)]);
  if (realRoot === undefined || real === undefined) return false;
  return isOrLiesIn(realRoot, real) && !isOrLiesIn(real, realRoot);
}
