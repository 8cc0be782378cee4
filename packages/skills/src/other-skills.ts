import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { hasSkillFile } from "./copy-scan.ts";
import { skillName } from "./front-matter-lines.ts";
import { findSkillFiles } from "./skill-folders.ts";

/** The folders of the skills that lie inside another skill's folder. */
export async function otherSkillsIn(folder: string): Promise<string[]> {
  const others: string[] = [];
  for (const other of (await findSkillFiles(folder)).map((path) => dirname(path))) {
    if (other !== folder && (await isNamedSkill(other))) others.push(other);
  }
  return others;
}

/** A SKILL.md without a name in another skill's folder is one of its templates, and isn't listed. */
const isNamedSkill = async (folder: string): Promise<boolean> =>
  (await hasSkillFile(folder)) &&
  skillName(await readFile(join(folder, "SKILL.md"), "utf8")) !== null;
