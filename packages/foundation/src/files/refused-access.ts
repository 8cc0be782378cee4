// Explains a file that the system refuses to this user: which one it is, whose, and what mends it.
import { accessSync, constants, lstatSync } from "node:fs";
import { dirname, isAbsolute } from "node:path";
import { causeChainOf, errorCodeOf, fieldOf } from "../values/errors.ts";

const REFUSED: readonly unknown[] = ["EACCES", "EPERM", "EROFS"];

/** A program that a policy, a virus scanner or its drive forbids. The last code is Windows's. */
const NOT_RUN: readonly unknown[] = ["EACCES", "EPERM", "UNKNOWN"];

/** What changes a folder's list of names, for which the file's own permissions don't matter. */
const OF_THE_FOLDER: readonly unknown[] = ["mkdir", "rename", "rm", "rmdir", "unlink"];

export const isRefusedAccess = (failure: unknown): boolean =>
  REFUSED.includes(errorCodeOf(failure));

/** A sentence for the member about the file; undefined when the failure is another one. */
export function refusedAccessMessage(failure: unknown): string | undefined {
  for (const link of causeChainOf(failure)) {
    const [code, path] = [fieldOf(link, "code"), fieldOf(link, "path")];
    // A program that wasn't found on the search path is named without its folder.
    if (typeof path !== "string" || !isAbsolute(path)) continue;
    if (NOT_RUN.includes(code) && `${fieldOf(link, "syscall")}`.startsWith("spawn")) {
      return `The system doesn't let ${path} run. Check that it is executable, or ask your administrator to allow it.`;
    }
    // Windows lets no program change a file that another one has open.
    if (code === "EBUSY") {
      // A temporary file that was to replace it is gone by now.
      const held = lookAt(path) ? path : (fieldOf(link, "dest") ?? path);
      return `${held} is in use. Close it in other programs, then try again.`;
    }
    if (!REFUSED.includes(code)) continue;
    if (code === "EROFS") {
      // A file is first written under a temporary name, which would tell the member nothing.
      return `${lookAt(path) ? path : dirname(path)} is on a drive that can only be read.`;
    }
    const changesFolder = OF_THE_FOLDER.includes(fieldOf(link, "syscall"));
    // What is moved has two places, and the folder of either may be the closed one.
    const places = [path, fieldOf(link, "dest")].filter((place) => typeof place === "string");
    const culprits = places.map((place) => culpritOf(place, changesFolder));
    return adviceFor(culprits.find((culprit, at) => culprit !== places[at]) ?? path);
  }
  return undefined;
}

/**
 * Looks from the outside in, since a closed folder hides what is in it. Only a refused file is
 * looked at, whose drive has just answered.
 */
function culpritOf(path: string, changesFolder: boolean): string {
  for (const folder of foldersAbove(path)) if (!allows(folder, constants.X_OK)) return folder;
  const isThere = !changesFolder && lookAt(path) !== undefined;
  if (isThere && !allows(path, constants.R_OK | constants.W_OK)) return path;
  const parent = dirname(path);
  return allows(parent, constants.W_OK) ? path : parent;
}

function foldersAbove(path: string): string[] {
  const parent = dirname(path);
  return parent === path ? [] : [...foldersAbove(parent), parent];
}

function adviceFor(path: string): string {
  const found = lookAt(path);
  if (process.platform === "win32" || !found) {
    return `The system refuses access to ${path}. Close it in other programs, or check in its properties that you may read and change it.`;
  }
  const quoted = `'${path.replaceAll("'", "'\\''")}'`;
  if (found.uid === process.getuid?.()) {
    const readable = constants.R_OK | (found.isDirectory() ? constants.X_OK : 0);
    if (allows(path, readable | constants.W_OK)) {
      // macOS keeps programs out of some folders whatever their permissions say.
      return `The system refuses access to ${path}. Allow it in the system's privacy settings.`;
    }
    // The member may have protected it, or a colleague shared it for reading only.
    const state = allows(path, readable)
      ? "can only be read. Unless that is on purpose"
      : "is closed to you. To open it";
    return `${path} ${state}, run in a terminal: chmod u+rwX ${quoted}`;
  }
  // In a folder of the member's, a program that ran as root left it. Elsewhere it may be others' work.
  const isOwn = (folder: string) => lookAt(folder)?.uid === process.getuid?.();
  const isRoots = (entry: string) => lookAt(entry)?.uid === 0 && foldersAbove(entry).some(isOwn);
  if (isRoots(path)) {
    // It left the folder above as well, whose other files would be refused next.
    if (isRoots(dirname(path))) return adviceFor(dirname(path));
    return `${path} belongs to root. To make it yours, run in a terminal: sudo chown -R "$USER" ${quoted}`;
  }
  return `${path} belongs to another user, and you may not change it. Ask its owner, or use another folder.`;
}

function allows(path: string, mode: number): boolean {
  try {
    accessSync(path, mode);
    return true;
  } catch {
    return false;
  }
}

function lookAt(path: string) {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}
