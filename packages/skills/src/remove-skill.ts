import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { makeWritable } from "@ombrelay/foundation/files/make-writable";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { otherSkillsIn } from "./other-skills.ts";

const SKILL_MD = "SKILL.md";

/**
 * Removes a skill's folder. Other skills in it stay: a collection may have a SKILL.md of its own, and
 * the member sees each of its skills by itself. If the folder is a link, only the link is removed.
 */
export async function removeSkillFolder(folder: string): Promise<void> {
  if (!(await entryAt(folder))?.isDirectory()) return removeRetrying(folder);
  // Nothing can be removed from a read-only folder.
  await makeWritable(folder);
  const others = await otherSkillsIn(folder);
  for (const name of await readdir(folder)) {
    if (name !== SKILL_MD) await removeExcept(join(folder, name), others);
  }
  // Last, so that a skill of which a file couldn't be removed is still listed, and removed next time.
  await removeRetrying(join(folder, SKILL_MD));
  if (others.length === 0) await removeRetrying(folder);
}

async function removeExcept(path: string, kept: readonly string[]): Promise<void> {
  if (kept.includes(path)) return;
  if (!kept.some((other) => isOrLiesIn(path, other))) return removeRetrying(path);
  for (const name of await readdir(path)) await removeExcept(join(path, name), kept);
}
