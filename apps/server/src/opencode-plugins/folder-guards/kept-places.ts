// In a folder that a member added to a chat, the agent may read, copy, create and change files. It
// may not delete, move or rename one, nor write where a file would later run by itself.
import { basename, dirname, join, relative } from "node:path";
import { isInsideAddedFolder } from "../../core/added-folders/inside.ts";
import { keptRefusal } from "./refusals.ts";
import { wildcardsOf } from "./shell-wildcards.ts";
import { judgePlaces, type ToolCall } from "./tool-calls.ts";

/**
 * Refuses a call that would delete or move a file in an added folder, or write a protected place
 * there.
 */
export async function refuseKeptInAddedFolders(
  { gone, written, placesOf }: Pick<ToolCall, "gone" | "written" | "placesOf">,
  addedFolders: readonly string[],
): Promise<void> {
  if (addedFolders.length === 0) return;
  // Deleting a link removes the link itself, so check its own location as well as its target.
  const placesTaken = async (path: string) => {
    const itself = (await placesOf(dirname(path))).map((folder) => join(folder, basename(path)));
    return [...new Set([...(await placesOf(path)), ...itself])];
  };
  await judgePlaces({ placesOf: placesTaken }, gone, async (place) => {
    if (!isLockFile(place) && (await overlapsAny(addedFolders, place))) {
      throw new Error(keptRefusal(place, "gone"));
    }
  });
  await judgePlaces({ placesOf }, [...new Set([...written, ...gone])], async (place) => {
    for (const folder of addedFolders) {
      if (isKeptPlace(folder, place) && (await isInsideAddedFolder(folder, place))) {
        throw new Error(keptRefusal(place, "settings"));
      }
    }
  });
}

async function overlapsAny(folders: readonly string[], place: string) {
  const wildcards = wildcardsOf(place);
  for (const folder of folders) {
    if (wildcards?.mayMeet(folder)) return true;
    if ((await isInsideAddedFolder(folder, place)) || (await isInsideAddedFolder(place, folder)))
      return true;
  }
  return false;
}

/** Git's hooks and configuration and the settings of editors, at any depth in the folder. */
function isKeptPlace(folder: string, path: string): boolean {
  const names = relative(folder, path).toLowerCase().split(/[\\/]/);
  return names.some(
    (name, at) =>
      name === ".vscode" ||
      name === ".idea" ||
      (name === ".git" && /^(?:hooks|config)$/.test(names[at + 1] ?? "")),
  );
}

/**
 * The lock file that an office program keeps beside an open document, and leaves behind when it
 * crashes.
 */
const isLockFile = (path: string): boolean => /^(?:~\$.*|\.~lock\..*#)$/s.test(basename(path));
