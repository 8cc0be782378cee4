import { join } from "node:path";
import { documentsIn, isSkill } from "./markdown.ts";

export type Skill = { name: string; description: string; location: string; text: string };

/** The skills of the setup folder. Nameless ones are skipped; the first of each name wins. */
export async function readSkills(setupFolder: string | undefined): Promise<Skill[]> {
  if (!setupFolder) return [];
  const folders = ["skill", "skills"].map((name) => join(setupFolder, name));
  const skills = new Map<string, Skill>();
  for (const { file, head, body } of await documentsIn(folders, isSkill)) {
    if (typeof head.name !== "string" || skills.has(head.name)) continue;
    const description = typeof head.description === "string" ? head.description : "";
    skills.set(head.name, { name: head.name, description, location: file, text: body });
  }
  return [...skills.values()];
}
