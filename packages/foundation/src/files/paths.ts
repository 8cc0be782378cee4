import { posix, win32 } from "node:path";

/** The path rules of a platform, whatever the host is. */
export const pathRulesOf = (platform: NodeJS.Platform) => (platform === "win32" ? win32 : posix);

/** The form in which paths are compared: absolute, and in lower case on Windows. */
export function pathKeyOf(path: string, platform: NodeJS.Platform = process.platform): string {
  const full = pathRulesOf(platform).resolve(path);
  return platform === "win32" ? full.toLowerCase() : full;
}

/** The path with a "~" at its start read as a shell reads it. */
export const withHome = (path: string, home: string): string =>
  path.replace(/^~(?=$|[\\/])/, () => home);

/** Whether `path` is `folder` or lies in it, by the platform's rules; Windows ignores case. */
export function isOrLiesIn(
  folder: string,
  path: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const rules = pathRulesOf(platform);
  const way = rules.relative(pathKeyOf(folder, platform), pathKeyOf(path, platform));
  // A name such as "..cache" only looks like a path that leaves the folder.
  return way !== ".." && !way.startsWith(`..${rules.sep}`) && !rules.isAbsolute(way);
}

/** Whether one of the two folders is, holds or lies in the other. */
export function foldersOverlap(
  a: string,
  b: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  return isOrLiesIn(a, b, platform) || isOrLiesIn(b, a, platform);
}
