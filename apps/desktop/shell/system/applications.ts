// Finds the installed applications that "Open with" offers.
import { readdir, readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import type { Application } from "@ombrelay/types/desktop/system";
import { readDesktopEntry } from "./desktop-entry.ts";

type Kind = {
  folders(home: string): string[];
  /**
   * Compared with the end of the file name by exact case, dot included.
   */
  ending: string;
  describe(path: string): Promise<Application | undefined>;
};

const KINDS: Partial<Record<NodeJS.Platform, Kind>> = {
  darwin: {
    folders: (home) => [
      "/Applications",
      "/System/Applications",
      "/Applications/Utilities",
      join(home, "Applications"),
    ],
    ending: ".app",
    describe: async (path) => ({ name: basename(path, ".app"), appPath: path }),
  },
  linux: {
    folders: (home) => [
      "/usr/share/applications",
      "/usr/local/share/applications",
      join(home, ".local/share/applications"),
    ],
    ending: ".desktop",
    async describe(path) {
      // A failed read becomes empty text instead of a rejection, so one unreadable file does not
      // end the whole listing.
      const entry = readDesktopEntry(await readFile(path, "utf8").catch(() => ""));
      // On Linux `appPath` holds the entry's command, not the path of the `.desktop` file.
      return entry && { name: entry.name, appPath: entry.command };
    },
  },
};

type Needs = {
  platform: NodeJS.Platform;
  realHome: string;
  /**
   * Should resolve to undefined when there is no icon, since a rejection would end the listing.
   */
  smallIconOf(path: string): Promise<string | undefined>;
};

/** Every application, in the order found. What cannot be read is skipped; Windows lists none. */
export async function listApplications({ platform, realHome, smallIconOf }: Needs) {
  const kind = KINDS[platform];
  const found: Application[] = [];
  if (!kind) return found;
  // The set keeps a folder from being read twice: with `/` as home, the last macOS folder is
  // `/Applications` again.
  for (const folder of new Set(kind.folders(realHome))) {
    // A folder that is missing or unreadable counts as empty.
    for (const name of await readdir(folder).catch(() => [])) {
      if (!name.endsWith(kind.ending)) continue;
      const path = join(folder, name);
      const application = await kind.describe(path);
      // The icon is looked up by the path of the bundle or entry file, not by `appPath`.
      if (application) found.push({ ...application, icon: await smallIconOf(path) });
    }
  }
  return found;
}
