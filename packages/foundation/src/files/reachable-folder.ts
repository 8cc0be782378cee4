import { access, constants } from "node:fs/promises";
import { firstOf } from "../async/first-of.ts";
import { isExistingDirectory } from "./private-files.ts";

export type FolderProbe = (folder: string) => Promise<boolean>;

/** A network share whose host is gone can be silent for a minute. */
export const REACHABILITY_TIMEOUT_MS = 2000;

const runningProbes = new Map<string, Promise<boolean>>();

/** A folder that this user can't enter is as good as none: no program can work in it. */
const canBeEntered: FolderProbe = async (folder) => {
  await access(folder, constants.X_OK);
  return isExistingDirectory(folder);
};

/** Whether the path turns out within the time limit to be a folder that can be entered. */
export async function isReachableFolder(
  folder: string,
  probe: FolderProbe = canBeEntered,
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
