// The member's own skills go into Your content, each of them whole or not at all.
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { copyFolder } from "@ombrelay/foundation/files/copy-folder";
import { entryAt, unlessMissing } from "@ombrelay/foundation/files/look-up";
import { messageOf } from "@ombrelay/foundation/values/errors";
import {
  followLink,
  hasSkillFile,
  SKILL_COPY_REFUSED,
  scanSkill,
} from "@ombrelay/skills/copy-scan";
import { BUNDLED_SKILL_STAMP } from "@ombrelay/skills/names";
import { isTaken, namesIn, remove } from "../staging.ts";
import { DONE, type MoveStepContext, type MoveStepResult, oldFolders } from "../step.ts";

type Skill = {
  source: string;
  /** Its old path, which the report names. */
  label: string;
  /** Its folder's name, after its group's if it has one. */
  key: string;
};

export async function moveSkills(context: MoveStepContext): Promise<MoveStepResult> {
  const taken = new Map<string, string>();
  let failures = 0;
  const failureOf = (label: string) => (error: unknown) => {
    failures += 1;
    context.skipped(label, `could not be copied: ${messageOf(error)}`);
  };

  for (const folder of new Set(oldFolders(context.old, "skills"))) {
    for (const name of await visibleNamesIn(folder)) {
      const label = join(folder, name);
      for (const skill of (await skillsAt(label, name, context).catch(failureOf(label))) ?? []) {
        await copySkill(context, taken, skill).catch(failureOf(skill.label));
      }
    }
  }
  if (failures === 0) return DONE;
  return { status: "partly done", note: `${failures} skill(s) could not be copied` };
}

const visibleNamesIn = async (folder: string) =>
  (await namesIn(folder)).filter((name) => !name.startsWith("."));

/** The one skill that an entry is, or the skills of the group that it is. */
async function skillsAt(label: string, name: string, context: MoveStepContext): Promise<Skill[]> {
  const none = (reason: string) => {
    context.skipped(label, reason);
    return [];
  };
  const found = await lstat(label).catch(unlessMissing);
  if (!found) return none("its name is not UTF-8, so no program could use it as a skill");
  if (!found.isSymbolicLink() && !found.isDirectory()) return none("not a skill folder");
  const followed = found.isDirectory() ? { source: label } : await followLink(label, context.roots);
  if ("refused" in followed) return none(SKILL_COPY_REFUSED[followed.refused]);
  const { source } = followed;
  if (await hasSkillFile(source)) return [{ source, label, key: name }];

  const skills: Skill[] = [];
  const links: string[] = [];
  for (const inner of await visibleNamesIn(source)) {
    const member = { source: join(source, inner), label: join(label, inner) };
    if ((await entryAt(member.source))?.isSymbolicLink()) links.push(member.label);
    else if (await hasSkillFile(member.source)) skills.push({ ...member, key: `${name}/${inner}` });
  }
  if (skills.length === 0) return none("no SKILL.md in it");
  for (const link of links) context.skipped(link, "a link inside a group is not followed");
  return skills;
}

/** `taken` holds the label that took each key, in lower case. */
async function copySkill(context: MoveStepContext, taken: Map<string, string>, skill: Skill) {
  const { source, label, key } = skill;
  const { skills } = context.roots.content;
  const skip = (reason: string) => context.skipped(label, reason);
  if (await isTaken(join(source, BUNDLED_SKILL_STAMP))) {
    return skip("a skill that ships with the app, which seeds its own copy");
  }
  // An older installation kept plugins' skills among the member's. A copy would outlive its plugin.
  if (await hasSkillFile(join(context.roots.agent.plugins, "skills", key))) {
    return skip("a plugin's skill, which came with its plugin");
  }
  const earlier = taken.get(key.toLowerCase());
  if (earlier) return skip(`the name is the same as ${earlier} apart from case, not merged`);
  taken.set(key.toLowerCase(), label);
  const target = join(skills, key);
  if (await isTaken(target)) return skip("already in Your content, not replaced");
  // While another skill fails, every start runs this step again.
  if (context.mode === "first" && context.wasPlaced(target)) {
    return skip("deleted from Your content since it was moved, not brought back");
  }
  const scan = await scanSkill(source);
  if ("reject" in scan) return skip(SKILL_COPY_REFUSED[scan.reject]);

  await context.ensureFreeSpace(scan.bytes, skills);
  const staged = await context.stagePathFor(target);
  try {
    await copyFolder(source, staged);
    await context.place(staged, target);
  } catch (error) {
    await remove(staged); // it holds a SKILL.md, and would be listed as a skill
    throw error;
  }
  for (const { item, reason } of scan.left) context.skipped(item, reason);
}
