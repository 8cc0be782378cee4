import { readdir } from "node:fs/promises";
import { sep } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { isOnDriveAway } from "@ombrelay/foundation/files/drive-away";
import { isRefusedAccess } from "@ombrelay/foundation/files/refused-access";
import { isTemporaryName } from "@ombrelay/foundation/files/temporary-files";
import { normalizeResolvedRelativePath } from "./relative-path.ts";

export type FoundEntry = {
  /** Relative to the root, with slashes. */
  path: string;
  name: string;
  kind: "file" | "dir";
  fullPath: string;
};

/**
 * Calls `visit` for the regular files and the folders below `root`, in no fixed order, and enters a
 * folder when it returns true. Links are not followed. A folder that is gone is skipped, since the
 * agent works here meanwhile. Returns the folders that may not be read; throws when `root` is one, or
 * can't be reached.
 */
export async function walkTree(root: string, visit: (entry: FoundEntry) => boolean) {
  const closed: FoundEntry[] = [];
  async function list(folder: FoundEntry) {
    const entries = await readdir(folder.fullPath, { withFileTypes: true }).catch((error) => {
      // A share that is away must not look like an empty folder.
      if (!folder.path && (isRefusedAccess(error) || isOnDriveAway(error))) throw error;
      if (isRefusedAccess(error)) closed.push(folder);
      return [];
    });
    const inner: FoundEntry[] = [];
    for (const one of entries) {
      const { name } = one;
      if (!(one.isFile() || one.isDirectory()) || isTemporaryName(name)) continue;
      const shown = name.includes("\\") ? normalizeResolvedRelativePath(name) : name;
      if (!shown) continue;
      const entry: FoundEntry = {
        path: folder.path ? `${folder.path}/${shown}` : shown,
        name,
        kind: one.isFile() ? "file" : "dir",
        fullPath: folder.fullPath + sep + name,
      };
      if (visit(entry) && entry.kind === "dir") inner.push(entry);
    }
    return inner;
  }

  let level: FoundEntry[] = [{ path: "", name: "", kind: "dir", fullPath: root }];
  while (level.length > 0) level = (await mapBounded(level, list)).flat();
  return closed;
}
