// Decides whether a picked folder is a skill that may be imported.
import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { hasSkillFile } from "@ombrelay/skills/copy-scan";
import { skillName } from "@ombrelay/skills/front-matter-lines";
import { isNoise, isSkillMdName, isSkillName } from "@ombrelay/skills/names";
import {
  linkRefusal,
  noNameRefusal,
  plainOpeningRefusal,
  type SkillRefusal,
  secondSkillMdRefusal,
} from "@ombrelay/skills/refusals";
import type { SkillWriteResult } from "@ombrelay/types/desktop/skills";
import { readSkillFile } from "./skill-file.ts";
import { refused } from "./write-results.ts";

const NO_SKILL_MD: SkillRefusal = {
  code: "no_skill_md",
  error:
    "The folder has no `SKILL.md` at its top, so it is not a skill; " +
    "pick the folder that holds the skill's `SKILL.md`.",
};

/**
 * `sourceDir` is the folder that directly holds SKILL.md, which may be a subfolder of the one
 * picked, and `name` comes from `content`.
 */
export type JudgedSkill = { sourceDir: string; name: string; content: string };

/** Whether the name is taken is the caller's question. */
export async function judgeSkillFolder(
  picked: string,
): Promise<JudgedSkill | { failure: SkillWriteResult }> {
  const sourceDir = await skillFolderIn(picked);
  // The layout is checked before anything is read, so a linked SKILL.md is refused and not
  // followed. A null refusal falls through to reading; a string is then the text, and an object is
  // a refusal. An empty text is still a string and goes on to the checks below.
  const content = (await layoutRefusal(sourceDir)) ?? (await readSkillMd(sourceDir));
  if (typeof content !== "string") return { failure: refused(content) };
  const refusal = plainOpeningRefusal(content) ?? noNameRefusal(content);
  if (refusal) return { failure: refused(refusal) };
  const name = skillName(content);
  // The name becomes a folder directly below the skills root, so it must fit the folder name rule
  // before a caller joins it to a path.
  if (isSkillName(name)) return { sourceDir, name, content };
  const error =
    `${name} cannot be imported: a skill's folder is named after it, ` +
    "and a folder name takes lowercase letters, digits and dashes.";
  return { failure: refused({ code: "folder_name", error }) };
}

/** Unpacking a zip often wraps the skill in one more folder. */
async function skillFolderIn(picked: string): Promise<string> {
  if (!(await entryAt(picked))?.isDirectory()) return picked;
  const entries = await readdir(picked, { withFileTypes: true });
  // Two entries are enough to decide. `demo/` beside noise leads into `demo`, while `demo/` beside
  // `notes.txt` keeps the picked folder. It goes down one level at most.
  const [only, second] = entries.filter(({ name }) => !isNoise(name));
  return only?.isDirectory() && !second ? join(picked, only.name) : picked;
}

async function layoutRefusal(folder: string): Promise<SkillRefusal | null> {
  // `entriesBelow` reports what is inside the folder, so a link at the top needs its own check.
  if ((await entryAt(folder))?.isSymbolicLink()) return linkRefusal(basename(folder), "symbolic");
  const paths: string[] = [];
  for await (const { path, isLink } of entriesBelow(folder)) {
    if (isLink) return linkRefusal(path, "symbolic");
    paths.push(path);
  }
  // The listing gives names as they are spelled on disk, so `includes` demands exact capitals.
  // `secondSkillMdRefusal` has the last word here, and its null is the one result that lets the
  // folder through.
  if (paths.includes("SKILL.md") && (await hasSkillFile(folder)))
    return secondSkillMdRefusal(paths);
  // Such as "skill.md", which a disk that ignores letter case also finds by the right name.
  const path = paths.find((path) => path !== "SKILL.md" && isSkillMdName(path));
  if (path === undefined) return NO_SKILL_MD;
  return { code: "no_skill_md", path, error: `Rename \`${path}\` to \`SKILL.md\`, in capitals.` };
}

/** Every entry at any depth, noise included, since an import copies that too. */
async function* entriesBelow(
  folder: string,
  inside = "",
): AsyncGenerator<{ path: string; isLink: boolean }> {
  // A linked folder is yielded but not entered, because a `Dirent` for a link is not a directory.
  // Paths join with "/" on each platform, for example "scripts/run.sh".
  for (const entry of await readdir(join(folder, inside), { withFileTypes: true })) {
    const path = inside + entry.name;
    yield { path, isLink: entry.isSymbolicLink() };
    if (entry.isDirectory()) yield* entriesBelow(folder, `${path}/`);
  }
}

async function readSkillMd(folder: string): Promise<string | SkillRefusal> {
  const read = await readSkillFile(join(folder, "SKILL.md"));
  return "content" in read ? read.content : { ...read.refusal, error: read.error };
}
