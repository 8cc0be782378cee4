import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { hasSkillFile } from "./copy-scan.ts";
import { listFiles } from "./folder-files.ts";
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

/**
 * Whether both folders hold the same skill. Other skills in them don't count, since a save leaves those
 * there. False when either holds a link or can't be read.
 */
export async function holdSameSkill(a: string, b: string): Promise<boolean> {
  try {
    const files = await filesOfSkill(a);
    // The sizes first, since a saved skill may hold files of any size.
    if (!isDeepStrictEqual(files, await filesOfSkill(b))) return false;
    for (const { path } of files) {
      const bytes = await readFile(join(a, path));
      if (!bytes.equals(await readFile(join(b, path)))) return false;
    }
    return true;
  } catch {
    return false;
  }
}

async function filesOfSkill(folder: string) {
  const listing = await listFiles(folder);
  if ("error" in listing) throw new Error(listing.error);
  const others = await otherSkillsIn(folder);
  const isOwn = (path: string) => !others.some((other) => isOrLiesIn(other, join(folder, path)));
  return listing.files.filter(({ path }) => isOwn(path));
}
