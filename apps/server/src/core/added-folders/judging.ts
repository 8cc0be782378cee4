// Whether a folder may be added to a chat, how it is recorded, and whether one click may add it.
import { realpath } from "node:fs/promises";
import { pathRulesOf } from "@ombrelay/foundation/files/paths";
import { isExistingDirectory } from "@ombrelay/foundation/files/private-files";
import { plenvoFolders, type Roots } from "@ombrelay/foundation/layout/folder-layout";
import { isInsideAddedFolder, nfc } from "./inside.ts";
import { realPathNow, withoutExtendedPrefix, withWholeRoot } from "./real-place.ts";

export type FolderVerdict =
  | { ok: true; real: string; picked: string }
  | {
      ok: false;
      reason: "not_a_folder" | "unwritable_name" | "holds_disks" | "plenvo_folder";
    };

/** The file system calls that are needed. */
export type FolderDisk = {
  realPath(path: string): Promise<string>;
  isFolder(path: string): Promise<boolean>;
};

const thisDisk: FolderDisk = { realPath: (path) => realpath(path), isFolder: isExistingDirectory };

/** Outside Windows, whole disks are mounted in these folders. */
const DISK_HOLDERS = ["/", "/Volumes", "/mnt", "/media"];

export async function judgeFolder(
  picked: string,
  roots: Roots,
  disk: FolderDisk = thisDisk,
): Promise<FolderVerdict> {
  const found = pathRulesOf(roots.platform).isAbsolute(picked)
    ? await disk.realPath(picked).catch(() => undefined)
    : undefined;
  if (found === undefined || !(await disk.isFolder(found))) {
    return { ok: false, reason: "not_a_folder" };
  }
  const real = asRecorded(found);
  // These characters are wildcards in the engine's rules.
  if (/[*?]/.test(picked + real)) return { ok: false, reason: "unwritable_name" };
  if (roots.platform !== "win32" && DISK_HOLDERS.includes(real)) {
    return { ok: false, reason: "holds_disks" };
  }
  if (await meetsOwnFolders(real, roots)) return { ok: false, reason: "plenvo_folder" };
  return { ok: true, real, picked };
}

/** A folder's real path in the record's form, also when the folder is gone. */
export const realFolderPath = (path: string, disk: FolderDisk = thisDisk): Promise<string> =>
  disk.realPath(path).then(asRecorded, () => nfc(path));

const asRecorded = (real: string) => withWholeRoot(withoutExtendedPrefix(nfc(real)));

/** Whether the folder is, holds or lies in one of the app's own. */
async function meetsOwnFolders(folder: string, roots: Roots) {
  const { platform } = roots;
  for (const own of plenvoFolders(roots).protected) {
    const real = realPathNow(own, ".", platform);
    if (await isInsideAddedFolder(real, folder, platform)) return true;
    if (await isInsideAddedFolder(folder, real, platform)) return true;
  }
  return false;
}

/** Folders of the home, by their names in lower case. */
const HOME_PLACES =
  /^(?:documents|desktop|downloads|pictures|music|movies|videos|icloud ?drive|(?:onedrive|dropbox|google ?drive).*)$/s;

/** Folders in the home that contain one folder for each cloud storage service. */
const HOME_CLOUD_PARENTS = ["library/cloudstorage/", "library/mobile documents/"];

/** Mount points, and how many path segments a folder on a mounted drive has at least below them. */
const MOUNTS = [
  { path: "Volumes/", least: 2 },
  { path: "mnt/", least: 2 },
  { path: "media/", least: 3 },
  { path: "run/media/", least: 3 },
];

/**
 * Whether a real path lies where members keep their own files. There one click adds a folder that the
 * agent asked for; any other the member has to pick.
 */
export function inOrdinaryPlace(
  real: string,
  { home, platform }: { home: string; platform: NodeJS.Platform },
): boolean {
  const rules = pathRulesOf(platform);
  if (!rules.isAbsolute(real)) return false;
  const ignoresCase = platform === "win32" || platform === "darwin";
  const folded = (path: string) => (ignoresCase ? nfc(path).toLowerCase() : nfc(path));
  const rootOf = (path: string) => folded(rules.parse(rules.normalize(path)).root);
  const names = namesIn(rules.normalize(real));
  const homeNames = namesIn(rules.normalize(home));

  const isOnHomeDrive = rootOf(real) === rootOf(home);
  const start = names.slice(0, homeNames.length).join("/");
  const below = names.slice(homeNames.length);
  if (isOnHomeDrive && below.length > 0 && folded(start) === folded(homeNames.join("/"))) {
    const path = below.join("/").toLowerCase();
    const isCloudFolder = HOME_CLOUD_PARENTS.some((parent) => path.startsWith(parent));
    return isInSight(below) && (isCloudFolder || HOME_PLACES.test(namesIn(path)[0] ?? ""));
  }

  if (platform === "win32") {
    // The first two segments of a network path are the computer and the share.
    const isShare = rootOf(real).startsWith("\\\\");
    const own = names.slice(isShare ? 2 : 1);
    return (isShare || !isOnHomeDrive) && own.length > 0 && isInSight(own);
  }
  return MOUNTS.some(({ path, least }) => {
    const own = names.slice(namesIn(path).length);
    return names.join("/").startsWith(path) && own.length >= least && isInSight(own);
  });
}

const namesIn = (path: string) => path.split(/[\\/]+/).filter(Boolean);

const isInSight = (names: string[]) => !names.some((name) => name.startsWith("."));
