// Reads the skills out of another assistant's move bundle, a zip, without writing anything.
import {
  type ArchiveEntry,
  type ArchiveRefused,
  entryBytes,
  hasUnsafePath,
  isFolderEntry,
  MAX_ENTRIES,
  MAX_UNPACKED,
  sharesItsData,
  tooLargeRefusal,
  unreadableRefusal,
  unsafePathRefusal,
  zipEntries,
} from "./archive-entries.ts";
import { SKILL_COPY_MAX_BYTES, SKILL_COPY_MAX_FILES } from "./copy-scan.ts";
import { isNoise } from "./names.ts";
import { linkRefusal, type SkillRefusal } from "./refusals.ts";

/**
 * `files` holds the bytes of every entry kept for the skill, a link's own entry among them, so a
 * caller has to look at `link` before using them.
 */
export type BundledSkill = {
  name: string;
  files: { path: string; bytes: Buffer }[];
  /** A link refuses only the skill that holds it. */
  link: SkillRefusal | null;
};

type SkillEntry = { skill: string; path: string; entry: ArchiveEntry };

export function bundleSkills(zip: Buffer): { skills: BundledSkill[] } | ArchiveRefused {
  const entries = zipEntries(zip);
  if (!entries) return unreadableRefusal();
  const files = skillEntries(entries);
  if (!Array.isArray(files)) return files;
  // Both limits are judged on declared sizes, before anything is inflated. `entryBytes` later
  // refuses an entry that holds more than it declares, so this sum also bounds the memory used.
  if (files.length > MAX_ENTRIES || declaredBytes(files) > MAX_UNPACKED) return tooLargeRefusal();
  const read = files.map(({ entry }) => entry);
  if (sharesItsData(zip, read)) return unreadableRefusal();

  const skills: BundledSkill[] = [];
  // Skills keep the order in which the archive first names them. One refused skill ends the
  // reading, and those already read are dropped.
  for (const [name, own] of Map.groupBy(files, ({ skill }) => skill)) {
    const skill = readSkill(zip, name, own);
    if ("error" in skill) return skill;
    skills.push(skill);
  }
  return { skills };
}

const declaredBytes = (files: readonly SkillEntry[]) =>
  files.reduce((sum, { entry }) => sum + entry.uncompressedSize, 0);

/** The top folder of a bundle that was zipped together with its folder. */
function rootOf(entries: readonly ArchiveEntry[]): string | undefined {
  // A lone "move/bundle.json" gives "move". A "bundle.json" at the top gives undefined, and so do
  // two marks, since neither then tells the root.
  const marks = entries.filter(({ parts }) => parts.at(-1) === "bundle.json" && parts.length <= 2);
  return marks.length === 1 && marks[0]!.parts.length === 2 ? marks[0]!.parts[0] : undefined;
}

/** The files below "skills". The rest of the bundle is the server's to judge. */
function skillEntries(entries: readonly ArchiveEntry[]): SkillEntry[] | ArchiveRefused {
  const root = rootOf(entries);
  const files: SkillEntry[] = [];
  for (const entry of entries) {
    const parts = entry.parts[0] === root ? entry.parts.slice(1) : entry.parts;
    const [top, skill, ...inside] = parts;
    // This comes before the path check, so a bad name outside "skills" or among noise refuses
    // nothing. "skills/../x" gets past it, with ".." as its skill, and is refused just below.
    if (top !== "skills" || skill === undefined || parts.some(isNoise)) continue;
    if (hasUnsafePath(entry)) return unsafePathRefusal(entry.name);
    if (entry.type === "other") return unreadableRefusal();
    if (isFolderEntry(entry) || inside.length === 0) continue;
    files.push({ skill, path: inside.join("/"), entry });
  }
  return files;
}

function readSkill(zip: Buffer, name: string, own: SkillEntry[]): BundledSkill | ArchiveRefused {
  if (own.length > SKILL_COPY_MAX_FILES || declaredBytes(own) > SKILL_COPY_MAX_BYTES) {
    return tooLargeRefusal();
  }
  // Empty parts and "." are already gone from the paths, so "skills/a/x" and "skills/a/./x" both
  // become "x" and would overwrite each other.
  if (new Set(own.map(({ path }) => path)).size < own.length) return unreadableRefusal();
  const files: BundledSkill["files"] = [];
  for (const { path, entry } of own) {
    const bytes = entryBytes(zip, entry);
    if ("error" in bytes) return bytes;
    files.push({ path, bytes });
  }
  const link = own.find(({ entry }) => entry.type === "link");
  return { name, files, link: link ? linkRefusal(`${name}/${link.path}`, "symbolic") : null };
}
