// Where copies lie. `directory` is always a folder of an inbox. A copy is named by the attached bytes,
// since the engine hands a plugin those and not the place they came from.
import { lstat, mkdir, realpath } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import type { CopyKind } from "./kinds.ts";

/** The folder of a workbook's copy, or the file of any other, for bytes with this SHA-256. */
export const copyPlaceFor = (directory: string, digest: string, kind?: CopyKind): string =>
  join(directory, kind === "xlsx" ? digest : `${digest}.txt`);

export const textCopyPathFor = (directory: string, bytes: Uint8Array): string =>
  copyPlaceFor(directory, digestOf(bytes));

export const excelCopyDirectoryFor = (directory: string, bytes: Uint8Array): string =>
  copyPlaceFor(directory, digestOf(bytes), "xlsx");

/** The file of a workbook's copy that lists the others. */
export const excelHeaderIn = (folder: string): string => join(folder, "sheets.txt");

/**
 * Makes `folder`, which is `directory` or lies directly in it. Its name can be foreseen, so a link
 * may have been planted there to lead a copy out of the inbox.
 */
export async function makeFolderInInbox(directory: string, folder: string): Promise<void> {
  const inbox = dirname(directory);
  // The outer one is checked first, or the inner one would be made at the far end of a link.
  for (const path of new Set([directory, folder])) {
    await mkdir(path, { recursive: true });
    const expected = join(await realpath(inbox), relative(inbox, path));
    if (!(await lstat(path)).isDirectory() || (await realpath(path)) !== expected) {
      throw new Error("The text copy's folder is a link out of the inbox.");
    }
  }
}
