// What the engine's copies are made from: the skill folders of Your content.
import { open } from "node:fs/promises";
import { basename, join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { type SkillCopyRefusal, skillToCopy } from "@ombrelay/skills/copy-scan";
import { isSkillMdName } from "@ombrelay/skills/names";
import { namesFrontmatterLanguage } from "@ombrelay/skills/refusals";
import { HISTORY_FOLDER, readableEntries } from "@ombrelay/skills/skill-folders";

export type ContentSkillFolders = {
  /** `source` is where the files lie: for a link, where it leads. */
  folders: { name: string; source: string }[];
  /** Links that aren't followed. */
  refused: { name: string; refused: SkillCopyRefusal }[];
};

/**
 * The entries of Your content's skills folder that are folders or links. If it can't be read, it is
 * the only one itself, so that whoever reads it reports why.
 */
export async function contentSkillFolders(roots: Roots): Promise<ContentSkillFolders> {
  const { skills } = roots.content;
  const entries = await readableEntries(skills);
  if (!entries) return { folders: [{ name: "", source: skills }], refused: [] };
  const found: ContentSkillFolders = { folders: [], refused: [] };
  const judged = await mapBounded(entries, async (entry) => {
    const path = join(skills, entry.name);
    if (entry.name === HISTORY_FOLDER) return undefined;
    if (entry.isDirectory()) return { source: path };
    if (!entry.isSymbolicLink()) return undefined;
    return skillToCopy(path, roots).catch(() => ({ refused: "nowhere" as const }));
  });
  for (const [at, answer] of judged.entries()) {
    const { name } = entries[at]!;
    if (answer && "source" in answer) found.folders.push({ name, source: answer.source });
    else if (answer) found.refused.push({ name, refused: answer.refused });
  }
  return found;
}

/**
 * Whether the engine must never be given the file: it takes the word after a SKILL.md's opening dashes
 * for a language, and runs the front matter of some languages as code.
 */
export const mayRunAsCode = async (path: string): Promise<boolean> =>
  isSkillMdName(basename(path)) && opensWithLanguage(path);

/** For any file whose front matter the engine reads. */
export async function opensWithLanguage(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(LONGEST_OPENING));
    // A first line that is longer than what was read counts as one with text.
    const more = bytesRead === LONGEST_OPENING ? "…" : "";
    return namesFrontmatterLanguage(buffer.toString("utf8", 0, bytesRead) + more);
  } finally {
    await file.close();
  }
}

/** How much of a file is read to find the end of its first line. */
const LONGEST_OPENING = 4096;
