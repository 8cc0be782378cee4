// Hands the member's files to the system: open, show, trash, their icons, and "Open with".
import { dirname } from "node:path";
import { exists, givenPath, pathOnDisk } from "@ombrelay/foundation/files/look-up";
import type { FileIconSize, LocalFileCommands } from "@ombrelay/types/desktop/system";
import type { NativeImage, Shell } from "electron";
import { pathText, rawText, trimmedText } from "../bridge/arguments.ts";
import type { Handlers } from "../bridge/handlers.ts";
import { listApplications } from "../system/applications.ts";
import { isUnknownNetworkPath, type ListFolders } from "../system/network-paths.ts";
import { openLocalPath } from "../system/open-local-path.ts";
import { createOpenWithApp } from "../system/open-with.ts";
import { silenceOf } from "../system/silent-drives.ts";
import { trashFolderFile } from "../system/trash.ts";
import type { SurfaceProbes } from "./surface-probes.ts";

/**
 * Refusals go back to the page as text and are not thrown, so a caller has to look at the result.
 */
const PATH_REQUIRED = "Path is required.";

type Needs = {
  platform: NodeJS.Platform;
  realHome: string;
  shell: Pick<Shell, "openPath" | "showItemInFolder" | "trashItem">;
  getFileIcon(
    path: string,
    options: { size: FileIconSize },
  ): Promise<Pick<NativeImage, "isEmpty" | "toDataURL">>;
  /** Every folder that is the member's, the app's own included. */
  memberFolders: ListFolders;
  /** The local projects, the only folders whose files may be trashed. */
  listProjectFolders: ListFolders;
  mainLogFolder(): string;
  probes?: SurfaceProbes;
};

export function createLocalFileCommands(needs: Needs): Handlers<LocalFileCommands, unknown> {
  const { platform, realHome, shell, memberFolders, probes } = needs;
  // Kept for the life of these commands, because __openWithApp depends on what an earlier
  // __getApplicationsForFile offered.
  const openWith = createOpenWithApp({ platform });
  const open = (path: string, listFolders = memberFolders) =>
    openLocalPath(path, { shell, platform, listFolders });

  async function iconOf(path: string, size: FileIconSize) {
    try {
      const icon = await needs.getFileIcon(path, { size });
      // An empty image counts as no icon, so the page does not get a data URL without a picture.
      return icon.isEmpty() ? undefined : icon.toDataURL();
    } catch {
      return undefined; // The page has an icon of its own for this case.
    }
  }

  return {
    __openPath: (_event, path) => (pathText(path) ? open(pathText(path)) : PATH_REQUIRED),

    __openMainLogFolder() {
      const folder = needs.mainLogFolder();
      // The log folder is passed as the only listed folder, so this call does not depend on
      // memberFolders.
      return open(folder, () => [folder]);
    },

    async __revealItemInDir(_event, given) {
      const named = pathText(given);
      if (!named) return PATH_REQUIRED;
      probes?.noteRevealed(named);
      // This check and the one for a silent drive come before the file is looked up, since the
      // lookup itself would reach out to the other computer or wait on the drive.
      if (await isUnknownNetworkPath(named, memberFolders)) {
        return "Not shown: the file is on another computer.";
      }
      const silence = await silenceOf(named);
      if (silence) return silence;
      // The name may be composed differently on disk, and the shell must get the spelling that is
      // there.
      const path = await pathOnDisk(await givenPath(named));
      if (await exists(path)) return void shell.showItemInFolder(path);
      const parent = dirname(path);
      // At the root, dirname gives the same path again, so there is no parent to fall back on. For
      // a missing docs/gone.md the parent docs is opened instead.
      if (parent === path || !(await exists(parent))) return `Could not find "${path}" on disk.`;
      // Through the guard, since the parent may be an application bundle.
      const refusal = await open(parent);
      // Blank text from open means that it worked, which this command reports as undefined.
      return refusal.trim() ? refusal : undefined;
    },

    // Uses the project folders, a narrower list than the memberFolders of the other commands.
    __trashItem: (_event, path) =>
      trashFolderFile(rawText(path), {
        platform,
        listFolders: needs.listProjectFolders,
        trash: (place) => shell.trashItem(place),
      }),

    async __getFileIcon(_event, given, size) {
      const path = pathText(given);
      // Null covers a blank path, an unknown computer and a silent drive alike, and the icon is
      // not asked for in any of them.
      if (!path || (await isUnknownNetworkPath(path, memberFolders))) return null;
      if (await silenceOf(path)) return null;
      // The runtime has no large ones on macOS.
      const isKnown = size === "small" || (size === "large" && platform !== "darwin");
      return (await iconOf(path, isKnown ? size : "normal")) ?? null;
    },

    async __getApplicationsForFile(_event, path) {
      // The path is only tested for being blank; the list is the same for every file.
      if (!trimmedText(path)) return [];
      const smallIconOf = (file: string) => iconOf(file, "small");
      const applications = await listApplications({ platform, realHome, smallIconOf });
      // An application that was not offered is refused by __openWithApp, so the offers are made
      // before the page gets the list.
      for (const { appPath } of applications) openWith.offer(appPath);
      return applications;
    },

    __openWithApp: (_event, path, appPath) => openWith.open(pathText(path), trimmedText(appPath)),
  };
}
