// Finds files in a chat's added folders while the member types their names.
import { opendir } from "node:fs/promises";
import { join } from "node:path";
import { pathOnDisk } from "@ombrelay/foundation/files/look-up";
import { searchable } from "@ombrelay/foundation/values/texts";
import { isInsideAddedFolder } from "./inside.ts";

/** The most entries that are visited, in all folders together. */
const MOST_ENTRIES = 20_000;

/** How long a walk is cached, so that one walk serves every keystroke of a name. */
const WALK_KEPT_MS = 15_000;

type Found = {
  folder: string;
  /** Relative to the folder, with "/" separators. A folder's path ends in "/". */
  path: string;
  /** The path as it is compared. */
  text: string;
};

/** Full paths, the best match first. A folder's ends in the separator. */
export async function searchAddedFolders(
  folders: readonly string[],
  removed: readonly string[],
  query: string,
  limit: number,
  mostEntries = MOST_ENTRIES,
): Promise<string[]> {
  const wanted = searchable(query.trim());
  const matches = (await walkOf(folders, removed, mostEntries)).flatMap((found) => {
    const rank = rankOf(found.text, wanted);
    return rank === undefined ? [] : [{ ...found, rank }];
  });
  matches.sort(
    (a, b) => a.rank - b.rank || a.path.length - b.path.length || a.path.localeCompare(b.path),
  );
  // An added folder may lie in another one, and its files would be named twice.
  const paths = new Set<string>();
  for (const { folder, path } of matches) {
    if (paths.size === limit) break;
    paths.add(join(folder, path));
  }
  return [...paths];
}

/** How well a path matches: 0 is best, undefined is no match. */
function rankOf(path: string, wanted: string): number | undefined {
  const end = path.endsWith("/") ? path.length - 1 : path.length;
  const name = path.slice(path.lastIndexOf("/", end - 1) + 1, end);
  if (name.startsWith(wanted)) return 0;
  if (name.includes(wanted)) return 1;
  if (path.includes(wanted)) return 2;
  let at = -1;
  const isInOrder = [...wanted.replace(/\s/g, "")].every((letter) => {
    at = path.indexOf(letter, at + 1);
    return at >= 0;
  });
  return isInOrder ? 3 : undefined;
}

const walks = new Map<string, Promise<Found[]>>();

function walkOf(...asked: Parameters<typeof walkFolders>): Promise<Found[]> {
  const key = JSON.stringify(asked);
  const known = walks.get(key);
  if (known) return known;
  const walk = walkFolders(...asked);
  walks.set(key, walk);
  setTimeout(() => walks.delete(key), WALK_KEPT_MS).unref();
  return walk;
}

async function walkFolders(
  folders: readonly string[],
  removed: readonly string[],
  mostEntries: number,
): Promise<Found[]> {
  const found: Found[] = [];
  let left = mostEntries;
  for (const [at, recorded] of folders.entries()) {
    const folder = await pathOnDisk(recorded);
    // The budget that a small folder doesn't use goes to the folders after it.
    const share = Math.floor(left / (folders.length - at));
    left -= await walkFolder(folder, removed, share, found);
  }
  return found;
}

/** Returns how many entries it looked at. Links are not followed. */
async function walkFolder(
  folder: string,
  removed: readonly string[],
  share: number,
  found: Found[],
): Promise<number> {
  let seen = 0;
  const waiting = [""];
  while (seen < share) {
    const current = waiting.pop();
    if (current === undefined) break;
    for await (const entry of entriesOf(join(folder, current))) {
      if (seen === share) break;
      seen += 1;
      if (entry.name.startsWith(".") || entry.name === "node_modules") continue;
      const isFolder = entry.isDirectory();
      if (!isFolder && !entry.isFile()) continue;
      const path = current + entry.name + (isFolder ? "/" : "");
      if (isFolder) {
        if (await isRemoved(join(folder, path), removed)) continue;
        waiting.push(path);
      }
      found.push({ folder, path, text: searchable(path) });
    }
  }
  return seen;
}

/** An unreadable folder counts as empty. */
async function* entriesOf(folder: string) {
  try {
    yield* await opendir(folder, { bufferSize: 500 });
  } catch {}
}

/** Whether this exact folder was removed, in any spelling. A removed parent doesn't count. */
async function isRemoved(folder: string, removed: readonly string[]) {
  for (const other of removed) {
    if ((await isInsideAddedFolder(other, folder)) && (await isInsideAddedFolder(folder, other)))
      return true;
  }
  return false;
}
