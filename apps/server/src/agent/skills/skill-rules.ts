// Which names and descriptions a skill may have.
import { MAX_DESCRIPTION, MAX_NAME } from "@ombrelay/skills/draft-rules";
import { isSkillName } from "@ombrelay/skills/names";
import { ApiError } from "../../core/http/errors.ts";

/**
 * The name is judged as given, so callers trim it first, as `buildSkillContent` and
 * `renameSkillAt` do.
 */
export function validateSkillName(name: string): void {
  if (isSkillName(name) && name.length <= MAX_NAME) return;
  const message = `Skill name must be kebab-case (1-${MAX_NAME} chars)`;
  throw new ApiError(400, "invalid_skill_name", message);
}

/**
 * A missing description counts as an empty one and is refused too, with 422 where a bad name gives
 * 400.
 */
export function validateDescription(description = ""): void {
  if (description.length >= 1 && description.length <= MAX_DESCRIPTION) return;
  const message = `Description must be 1-${MAX_DESCRIPTION} characters`;
  throw new ApiError(422, "invalid_description", message);
}
