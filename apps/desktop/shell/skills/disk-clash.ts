import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { BUNDLED_SKILL_STAMP } from "@ombrelay/skills/names";

/** The folder of an installed plugin's files: a slug, eight digits of its id's hash, and an ending. */
const PLUGIN_NAMESPACE = /^(.+)-[0-9a-f]{8}-plugin$/;

type Places = { skillsRoot: string; pluginSkillsRoot: string };

/** Whether a plugin or a skill that the app once seeded holds the name. The member's own don't. */
export async function diskSkillClash({ skillsRoot, pluginSkillsRoot }: Places, name: string) {
  // Earlier versions installed plugins among the member's skills.
  for (const root of [skillsRoot, pluginSkillsRoot]) {
    for (const entry of await readdir(root).catch(() => [])) {
      const from = PLUGIN_NAMESPACE.exec(entry)?.[1];
      if (from && existsSync(join(root, entry, name, "SKILL.md"))) {
        return { source: "plugin", from } as const;
      }
    }
  }
  const isSeeded = existsSync(join(skillsRoot, name, BUNDLED_SKILL_STAMP));
  return isSeeded ? ({ source: "bundled" } as const) : null;
}
