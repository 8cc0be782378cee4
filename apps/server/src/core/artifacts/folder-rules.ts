// What a published folder may hold. These repeat the cloud's own rules, so that a file which it would
// refuse is left out and named instead of failing the whole publish.
import { posix } from "node:path";
import { MIB } from "@ombrelay/foundation/values/amounts";

/** The most that one version of an artifact may hold. */
export type FolderLimits = { maxFiles: number; maxBytes: number };

export const DEFAULT_FOLDER_LIMITS: FolderLimits = { maxFiles: 2000, maxBytes: 25 * MIB };

const PATH_MAX_CHARS = 512;
const SEGMENT_MAX_BYTES = 255;

export const FOLDER_FILE_TYPES: ReadonlyMap<string, string> = new Map([
  ["html", "text/html"],
  ["css", "text/css"],
  ["js", "text/javascript"],
  ["json", "application/json"],
  ["svg", "image/svg+xml"],
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
  ["woff", "font/woff"],
  ["woff2", "font/woff2"],
  ["txt", "text/plain"],
  ["csv", "text/csv"],
  ["md", "text/markdown"],
]);

/** The content type that a file is published as; undefined when it may not be published. */
export const folderFileType = (path: string): string | undefined =>
  FOLDER_FILE_TYPES.get(posix.extname(path).slice(1).toLowerCase());

/** Files that operating systems leave in folders. They are neither published nor mentioned. */
export const isSystemJunk = (name: string): boolean =>
  [".DS_Store", "Thumbs.db", "desktop.ini"].includes(name);

export const isHiddenPath = (path: string): boolean => /(^|\/)\./.test(path);

/** The path as the cloud stores it; undefined when the cloud would refuse it. */
export function normalizeFolderPath(listed: string): string | undefined {
  const path = listed.normalize("NFC");
  const isAllowed =
    path.length <= PATH_MAX_CHARS &&
    !/^[A-Za-z]:|[\p{Cc}\\%?#]/u.test(path) &&
    path.split("/").every(isAllowedName);
  return isAllowed ? path : undefined;
}

const isAllowedName = (name: string) =>
  !["", ".", ".."].includes(name) && Buffer.byteLength(name) <= SEGMENT_MAX_BYTES;
