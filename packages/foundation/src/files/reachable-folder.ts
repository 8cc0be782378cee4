import { isExistingDirectory } from "./private-files.ts";

export type FolderProbe = (folder: string) => Promise<boolean>;

/** A network share whose host is gone can be silent for a minute. */
export const REACHABILITY_TIMEOUT_MS = 2000;

const unanswered = new Map<string, Promise<boolean>>();

/** Whether the folder answers as one in time. */
export async function isReachableFolder(
  folder: string,
  probe: FolderProbe = isExistingDirectory,
  timeoutMs = REACHABILITY_TIMEOUT_MS,
): Promise<boolean> {
  // An open question holds one of the few threads that do all file work: never ask it twice.
  const answer =
    unanswered.get(folder) ??
    probe(folder)
      .catch(() => false)
      .finally(() => unanswered.delete(folder));
  unanswered.set(folder, answer);

  const late = Promise.withResolvers<boolean>();
  const timer = setTimeout(() => late.resolve(false), timeoutMs);
  return Promise.race([answer, late.promise]).finally(() => clearTimeout(timer));
}
