// What a skill and the files in its folder are called.

/** Marks a skill that an earlier version of the app put among the member's, with its digest. */
export const BUNDLED_SKILL_STAMP = ".brivane-work-bundled";

/** Lies at the top of each copy of an organisation skill, and says which skill it is. */
export const ORG_SKILL_MANIFEST = ".brivane-org-skill.json";

/** Lower-case letters and digits in groups joined by single hyphens, at any length. */
export const isSkillName = (value: unknown): value is string =>
  typeof value === "string" && /^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(value);

/**
 * Whether the engine would treat a file of this name as a `SKILL.md` on any file system. The rule
 * is the same everywhere, so that a skill is judged alike wherever it was written.
 */
export function isSkillMdName(name: string): boolean {
  // What follows a colon names a stream of the file on Windows, which also drops final dots and blanks.
  const [file = ""] = name.split(":", 1);
  let end = file.length;
  while (file[end - 1] === "." || file[end - 1] === " ") end -= 1;
  const plain = file.slice(0, end);
  return [
    plain.toLowerCase().normalize("NFKD"),
    plain.toUpperCase().toLowerCase().normalize("NFKD"),
    plain.normalize("NFKD").toLowerCase(),
  ].includes("skill.md");
}

const NOISE = new Set([
  "__MACOSX",
  ".DS_Store",
  "Thumbs.db",
  "desktop.ini",
  "Icon\r",
  ".git",
  "__pycache__",
]);

/** Whether a path in a skill's folder, with "/" separators, is a by-product of some program. */
export const isSkillFolderNoise = (path: string): boolean =>
  path.endsWith(".pyc") || path.split("/").some((part) => NOISE.has(part));

/** The same for one entry's name, and for the app's own stamp. */
export const isNoise = (name: string): boolean =>
  name === BUNDLED_SKILL_STAMP || isSkillFolderNoise(name);

/** Installed dependencies, which a skill's own scripts fetch again. */
const DEPENDENCY_FOLDERS = ["node_modules", "venv"];

/**
 * Whether sharing a skill leaves out the path; a folder's ends in "/". Hidden files often hold secrets
 * and local settings.
 */
export function isLeftOutOfShares(path: string): boolean {
  const parts = path.split("/");
  const folders = parts.slice(0, -1);
  return (
    parts.some((part) => part.startsWith(".")) ||
    folders.some((folder) => DEPENDENCY_FOLDERS.includes(folder))
  );
}
