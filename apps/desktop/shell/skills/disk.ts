// Real paths of things that may be missing, and temporary folders.
import { mkdir, mkdtemp, realpath } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";

export const realPathOf = (path: string) => realpath(path).catch(() => undefined);

/** Whether `path` lies below `root` once all links in both are resolved. */
export async function liesStrictlyInside(root: string, path: string): Promise<boolean> {
  const [realRoot, real] = await Promise.all([realPathOf(root), realPathOf(path)]);
  if (realRoot === undefined || real === undefined) return false;
  return isOrLiesIn(realRoot, real) && !isOrLiesIn(real, realRoot);
}

/** Makes a folder in the system's temporary one, which may have been cleaned away since the start. */
export async function makeTemporaryFolder(prefix: string): Promise<string> {
  await mkdir(tmpdir(), { recursive: true, mode: 0o700 });
  return mkdtemp(join(tmpdir(), prefix));
}
