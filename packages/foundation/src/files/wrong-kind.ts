// Explains a file that stands where the app needs a folder, the reverse, and a link to nowhere.
import { existsSync, lstatSync, type Stats, statSync } from "node:fs";
import { dirname, isAbsolute } from "node:path";
import { causeChainOf, fieldOf } from "../values/errors.ts";

/** A sentence for the member about the entry; undefined when the failure is another one. */
export function wrongKindMessage(failure: unknown): string | undefined {
  for (const link of causeChainOf(failure)) {
    const of = (name: string) => fieldOf(link, name);
    const isRename = of("syscall") === "rename";
    // A rename's `path` is the entry being moved; what stands in the way is at `dest`.
    const path = isRename ? of("dest") : of("path");
    if (typeof path !== "string" || !isAbsolute(path)) continue;
    if (of("code") === "EISDIR")
      return `${path} is a folder, but the app needs a file there. ${MEND}`;
    // EEXIST from `mkdir` may also mean a folder, so the code alone proves nothing and the disk is
    // asked next.
    const isFileInTheWay =
      of("code") === "ENOTDIR" || (of("code") === "EEXIST" && of("syscall") === "mkdir");
    const file = isFileInTheWay && firstOnTheWay(path, isFile);
    if (file) return `${file} is a file, but the app needs a folder there. ${MEND}`;
    // A link to nowhere can make `mkdir` fail with EEXIST too, and `isFile` doesn't match such a
    // link.
    const isLost = of("code") === "ENOENT" || isFileInTheWay;
    const lost = isLost && firstOnTheWay(path, leadsNowhere);
    if (lost) return `${lost} is a link to a place that isn't there. ${MEND_LINK}`;
  }
  return undefined;
}

const MEND = "Move it to another place, then try again.";
const MEND_LINK = "Connect the drive that it leads to or remove the link, then try again.";

/**
 * Checks the parents before the path itself, so the topmost match wins: for `/r/file/a/b` with a
 * file at `/r/file`, it returns `/r/file`. The recursion ends at the root, whose `dirname` is the
 * root again.
 */
function firstOnTheWay(path: string, fits: (path: string) => boolean): string | undefined {
  const parent = dirname(path);
  const above = parent === path ? undefined : firstOnTheWay(parent, fits);
  return above ?? (fits(path) ? path : undefined);
}

/**
 * `lstatSync` sees the link itself, while `existsSync` follows it to its target.
 */
const leadsNowhere = (path: string) =>
  looksLike(lstatSync, path, "isSymbolicLink") && !existsSync(path);

const isFile = (path: string) => looksLike(statSync, path, "isFile");

function looksLike(look: (path: string) => Stats, path: string, is: "isFile" | "isSymbolicLink") {
  try {
    return look(path)[is]();
  } catch {
    // A path that is missing or lies below a file can't be looked at, and so doesn't match.
    return false;
  }
}
