import { access, constants } from "node:fs/promises";
import { firstOf } from "../async/first-of.ts";
import { lookPatiently, NoAnswer } from "./patient-looks.ts";
import { isExistingDirectory } from "./private-files.ts";

export type FolderProbe = (folder: string) => Promise<boolean>;

/** A network share whose host is gone can be silent for a minute. */
export const REACHABILITY_TIMEOUT_MS = 2000;

const runningProbes = new Map<string, Promise<boolean>>();
const lastAnswers = new Map<string, boolean>();

/** A folder that this user can't enter is as good as none: no program can work in it. */
const canBeEntered: FolderProbe = (folder) =>
  lookPatiently(folder, async () => {
    await access(folder, constants.X_OK);
    return isExistingDirectory(folder);
  });

/** For a folder whose drive is only slow, or can't be asked now: what it said last. */
const isAssumedThere = (folder: string) => lastAnswers.get(folder) !== false;

/** Whether the path turns out within the time limit to be a folder that can be entered. */
export async function isReachableFolder(
  folder: string,
  probe: FolderProbe = canBeEntered,
  timeoutMs = REACHABILITY_TIMEOUT_MS,
): Promise<boolean> {
  const probing =
    runningProbes.get(folder) ?? ask(folder, probe).finally(() => runningProbes.delete(folder));
  runningProbes.set(folder, probing);
  // The usual probe fails earlier when the drive is silent.
  const onTimeout = () => probe === canBeEntered && isAssumedThere(folder);
  return firstOf(probing, { ms: timeoutMs, onTimeout });
}

async function ask(folder: string, probe: FolderProbe): Promise<boolean> {
  const answer = await probe(folder).catch((error: unknown) => {
    return error instanceof NoAnswer && !error.wasAsked && isAssumedThere(folder);
  });
  lastAnswers.set(folder, answer);
  return answer;
}
