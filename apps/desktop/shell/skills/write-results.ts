/*
 * Builds the results of skill writes on top of the shared exec result, so that a refusal carries
 * both its sentence and its code.
 */
import { frontmatterValue } from "@ombrelay/skills/front-matter-lines";
import { refusalCode, type SkillRefusal } from "@ombrelay/skills/refusals";
import { execResult } from "@ombrelay/types/desktop/exec-result";
import type { SkillWriteResult } from "@ombrelay/types/desktop/skills";

export const failed = (sentence: string): SkillWriteResult => execResult(false, "", sentence);

export const refused = (refusal: SkillRefusal): SkillWriteResult => ({
  ...failed(refusal.error),
  refusal: refusalCode(refusal),
});

/** A success, with a note when the written SKILL.md has no description. */
export function written(sentence: string, skillMd: string): SkillWriteResult {
  // Only null counts as lacking. Spreading false adds nothing, so a described skill's result has
  // no note key at all.
  const lacksDescription = frontmatterValue(skillMd, ["description"]) === null;
  return { ...execResult(true, sentence), ...(lacksDescription && { note: "no_description" }) };
}
