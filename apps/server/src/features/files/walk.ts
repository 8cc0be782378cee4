import { readdir } from "node:fs/promises";
import { sep } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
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
 * folder when it returns true. Links are not followed. A folder that is gone or can't be read is
 * skipped, since the agent works here meanwhile.
 */
export async function walkTree(root: string, visit: (entry: FoundEntry) => boolean) {
  async function list(folder: Pick<FoundEntry, "path" | "fullPath">) {
    const inner: FoundEntry[] = [];
    for (const one of await readdir(folder.fullPath, { withFileTypes: true }).catch(() => [])) {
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

  let level = [{ path: "", fullPath: root }];
  while (level.length > 0) level = (await mapBounded(level, list)).flat();
}
