// Real paths of things that may be missing.
import { realpath } from "node:fs/promises";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";

export const realPathOf = (path: string) => realpath(path).catch(() => undefined);

/** Whether `path` lies below `root` once all links in both are resolved. */
export async function liesStrictlyInside(root: string, path: string): Promise<boolean> {
  const [realRoot, real] = await Promise.all([realPathOf(root), realPathOf(path)]);
  if (realRoot === undefined || real === undefined) return false;
  return isOrLiesIn(realRoot, real) && !isOrLiesIn(real, realRoot);
}
