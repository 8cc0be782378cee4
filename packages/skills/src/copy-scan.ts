// Which skill folders may be copied whole, and what such a copy contains. All copying of skills
// uses this.
import { lstat, readdir, realpath, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { type EntryPath, entryPath } from "@ombrelay/foundation/files/entry-paths";
import { eventualRealPath } from "@ombrelay/foundation/files/look-up";
import { foldersOverlap, isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";

// A skill past either limit isn't copied at all.
export const SKILL_COPY_MAX_BYTES = 50 * 1024 * 1024;
export const SKILL_COPY_MAX_FILES = 2000;

export const SKILL_COPY_REFUSED = {
  nowhere: "a link that does not lead to a folder",
  root: "a link to a filesystem root, not followed",
  home: "a link to the home folder or a folder holding it, not followed",
  own: "a link to one of Plenvo's own folders, not followed",
  no_skill_md: "no SKILL.md",
  files: "too big to copy: more than 2000 files",
  bytes: "too big to copy: larger than 50 MB",
} as const;

export type SkillCopyRefusal = keyof typeof SKILL_COPY_REFUSED;

export type SkillScan = {
  bytes: number;
  /** What isn't copied, by its absolute path. */
  left: { item: string; reason: string }[];
};

export async function scanSkill(root: string): Promise<SkillScan | { reject: "files" | "bytes" }> {
  const files: EntryPath[] = [];
  const left: SkillScan["left"] = [];
  const walk = async (folder: EntryPath): Promise<void> => {
    const entries = await readdir(folder, { withFileTypes: true, encoding: "buffer" });
    for (const entry of entries.sort((a, b) => Buffer.compare(a.name, b.name))) {
      const path = entryPath(folder, entry.name);
      if (entry.isFile()) {
        files.push(path);
      } else if (entry.isDirectory()) {
        await walk(path);
      } else {
        const reason = entry.isSymbolicLink()
          ? "a link inside a skill is not followed"
          : "not a regular file (socket, pipe or device)";
        left.push({ item: String(path), reason });
      }
      if (files.length > SKILL_COPY_MAX_FILES) return;
    }
  };
  await walk(root);
  // Sizes are only read for a skill that is within the file limit.
  if (files.length > SKILL_COPY_MAX_FILES) return { reject: "files" };
  const found = await mapBounded(files, (path) => lstat(path));
  const bytes = found.reduce((sum, { size }) => sum + size, 0);
  return bytes > SKILL_COPY_MAX_BYTES ? { reject: "bytes" } : { bytes, left };
}

/** Whether the folder's `SKILL.md` is a regular file and not a link. */
export const hasSkillFile = (folder: string): Promise<boolean> =>
  lstat(join(folder, "SKILL.md")).then(
    (found) => found.isFile(),
    () => false,
  );

type Places = Pick<Roots, "home" | "machineRoot" | "userData" | "content">;

/** The folder that a link or a plain path leads to, unless copying it would include too much. */
export async function followLink(
  link: string,
  { home, machineRoot, userData, content }: Places,
): Promise<{ source: string } | { refused: "nowhere" | "root" | "home" | "own" }> {
  const source = await assertDriveAnswers(link)
    .then(() => realpath(link))
    .catch(() => undefined);
  if (source === undefined) return { refused: "nowhere" };
  if (dirname(source) === source) return { refused: "root" };
  if (isOrLiesIn(source, await eventualRealPath(home))) return { refused: "home" };
  const own = await Promise.all([machineRoot, userData, content.root].map(eventualRealPath));
  if (own.some((place) => foldersOverlap(place, source))) return { refused: "own" };
  return (await stat(source)).isDirectory() ? { source } : { refused: "nowhere" };
}

export async function skillToCopy(
  folder: string,
  places: Places,
): Promise<{ source: string; scan: SkillScan } | { refused: SkillCopyRefusal }> {
  const followed = await followLink(folder, places);
  if ("refused" in followed) return followed;
  const { source } = followed;
  if (!(await hasSkillFile(source))) return { refused: "no_skill_md" };
  const scan = await scanSkill(source);
  return "reject" in scan ? { refused: scan.reject } : { source, scan };
}
