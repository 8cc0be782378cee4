// Opens a file or folder as a double-click would, unless that would run it.
import * as disk from "node:fs/promises";
import { basename, extname } from "node:path";
import { memberCanMend } from "@ombrelay/foundation/files/explain-failure";
import { givenPath, pathOnDisk } from "@ombrelay/foundation/files/look-up";
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { Shell } from "electron";
import { LAUNCHABLE_EXTENSIONS } from "./launchable-extensions.ts";
import { isUnknownNetworkPath, type ListFolders } from "./network-paths.ts";
import { silenceOf } from "./silent-drives.ts";

export type OpenLocalNeeds = {
  shell: Pick<Shell, "openPath" | "showItemInFolder">;
  platform: NodeJS.Platform;
  /** The member's folders, which may lie on a network share. */
  listFolders?: ListFolders;
  fs?: Pick<typeof disk, "realpath" | "stat" | "lstat">;
};

/** Returns "" when the path was opened, otherwise a message for the member. Never throws. */
export async function openLocalPath(
  path: string,
  { shell, platform, listFolders, fs = disk }: OpenLocalNeeds,
): Promise<string> {
  if (await isUnknownNetworkPath(path, listFolders)) {
    return "Not opened: the file is on another computer.";
  }
  const silence = await silenceOf(path);
  if (silence) return silence;
  // From here on only the real path counts: a link named like a document may point at a program.
  let real: string;
  try {
    real = await fs.realpath(await pathOnDisk(await givenPath(path)));
  } catch (error) {
    return memberCanMend(error)?.message ?? "Path not found.";
  }

  const showInstead = (kind: string) => {
    shell.showItemInFolder(real);
    return `Not opened: ${kind} files are shown in their folder instead.`;
  };
  try {
    // Not `extname`, which finds none in a file named just ".bat", though Windows runs it. Asked to open
    // "a.exe.", it runs "a.exe".
    const ending = /(\.[^.]*?)[. ]*$/.exec(basename(real))?.[1]?.toLowerCase() ?? "";
    if (LAUNCHABLE_EXTENSIONS.includes(ending)) return showInstead(ending);
    if (!extname(real) && platform !== "win32") {
      const found = await fs.stat(real).catch(() => undefined);
      if (!found) return "Could not inspect the file.";
      if (found.isFile() && found.mode & 0o111) return showInstead("executable");
    }
    const entry = await fs.lstat(real).catch(() => undefined);
    if (!entry || entry.isSymbolicLink()) {
      return "Not opened: the file changed while it was being opened.";
    }
    return await shell.openPath(real);
  } catch (error) {
    return messageOf(error);
  }
}
