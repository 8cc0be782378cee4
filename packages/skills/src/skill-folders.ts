import { readdir, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { entriesIfPresent, entryAt, exists } from "@ombrelay/foundation/files/look-up";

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

/**
 * Who writes many skills keeps their history here too. The engine has no use for it, and copying or
 * comparing it would take longer than all the skills.
 */
export const HISTORY_FOLDER = ".git";

/**
 * The folder's entries, none when it is missing. Undefined when it can't be read now, as behind a link
 * into a synced folder that is away.
 */
export async function readableEntries(folder: string) {
  const entries = await entriesIfPresent(folder).catch(() => undefined);
  return entries?.length === 0 && (await isBehindLostLink(folder)) ? undefined : entries;
}

async function isBehindLostLink(path: string): Promise<boolean> {
  const found = await entryAt(path);
  if (found) return found.isSymbolicLink() && !(await exists(path));
  return dirname(path) !== path && isBehindLostLink(dirname(path));
}

const NOT_WALKED = [HISTORY_FOLDER, "node_modules"];

/**
 * Every SKILL.md below the folder, depth first. Skips links. A folder that can't be read counts as a
 * skill, whose SKILL.md can't be read either, and so does a folder in the file's place.
 */
export async function findSkillFiles(folder: string): Promise<string[]> {
  const entries = await readableEntries(folder);
  if (!entries) return [join(folder, "SKILL.md")];
  const found: string[] = [];
  for (const entry of entries) {
    const path = join(folder, entry.name);
    if (entry.name === "SKILL.md" && !entry.isSymbolicLink()) found.push(path);
    const isWalked = entry.isDirectory() && !NOT_WALKED.includes(entry.name);
    if (isWalked) found.push(...(await findSkillFiles(path)));
  }
  return found;
}
