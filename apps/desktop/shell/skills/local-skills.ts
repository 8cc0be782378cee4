// The skills in a list of root folders. What is listed is exactly what opens, saves and is removed.
import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { hasSkillFile } from "@ombrelay/skills/copy-scan";
import { listFiles } from "@ombrelay/skills/folder-files";
import { skillDescription, skillName, skillTrigger } from "@ombrelay/skills/front-matter-lines";
import { linkRefusal, type SkillRefusal } from "@ombrelay/skills/refusals";
import { removeSkillFolder } from "@ombrelay/skills/remove-skill";
import { skillFoldersIn } from "@ombrelay/skills/skill-folders";
import type { LocalSkill, SkillFile } from "@ombrelay/types/desktop/skills";
import { liesStrictlyInside } from "./disk.ts";
import { skillTextOf } from "./skill-file.ts";

type Roots = readonly string[];

export const byName = (a: LocalSkill, b: LocalSkill) => a.name.localeCompare(b.name);

/** Each name once, the first root's first. A root that can't be read holds nothing. */
export async function listSkillsInRoots(roots: Roots): Promise<LocalSkill[]> {
  const folders = await mapBounded(roots, (root) => skillFoldersIn(root).catch(() => []));
  const skills = await mapBounded(folders.flat(), describeSkill);
  const names = new Set<string>();
  return skills.filter(({ name }) => !names.has(name) && names.add(name)).sort(byName);
}

async function describeSkill(path: string): Promise<LocalSkill> {
  const text = await skillTextOf(join(path, "SKILL.md"));
  const description = skillDescription(text);
  const trigger = skillTrigger(text);
  return {
    name: skillName(text) ?? basename(path),
    path,
    ...(description && { description }),
    ...(trigger && { trigger }),
  };
}

export const findSkillFolder = async (roots: Roots, name: string): Promise<string | undefined> =>
  (await listSkillsInRoots(roots)).find((skill) => skill.name === name)?.path;

type Place = {
  folder: string;
  /** Why whatever is there must not be replaced. */
  refusal: SkillRefusal | null;
};

/**
 * Where the member's skill of that name lies, which may be in a group folder or in a folder of
 * another name, else where it would be put.
 */
export async function placeOf(root: string, name: string): Promise<Place> {
  const folder = await findSkillFolder([root], name);
  if (!folder) return newPlace(join(root, name));
  // Behind a linked group folder lie another app's files.
  const group = dirname(folder);
  const isOwn = group === root || (await liesStrictlyInside(root, group));
  return { folder, refusal: isOwn ? null : linkRefusal(basename(group), "symbolic") };
}

/** The folder may be taken: a renamed skill keeps its folder, and a group folder has any name. */
async function newPlace(folder: string): Promise<Place> {
  const grouped = await skillFoldersIn(folder).catch(() => []);
  if (grouped.length === 0 && !(await hasSkillFile(folder))) return { folder, refusal: null };
  const error = `${folder} holds a skill of another name and can't be replaced; rename that folder or the skill.`;
  return { folder, refusal: { code: "exists", error } };
}

export async function findSkillMd(roots: Roots, name: string): Promise<string | null> {
  const folder = await findSkillFolder(roots, name);
  return folder ? join(folder, "SKILL.md") : null;
}

/**
 * Returns false when the root has no such skill. Skill installers link a skill or a whole group into
 * the root: then the link is removed, and its target stays.
 */
export async function removeSkill(root: string, name: string): Promise<boolean> {
  const folder = await findSkillFolder([root], name);
  if (!folder) return false;
  const top = join(root, relative(root, folder).split(sep, 1)[0]!);
  for (const path of [top, folder]) {
    if (!(await entryAt(path))?.isSymbolicLink()) continue;
    await removeRetrying(path);
    return true;
  }
  if (!(await liesStrictlyInside(root, folder))) return false;
  await removeSkillFolder(folder);
  return true;
}

/** A folder's files; null when it holds a link or can't be read. */
export async function filesIn(folder: string): Promise<SkillFile[] | null> {
  try {
    const listing = await listFiles(folder);
    return "files" in listing ? listing.files : null;
  } catch {
    return null;
  }
}

async function filesOf(folder: string): Promise<SkillFile[] | null> {
  const isSkill = (await entryAt(folder))?.isDirectory() && (await hasSkillFile(folder));
  return isSkill ? filesIn(folder) : null;
}

export async function skillFolderFiles(roots: Roots, name: string): Promise<SkillFile[] | null> {
  const folder = await findSkillFolder(roots, name);
  return folder ? filesOf(folder) : null;
}

/** The files of the skill at a folder or SKILL.md, if it lies in one of the roots. */
export async function skillFilesInRoots(roots: Roots, path: string): Promise<SkillFile[] | null> {
  if (!isAbsolute(path)) return null;
  const folder = basename(path) === "SKILL.md" ? dirname(path) : path;
  const inside = await mapBounded(roots, (root) => liesStrictlyInside(root, folder));
  return inside.includes(true) ? filesOf(folder) : null;
}
