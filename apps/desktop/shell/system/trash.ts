import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import { entryAt, givenPath, pathOnDisk } from "@ombrelay/foundation/files/look-up";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { normalizeWorkspacePath } from "@ombrelay/foundation/workspaces/ids";
import { isUnknownNetworkPath, type ListFolders } from "./network-paths.ts";

type Needs = {
  listFolders: ListFolders;
  trash(path: string): Promise<void>;
  platform: NodeJS.Platform;
};

/**
 * Moves a file of one of the member's folders to the system's trash. Returns nothing when it is
 * there, otherwise a message for the member. Never throws.
 */
export async function trashFolderFile(path: string, needs: Needs): Promise<string | undefined> {
  const asked = path.trimStart();
  try {
    const place = await placeInFolders(asked, needs);
    if (!place) return `"${asked}" is not in one of your folders.`;
    const entry = await entryAt(place);
    if (!entry) return `"${asked}" is not there.`;
    if (entry.isDirectory()) return `"${asked}" is not a file.`;
    await needs.trash(place);
    return undefined;
  } catch (error) {
    return messageOf(error);
  }
}

/** Where the entry really is, if that is strictly inside one of the folders. */
async function placeInFolders(path: string, { listFolders, platform }: Needs) {
  if (!isAbsolute(path)) return undefined;
  const named = resolve(path);
  if (await isUnknownNetworkPath(named, listFolders)) return undefined;
  await assertDriveAnswers(dirname(named));
  const full = await pathOnDisk(await givenPath(named));
  // Only the parent is resolved, so that a link is trashed and not what it points at.
  const place = join(await normalizeWorkspacePath(dirname(full)), basename(full));

  const ignoresCase = platform === "win32" || platform === "darwin";
  const spelled = (text: string) => (ignoresCase ? text.toLowerCase() : text);
  const folders = await Promise.all(
    (await listFolders()).map((folder) => normalizeWorkspacePath(folder)),
  );
  const parent = spelled(dirname(place));
  return folders.some((folder) => isOrLiesIn(spelled(folder), parent)) ? place : undefined;
}
