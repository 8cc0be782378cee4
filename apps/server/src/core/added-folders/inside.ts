// Whether a path lies in a folder.
import { lstat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isOrLiesIn, pathRulesOf } from "@ombrelay/foundation/files/paths";

/** Compares the two paths as text. Use it for real paths and for the app's own folders. */
export { isOrLiesIn as isInside };

/**
 * Returns a test of whether one of the folders contains a real path. Fast for thousands of paths.
 */
export function createInsideCheck(
  folders: readonly string[],
  platform: NodeJS.Platform = process.platform,
): (path: string) => boolean {
  const { resolve, sep } = pathRulesOf(platform);
  const spelled = (path: string) => (platform === "win32" ? resolve(path).toLowerCase() : path);
  const known = new Set(folders.map((folder) => spelled(resolve(folder))));
  const lengths = new Set([...known].map(({ length }) => length));
  return (path) => {
    const full = spelled(path);
    for (const length of lengths) {
      const isWhole = full.length === length || full[length] === sep || full[length - 1] === sep;
      if (isWhole && known.has(full.slice(0, length))) return true;
    }
    return false;
  };
}

/** Paths are stored in the record of added folders, and compared with it, in this Unicode form. */
export const nfc = (path: string): string => path.normalize("NFC");

/** For folders a member added: in any Unicode form, and in any letter case where the disk ignores it. */
export async function isInsideAddedFolder(
  folder: string,
  path: string,
  platform: NodeJS.Platform = process.platform,
): Promise<boolean> {
  const [outer, inner] = [nfc(folder), nfc(path)];
  if (isOrLiesIn(outer, inner, platform)) return true;
  // Ask the disk about letter case only when the result depends on it.
  return (
    isOrLiesIn(outer.toLowerCase(), inner.toLowerCase(), platform) && ignoresCase(folder, platform)
  );
}

export async function isInsideAny(folders: readonly string[], path: string): Promise<boolean> {
  for (const folder of folders) if (await isInsideAddedFolder(folder, path)) return true;
  return false;
}

/** Those of the folders that hold the path, in their order. */
export async function foldersHolding(folders: readonly string[], path: string): Promise<string[]> {
  const holding = await Promise.all(folders.map((folder) => isInsideAddedFolder(folder, path)));
  return folders.filter((_, index) => holding[index]);
}

/** Whether the folder's disk takes "Docs" and "dOCS" for one name. */
export async function ignoresCase(
  folder: string,
  platform: NodeJS.Platform = process.platform,
): Promise<boolean> {
  if (platform === "win32") return true;
  const name = basename(folder);
  const swapped = [...name]
    .map((letter) =>
      letter === letter.toLowerCase() ? letter.toUpperCase() : letter.toLowerCase(),
    )
    .join("");
  if (swapped === name) return false;
  const looks = [folder, join(dirname(folder), swapped)].map((path) =>
    lstat(path, { bigint: true }).catch(() => undefined),
  );
  const [own, other] = await Promise.all(looks);
  return own !== undefined && own.dev === other?.dev && own.ino === other.ino;
}
