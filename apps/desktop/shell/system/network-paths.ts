// Merely asking Windows about a path on another computer makes it sign in there as the member, so
// such paths are judged by their text, before anything touches the disk.
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";

export type ListFolders = () => readonly string[] | Promise<readonly string[]>;

const NETWORK_PATH = /^(?:[\\/]{2}|[\\/]\?\?[\\/])/;
/** Forms that parts of Windows read as another computer while other code reads them as local. */
const AMBIGUOUS_PATH = /^[\\/]{3}|^[\\/]\?\?[\\/]|[\\/]\.{1,2}(?:[\\/]|$)/;

/** Whether the path names another computer and lies in none of the member's folders. */
export async function isUnknownNetworkPath(
  path: string,
  listFolders: ListFolders = () => [],
): Promise<boolean> {
  if (!NETWORK_PATH.test(path)) return false;
  if (AMBIGUOUS_PATH.test(path)) return true;
  try {
    return !(await listFolders()).some((folder) => isOrLiesIn(folder, path, "win32"));
  } catch (error) {
    console.warn("[shell] could not list the member's folders:", error);
    return true;
  }
}
