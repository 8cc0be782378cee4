// A skill's whole folder as the member shares it with colleagues.
import { constants } from "node:fs";
import { lstat, readdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { isLeftOutOfShares, isSkillFolderNoise } from "@ombrelay/skills/names";
import { NO_FOLLOW } from "../../core/real-paths/real-paths.ts";

/** Together with the SKILL.md, this is the cloud's limit of files in a plugin. */
const MAX_FILES_BESIDE_SKILL = 999;
const MAX_BYTES_BESIDE_SKILL = 8 * 1024 * 1024;

/** Set when the folder is too large to share; the lists are empty then. */
type OverLimit = { overLimit?: "files" | "bytes" };

/** Relative paths with "/" separators. The path of a left-out folder ends in "/". */
export type SkillFolderPaths = { paths: string[]; leftOut: string[] } & OverLimit;

export type SharedFile = { path: string; sha256: string; contentBase64: string };
export type SkillFolderFiles = { files: SharedFile[]; leftOut: string[] } & OverLimit;

/** Lists the files that are sent along when the skill of this SKILL.md is shared. */
export async function listSkillFolderPaths(skillMd: string): Promise<SkillFolderPaths> {
  const root = dirname(skillMd);
  const paths: string[] = [];
  const leftOut: string[] = [];
  const walk = async (inside: string): Promise<void> => {
    const entries = await readdir(join(root, inside), { withFileTypes: true });
    for (const entry of entries.sort((a, b) => a.name.localeCompare(b.name))) {
      if (isSkillFolderNoise(entry.name) || inside + entry.name === "SKILL.md") continue;
      const path = inside + entry.name + (entry.isDirectory() ? "/" : "");
      if (isLeftOutOfShares(path)) {
        leftOut.push(path);
      } else if (entry.isDirectory()) {
        await walk(path);
      } else if (entry.isFile()) {
        paths.push(path);
      } else {
        // A link, say, whose file the skill may need.
        leftOut.push(path);
      }
      if (paths.length > MAX_FILES_BESIDE_SKILL) return;
    }
  };
  await walk("");
  const found = await mapBounded(paths, (path) => lstat(join(root, path)));
  let bytes = 0;
  // Report whichever of the two limits is exceeded first.
  for (const [at, { size }] of found.entries()) {
    bytes += size;
    if (at === MAX_FILES_BESIDE_SKILL) return { paths: [], leftOut: [], overLimit: "files" };
    if (bytes > MAX_BYTES_BESIDE_SKILL) return { paths: [], leftOut: [], overLimit: "bytes" };
  }
  return { paths, leftOut: leftOut.sort() };
}

/** Like `listSkillFolderPaths`, with the files' contents. */
export async function readSkillFolderFiles(skillMd: string): Promise<SkillFolderFiles> {
  const { paths, ...rest } = await listSkillFolderPaths(skillMd);
  const files = await mapBounded(paths, async (path): Promise<SharedFile> => {
    // Don't follow a link that replaced a file since the listing: its target would be shared.
    const flag = constants.O_RDONLY | NO_FOLLOW;
    const bytes = await readFile(join(dirname(skillMd), path), { flag });
    const sha256 = digestOf(bytes);
    return { path, sha256, contentBase64: bytes.toString("base64") };
  });
  return { files, ...rest };
}
