// The desktop's side of the read-only copies of organisation skills, which the local server makes.
import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { ORG_SKILL_MANIFEST } from "@ombrelay/skills/names";
import type { SkillFile } from "@ombrelay/types/desktop/skills";
import { filesIn } from "./local-skills.ts";

/** The files of the skill's newest copy, for display; null while there is none. */
export async function orgSkillCopyFiles(
  root: string,
  capability: string,
): Promise<SkillFile[] | null> {
  const [, plugin, skill] = /^plugin:([^:]+):(.+)$/s.exec(capability) ?? [];
  if (!plugin) return null;
  const copies = (await mapBounded(await keyedFolders(root), keyedFolders)).flat();
  const found = await mapBounded(copies, async (folder) => {
    try {
      const manifest = JSON.parse(await readFile(join(folder, ORG_SKILL_MANIFEST), "utf8"));
      if (manifest.plugin !== plugin || manifest.skill !== skill) return [];
      return [{ folder, modifiedMs: (await stat(folder)).mtimeMs }];
    } catch {
      // The server may be removing this copy.
      return [];
    }
  });
  const [newest] = found.flat().sort((a, b) => b.modifiedMs - a.modifiedMs);
  const files = newest && (await filesIn(newest.folder));
  return files?.filter(({ path }) => path !== ORG_SKILL_MANIFEST) ?? null;
}

/** Skills and their copies are named by 16 hex digits; other folders are on their way in or out. */
const keyedFolders = async (folder: string) =>
  (await readdir(folder).catch(() => []))
    .filter((name) => /^[0-9a-f]{16}$/.test(name))
    .map((name) => join(folder, name));
