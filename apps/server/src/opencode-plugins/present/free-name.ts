import { constants } from "node:fs";
import { copyFile, cp, mkdir, stat } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { numberedName } from "@ombrelay/foundation/files/numbered-name";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";

/**
 * Copies a file or a folder into `folder` under its own name or, where that is taken, as
 * "name (2).ext" and so on. Never overwrites anything. Returns the new path.
 */
export async function copyUnderFreeName(source: string, folder: string): Promise<string> {
  const isFolder = (await stat(source)).isDirectory();
  const extension = isFolder ? "" : extname(source);
  for (let count = 1; ; count += 1) {
    const target = join(folder, numberedName(basename(source), count, extension));
    try {
      // Both fail when the name is taken, so no check beforehand can be overtaken.
      await (isFolder
        ? mkdir(target)
        : copyFile(source, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE));
    } catch (error) {
      if (errorCodeOf(error) === "EEXIST") continue;
      throw error;
    }
    if (isFolder) await cp(source, target, { recursive: true, verbatimSymlinks: true });
    return target;
  }
}
