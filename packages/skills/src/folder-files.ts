import { createHash } from "node:crypto";
import { lstatSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { byCodeUnits } from "@ombrelay/foundation/values/texts";
import { isNoise } from "./names.ts";
import { linkRefusal, type SkillRefusal } from "./refusals.ts";

/** A file by its path in the skill's folder, with "/" between the parts, and its bytes. */
export type SkillDraftFile = { path: string; size: number };

export type SkillFolderListing =
  { files: SkillDraftFile[] } | { error: string; refusal: SkillRefusal };

/** A skill folder's files without noise, or the first symbolic link met unless links are skipped. */
export function listFiles(folder: string, { skipsLinks = false } = {}): SkillFolderListing {
  const files: SkillDraftFile[] = [];
  const walk = (inside: string): SkillRefusal | undefined => {
    const entries = readdirSync(join(folder, inside), { withFileTypes: true })
      .filter(({ name }) => !isNoise(name))
      .sort((a, b) => (a.name < b.name ? -1 : 1));
    for (const entry of entries) {
      const path = inside + entry.name;
      if (entry.isSymbolicLink() && !skipsLinks) return linkRefusal(path, "symbolic");
      if (entry.isFile()) files.push({ path, size: lstatSync(join(folder, path)).size });
      const refusal = entry.isDirectory() ? walk(`${path}/`) : undefined;
      if (refusal) return refusal;
    }
    return undefined;
  };
  const refusal = walk("");
  return refusal ? { error: refusal.error, refusal } : { files };
}

/** One digest of all the folder's files, their names included. */
export function digestFolder(folder: string): string {
  const listing = listFiles(folder);
  if ("error" in listing) throw new Error(listing.error);
  return digestFiles(listing.files, ({ path }) => readFileSync(join(folder, path)));
}

/** The same digest for files that needn't lie on a disk. */
export function digestFiles<File extends { path: string }>(
  files: readonly File[],
  bytesOf: (file: File) => Uint8Array,
): string {
  const digest = createHash("sha256");
  for (const file of files.toSorted((a, b) => byCodeUnits(a.path, b.path))) {
    const bytes = bytesOf(file);
    digest.update(`${file.path}\0${bytes.length}\0`).update(bytes);
  }
  return digest.digest("hex");
}
