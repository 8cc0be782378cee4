import { realpathSync } from "node:fs";
import { basename, dirname, isAbsolute, join } from "node:path";

/** Where the path leads; when nothing is there, where it would lie. */
export function realPathOf(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return isAbsolute(path) && dirname(path) !== path ? realPlaceOf(path) : path;
  }
}

/** Where the entry itself lies: the links above it are followed, but not the entry if it is one. */
export const realPlaceOf = (path: string): string =>
  join(realPathOf(dirname(path)), basename(path));
