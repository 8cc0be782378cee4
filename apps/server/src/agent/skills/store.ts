// The member's skills: listed, saved, renamed and removed in Your content's skills folder.
import { mkdir } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { unlessMissing } from "@ombrelay/foundation/files/look-up";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { textOf } from "@ombrelay/foundation/values/texts";
import { changeFrontmatter, parseFrontmatter } from "@ombrelay/skills/front-matter";
import { skillName } from "@ombrelay/skills/front-matter-lines";
import { removeSkillFolder } from "@ombrelay/skills/remove-skill";
import { newerTextRefusal, noteShownText } from "@ombrelay/skills/shown-texts";
import { skillFoldersIn } from "@ombrelay/skills/skill-folders";
import { ApiError } from "../../core/http/errors.ts";
import { CannotLookAt, resolveRealEntryPath } from "../../core/real-paths/real-paths.ts";
import { parseSkillEntry, readSkillName, type SkillListItem } from "./heads.ts";
import { readSkillFile, writeSkillFile } from "./skill-file.ts";
import { validateDescription, validateSkillName } from "./skill-rules.ts";

/** The one folder of the member's skills, whatever the workspace. */
export const appSkillsDir = (home?: string): string => serverRoots({ home }).content.skills;

/** The skills of a folder, each name once: the first the system lists wins. */
export async function listSkills(folder: string = appSkillsDir()): Promise<SkillListItem[]> {
  const names = new Set<string>();
  return (await listSkillsInDir(folder)).filter(({ name }) => !names.has(name) && names.add(name));
}

const foldersOf = async (folder: string) =>
  (await skillFoldersIn(folder).catch(unlessMissing)) ?? [];

export async function listSkillsInDir(folder: string): Promise<SkillListItem[]> {
  const skills = await mapBounded(await foldersOf(folder), (skill) =>
    parseSkillEntry(join(skill, "SKILL.md"), basename(skill)),
  );
  return skills.filter((skill) => skill !== undefined);
}

/** A skill as the member edited it: `content` is its whole SKILL.md. */
export type SkillToSave = { name: string; content: string; description?: string };

/** The text that a save writes. Its front matter gets the name and, where it has none, the description. */
export function buildSkillContent({ name: given, content, description }: SkillToSave) {
  const name = given.trim();
  validateSkillName(name);
  if (!content) throw new ApiError(400, "invalid_skill_content", "Skill content is required");
  const { data, body } = readable(content);
  const written = textOf(data["name"]);
  if (written && written !== name) {
    const message = "Skill frontmatter name must match payload name";
    throw new ApiError(400, "invalid_skill_name", message);
  }
  const own = textOf(data["description"]);
  validateDescription(own || description);
  // One that is there stays as written: the end of "Sums up #general" is a comment to YAML.
  const changes = own ? { name } : { name, description };
  const text = changeFrontmatter(content, changes) + body.replace(/^\n/, "");
  return { name, content: text.endsWith("\n") ? text : `${text}\n` };
}

function readable(content: string) {
  try {
    return parseFrontmatter(content);
  } catch (error) {
    const message = `The skill's front matter can't be read. ${messageOf(error)}`;
    throw new ApiError(400, "invalid_skill_content", message, undefined, { cause: error });
  }
}

/**
 * Overwrites the skill at `shown`, else the one of that name, or creates a folder named after it. A text
 * that is newer than the one in the window is only replaced when the member `wasShown` that.
 */
export async function upsertSkill(
  folder: string,
  skill: SkillToSave,
  shown?: string,
  { wasShown = false } = {},
) {
  const { name, content } = buildSkillContent(skill);
  // The engine may still list it under a former name.
  const isStill = shown !== undefined && [name, null].includes(await nameWrittenIn(shown));
  const known = isStill ? shown : await findSkill(folder, name);
  const path = known ?? join(folder, name, "SKILL.md");
  if (!known) {
    // Read by its path, since a disk that ignores letter case finds a folder of another spelling.
    const occupant = await nameWrittenIn(path);
    // In a group folder, the others would become part of this skill, and be removed with it.
    const isGroup = (await foldersOf(folder)).some((other) => dirname(other) === dirname(path));
    if (isGroup || (occupant !== null && occupant !== name)) {
      const message = `A skill named differently already uses the folder ${name}`;
      throw new ApiError(409, "skill_folder_taken", message);
    }
    await mkdir(dirname(path), { recursive: true });
  }
  const found = known && !wasShown ? await readSkillFile(path).catch(() => null) : null;
  const newer = newerTextRefusal(path, found, content);
  if (newer) throw new ApiError(409, "skill_changed", newer);
  const action = await writeSkillFile(path, content);
  noteShownText(path, content);
  return { path, action };
}

/** The line-based reader also finds the name in front matter that is no valid YAML. */
const nameWrittenIn = async (path: string) =>
  (await readSkillName(path)) ?? skillName(await readSkillFile(path).catch(() => null));

/** The SKILL.md of that name. One that isn't listed, as it lacks a description, comes last. */
async function findSkill(folder: string, name: string): Promise<string | undefined> {
  const listed = (await listSkillsInDir(folder)).filter((skill) => skill.name === name);
  if (listed.length > 1) {
    const message = `Several of your skills are named ${name}, and the agent doesn't say now which one it uses. Try again, or rename one of them.`;
    throw new ApiError(409, "skill_name_taken", message);
  }
  if (listed[0]) return listed[0].path;
  for (const skill of await foldersOf(folder)) {
    const path = join(skill, "SKILL.md");
    if ((await readSkillName(path)) === name) return path;
  }
  return undefined;
}

/**
 * Removes the folder of a SKILL.md, whatever the skill is called, except for other skills in it. If the
 * folder is a link, only the link is removed. A folder reached through a link is not the app's to
 * remove.
 */
export async function deleteSkillAt(folder: string, skillMd: string): Promise<{ path: string }> {
  const path = dirname(skillMd);
  const entry = await resolveRealEntryPath(folder, relative(folder, path)).catch((error) => {
    if (!(error instanceof ApiError) || error instanceof CannotLookAt) throw error;
    const message = "That skill is not in your skills folder";
    throw new ApiError(400, "invalid_skill_path", message, undefined, { cause: error });
  });
  await removeSkillFolder(entry);
  return { path };
}

/** Changes the skill's name alone: its folder and everything else stays. */
export async function renameSkillAt(skillMd: string, newName: string): Promise<void> {
  const name = newName.trim();
  validateSkillName(name);
  const text = await readSkillFile(skillMd);
  const { body } = readable(text);
  const renamed = changeFrontmatter(text, { name }) + body;
  await writeSkillFile(skillMd, renamed);
  noteShownText(skillMd, renamed);
}
