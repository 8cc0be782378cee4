import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";

/**
 * The folders that hold a `SKILL.md`, directly in `root` or one level down in a group folder, in
 * the order the system lists them. Links count as what they lead to. Throws when `root` can't be
 * read.
 */
export async function skillFoldersIn(root: string): Promise<string[]> {
  const found = await mapBounded(await foldersIn(root), async (folder) => {
    if (await isSkill(folder)) return [folder];
    const inGroup = await foldersIn(folder).catch(() => []);
    const areSkills = await mapBounded(inGroup, isSkill);
    return inGroup.filter((_, at) => areSkills[at]);
  });
  return found.flat();
}

const statIfPresent = (path: string) => stat(path).catch(() => undefined);

const isSkill = async (folder: string) =>
  (await statIfPresent(join(folder, "SKILL.md"))) !== undefined;

async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  const paths = await mapBounded(entries, async (entry) => {
    const path = join(folder, entry.name);
    const isFolder =
      entry.isDirectory() || (entry.isSymbolicLink() && (await statIfPresent(path))?.isDirectory());
    return isFolder ? [path] : [];
  });
  return paths.flat();
}
