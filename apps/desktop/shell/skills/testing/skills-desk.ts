/*
 * Gives tests a disposable skills setup on real files, under a temporary home. The desk wires the
 * program's own folder and commands over that home, so a test runs the same swap code as the app.
 * One helper writes a map of relative paths to contents, and another reads a folder back into such
 * a map for comparison.
 */
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import type { TestContext } from "node:test";
import { resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { createSkillCommands } from "../commands.ts";
import { createSkillsFolder } from "../skills-folder.ts";

export const skillMd = (name: string, body = "Do it.") =>
  `---\nname: ${name}\ndescription: About ${name}\n---\n${body}\n`;

/** Writes the files below the folder, and returns the folder. */
export async function put(folder: string, files: Record<string, string | Buffer>) {
  for (const [path, content] of Object.entries(files)) {
    // A key such as "group/a/SKILL.md" needs no entry for its folders.
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), content);
  }
  return folder;
}

/** The text of every regular file below the folder. */
export async function filesBelow(folder: string) {
  // A folder that is missing or can't be listed gives an empty record instead of a failure.
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  const files: Record<string, string> = {};
  // A link is not a regular file here, so it is left out.
  for (const entry of entries.filter((one) => one.isFile())) {
    const path = join(entry.parentPath, entry.name);
    // Slashes on Windows too, so that the keys compare equal to those handed to put.
    files[relative(folder, path).replaceAll("\\", "/")] = await readFile(path, "utf8");
  }
  return files;
}

/** The skill commands over a new home folder. */
export async function skillsDesk(
  t: TestContext,
  rename?: Parameters<typeof createSkillsFolder>[1],
) {
  const home = await temporaryFolder(t);
  const userData = join(home, "data");
  const env = { OMBRELAY_MACHINE_ROOT: userData };
  const roots = resolveRoots({ platform: process.platform, env, home, userData });
  const skills = roots.member.skills;
  // Without a rename the folder uses its retrying default; a test passes its own to fail at a
  // chosen step of the swap.
  const folder = createSkillsFolder(skills, rename);
  const commands = createSkillCommands({ roots, folder, bundledSkillsDir: join(home, "shipped") });
  return {
    home,
    roots,
    skills,
    folder,
    staging: join(dirname(skills), ".skill-staging"),
    commands,
  };
}
