import { firstOf } from "../async/first-of.ts";
import { isExistingDirectory } from "./private-files.ts";

export type FolderProbe = (folder: string) => Promise<boolean>;

/** A network share whose host is gone can be silent for a minute. */
export const REACHABILITY_TIMEOUT_MS = 2000;

const runningProbes = new Map<string, Promise<boolean>>();

/** Whether the path turns out to be a folder within the time limit. */
export async function isReachableFolder(
  folder: string,
  probe: FolderProbe = isExistingDirectory,
  timeoutMs = REACHABILITY_TIMEOUT_MS,
): Promise<boolean> {
  // A hanging probe holds one of the few threads that do all file work, so callers share it.
  const probing =
    runningProbes.get(folder) ??
    probe(folder)
      .catch(() => false)
      .finally(() => runningProbes.delete(folder));
  runningProbes.set(folder, probing);

  return firstOf(probing, { ms: timeoutMs, onTimeout: () => false });
}
