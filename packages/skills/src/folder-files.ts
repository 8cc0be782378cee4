import { createHash } from "node:crypto";
import { lstat, readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { byCodeUnits } from "@ombrelay/foundation/values/texts";
import { isNoise } from "./names.ts";
import { linkRefusal, type SkillRefusal } from "./refusals.ts";

/** A file by its path in the skill's folder, with "/" between the parts, and its bytes. */
export type SkillDraftFile = { path: string; size: number };

export type SkillFolderListing =
  { files: SkillDraftFile[] } | { error: string; refusal: SkillRefusal };

/** A skill folder's files without noise, or the first symbolic link met unless links are skipped. */
export async function listFiles(
  folder: string,
  { skipsLinks = false } = {},
): Promise<SkillFolderListing> {
  const paths: string[] = [];
  const walk = async (inside: string): Promise<SkillRefusal | undefined> => {
    const entries = await readdir(join(folder, inside), { withFileTypes: true });
    entries.sort((a, b) => byCodeUnits(a.name, b.name));
    for (const entry of entries.filter(({ name }) => !isNoise(name))) {
      const path = inside + entry.name;
      if (entry.isSymbolicLink() && !skipsLinks) return linkRefusal(path, "symbolic");
      if (entry.isFile()) paths.push(path);
      const refusal = entry.isDirectory() ? await walk(`${path}/`) : undefined;
      if (refusal) return refusal;
    }
    return undefined;
  };
  const refusal = await walk("");
  if (refusal) return { error: refusal.error, refusal };
  const found = await mapBounded(paths, (path) => lstat(join(folder, path)));
  return { files: paths.map((path, at) => ({ path, size: found[at]!.size })) };
}

/** One digest of all the folder's files, their names included. */
export async function digestFolder(folder: string): Promise<string> {
  const listing = await listFiles(folder);
  if ("error" in listing) throw new Error(listing.error);
  return digestFiles(listing.files, ({ path }) => readFile(join(folder, path)));
}

/** The same digest for files that needn't lie on a disk. */
export async function digestFiles<File extends { path: string }>(
  files: readonly File[],
  bytesOf: (file: File) => Uint8Array | Promise<Uint8Array>,
): Promise<string> {
  const digest = createHash("sha256");
  for (const file of files.toSorted((a, b) => byCodeUnits(a.path, b.path))) {
    const bytes = await bytesOf(file);
    digest.update(`${file.path}\0${bytes.length}\0`).update(bytes);
  }
  return digest.digest("hex");
}
