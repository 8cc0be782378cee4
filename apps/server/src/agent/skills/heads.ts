// Reads the front matter of a SKILL.md. Only the start of the file is read: the member may copy
// anything into the skills folder, and a huge file must not block the server.
import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { explainFailure, memberCanMend } from "@ombrelay/foundation/files/explain-failure";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { textOf } from "@ombrelay/foundation/values/texts";
import { parseFrontmatter } from "@ombrelay/skills/front-matter";
import { BUNDLED_SKILL_STAMP } from "@ombrelay/skills/names";
import { entryExists } from "../../core/real-paths/real-paths.ts";
import { isLinkRefusal, readSkillFile } from "./skill-file.ts";
import { validateDescription, validateSkillName } from "./skill-rules.ts";

const SKILL_HEAD_BYTES = 16 * 1024;

export type SkillHead = {
  name: string | null;
  description: string;
  /** False for a file that can't be read or parsed here; the engine may still parse it. */
  isRead: boolean;
  /** For a file that the member can mend, such as one that is closed to them: how. */
  refusal?: string;
};

export async function readSkillHead(path: string): Promise<SkillHead> {
  try {
    const { data } = parseFrontmatter(await readSkillFile(path, SKILL_HEAD_BYTES));
    const name = textOf(data["name"])?.trim() || null;
    return { name, description: textOf(data["description"]) ?? "", isRead: true };
  } catch (error) {
    const refusal = memberCanMend(error)?.message;
    return { name: null, description: "", isRead: false, ...(refusal && { refusal }) };
  }
}

export const readSkillName = async (path: string): Promise<string | null> =>
  (await readSkillHead(path)).name;

/** Whether the engine skips the skill because it has no name. */
export const hasNoSkillName = ({ name, isRead }: SkillHead): boolean => isRead && name === null;

/** Whether an earlier version put the skill there and the member has left it as it was. */
export async function isUneditedBundledSkill(folder: string): Promise<boolean> {
  try {
    const stamp = await readFile(join(folder, BUNDLED_SKILL_STAMP), "utf8");
    return stamp.trim() === digestOf(await readFile(join(folder, "SKILL.md"), "utf8"));
  } catch {
    return false;
  }
}

export type SkillListItem = {
  name: string;
  description: string;
  /** Its SKILL.md. */
  path: string;
  /** When to use the skill. */
  trigger?: string;
  /** An earlier version of the app put it there. */
  bundled?: true;
};

/** The skill of a SKILL.md; none when that can't be read, is a link, or breaks the rules. */
export async function parseSkillEntry(
  path: string,
  folderName: string,
): Promise<SkillListItem | undefined> {
  let head: string;
  try {
    head = await readSkillFile(path, SKILL_HEAD_BYTES);
  } catch (error) {
    if (!isLinkRefusal(error) && errorCodeOf(error) !== "ENOENT") {
      console.warn(`[skills] left out ${path}:`, explainFailure(error));
    }
    return undefined;
  }
  try {
    const { data, body } = parseFrontmatter(head);
    const name = textOf(data["name"]) ?? folderName;
    const description = textOf(data["description"]) ?? "";
    validateSkillName(name);
    validateDescription(description);
    const when = textOf(data["trigger"]) ?? textOf(data["when"]) ?? extractTriggerFromBody(body);
    const trigger = when.trim();
    const bundled = await entryExists(join(dirname(path), BUNDLED_SKILL_STAMP));
    return {
      name,
      description,
      path,
      ...(trigger && { trigger }),
      ...(bundled && { bundled }),
    };
  } catch {
    return undefined;
  }
}

/** The first non-empty line under the heading "When to use". */
export function extractTriggerFromBody(body: string): string {
  let isUnderHeading = false;
  for (const line of body.split(/\r?\n/).map((line) => line.trim())) {
    const heading = /^#{1,6}\s+(.*)$/s.exec(line)?.[1];
    if (heading !== undefined) {
      isUnderHeading = heading.toLowerCase() === "when to use";
    } else if (isUnderHeading) {
      const text = line.replace(/^[-*+]\s+/, "").replace(/^\d+[.)]\s+/, "");
      if (text) return text;
    }
  }
  return "";
}
