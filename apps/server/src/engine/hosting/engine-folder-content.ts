// Fills the engine's configuration folder with copies of the member's skills, commands and
// AGENTS.md, of the app's skills, and of installed plugins' files. When two sources have the same
// path, the earlier wins. What can't be read is left out.
import { constants } from "node:fs";
import { copyFile, lstat, readdir } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { copyFolder } from "@ombrelay/foundation/files/copy-folder";
import { isDiskFull } from "@ombrelay/foundation/files/disk-full";
import { explainFailure, memberCanMend } from "@ombrelay/foundation/files/explain-failure";
import { unlessMissing } from "@ombrelay/foundation/files/look-up";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { hasSkillFile } from "@ombrelay/skills/copy-scan";
import { findSkillFiles, HISTORY_FOLDER } from "@ombrelay/skills/skill-folders";
import { copiesLeftOut } from "../../agent/skills/built-shares.ts";
import { isUneditedBundledSkill, readSkillName } from "../../agent/skills/heads.ts";
import {
  clashingPlugin,
  copiesInTheWay,
  foldSkillName,
  type InstalledSkill,
  type OrganisationNames,
  type Shares,
} from "../../agent/skills/names.ts";
import { contentSkillFolders, mayRunAsCode } from "../../agent/skills/walks.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { entryExists } from "../../core/real-paths/real-paths.ts";
import { commandMayStay, limitAgent } from "./definition-files.ts";

/** What installed plugins bring. The engine reads each folder under both of its names. */
export const ENGINE_CONFIG_LINKED_DIRS = [
  "skill",
  "skills",
  "command",
  "commands",
  "agent",
  "agents",
  "plugin",
  "plugins",
  "themes",
  "tui",
] as const;

/** Those whose files the engine runs. */
const CODE_FOLDERS: readonly string[] = ["plugin", "plugins"];

/** Each folder's files are copied several at once too, and open files are limited. */
const FOLDERS_AT_ONCE = 8;

type Sources = {
  roots: Roots;
  config: Pick<ServerConfig, "bundledSkillsDir" | "leavesOutPlugins">;
  /** The names of the organisation's skills, which win over the member's own. */
  org: OrganisationNames;
  shares: Shares;
  /** The skills of the installed plugins that aren't shares. */
  ofPlugins: readonly InstalledSkill[];
};

type Filled = {
  /** The folded names of the member's own skills that were copied. */
  ownNames: Set<string>;
  /** Folders of skills that the organisation's override, relative to the skills folder. */
  skillsLeftOut: string[];
  sharesLeftOut: InstalledSkill[];
  agentsFileCopied: boolean;
};

export async function fillEngineFolder(
  folder: string,
  { roots, config, org, shares, ofPlugins }: Sources,
): Promise<Filled> {
  const { content, agent } = roots;
  const skills = join(folder, "skills");
  const own = await copyOwnSkills(roots, skills, org);
  const shipped = config.bundledSkillsDir
    ? await copyShippedSkills(config.bundledSkillsDir, skills)
    : [];
  await copyFolders(content.root, ["command", "commands"], folder);

  const sharesLeftOut = copiesLeftOut(shares, own.ownNames);
  const taken = new Set([...own.ownNames, ...shipped.map(foldSkillName)]);
  const ofOthers = [...shares.installed, ...ofPlugins];
  const skillsLeftOut = [...sharesLeftOut, ...copiesInTheWay(ofOthers, taken)];
  const foldersLeftOut = skillsLeftOut.map(({ file }) => dirname(file));
  const leavesOut = (path: string) => foldersLeftOut.some((left) => isOrLiesIn(left, path));
  const folders = ENGINE_CONFIG_LINKED_DIRS.filter(
    (name) => !config.leavesOutPlugins || !CODE_FOLDERS.includes(name),
  );
  await copyFolders(agent.plugins, folders, folder, leavesOut);
  // The folder of one that is left out may hold others, which aren't.
  const inside = ofOthers
    .map(({ file }) => dirname(file))
    .filter((skill) => leavesOut(skill) && !foldersLeftOut.includes(skill));
  for (const skill of inside) {
    const copy = join(folder, relative(agent.plugins, skill));
    await copyFolder(skill, copy, { mayStay, onFailure: leaveOut });
  }
  const agentsFileCopied = await copyIfThere(content.agentsFile, join(folder, "AGENTS.md"));
  return { ...own, sharesLeftOut, agentsFileCopied };
}

async function copyOwnSkills(roots: Roots, skills: string, org: OrganisationNames) {
  const { folders } = await contentSkillFolders(roots);
  const copied = await mapBounded(
    folders,
    ({ name, source }) => copyOwnFolder(source, join(skills, name)),
    FOLDERS_AT_ONCE,
  );
  const ownNames = new Set<string>();
  const skillsLeftOut: string[] = [];
  // All are read before one is removed: a skill's folder may hold another skill.
  for (const { folder, name } of copied.flat()) {
    if (name === null) continue;
    if (clashingPlugin(name, org) === null) {
      ownNames.add(foldSkillName(name));
    } else {
      await removeRetrying(folder);
      skillsLeftOut.push(relative(skills, folder));
    }
  }
  return { ownNames, skillsLeftOut };
}

/** Returns the skills that the copy holds. */
async function copyOwnFolder(source: string, copy: string) {
  // The shipped skill of that name takes its place.
  if (await isUneditedBundledSkill(source)) return [];
  const leavesOut = (path: string) => basename(path) === HISTORY_FOLDER;
  await copyFolder(source, copy, { leavesOut, mayStay, onFailure: leaveOut });
  return mapBounded(await findSkillFiles(copy), async (path) => ({
    folder: dirname(path),
    // The Skills list reads the source too. It takes no name from a hard link, while a copy has one,
    // and each difference between the two asks for another reload.
    name: await readSkillName(join(source, relative(copy, path))),
  }));
}

/** Returns the names of the skills that it copied. */
async function copyShippedSkills(shipped: string, skills: string): Promise<string[]> {
  const entries = await readdir(shipped, { withFileTypes: true }).catch(() => []);
  const names: string[] = [];
  for (const entry of entries) {
    const source = join(shipped, entry.name);
    const copy = join(skills, entry.name);
    if (!entry.isDirectory() || !(await hasSkillFile(source)) || (await entryExists(copy)))
      continue;
    await copyFolder(source, copy, { mayStay, onFailure: leaveOut });
    names.push((await readSkillName(join(copy, "SKILL.md"))) ?? entry.name);
  }
  return names;
}

const mayStay = async (copy: string) => !(await mayRunAsCode(copy));

const CHECKS: Record<string, typeof mayStay> = {
  agent: limitAgent,
  agents: limitAgent,
  command: commandMayStay,
  commands: commandMayStay,
};

/** Copies those of the named folders that are in `parent`. */
async function copyFolders(
  parent: string,
  names: readonly string[],
  target: string,
  leavesOut?: (path: string) => boolean,
): Promise<void> {
  try {
    for (const name of names) {
      const source = join(parent, name);
      const found = await lstat(source).catch(unlessMissing);
      const choice = { leavesOut, mayStay: CHECKS[name] ?? mayStay, onFailure: leaveOut };
      if (found?.isDirectory()) await copyFolder(source, join(target, name), choice);
    }
  } catch (error) {
    leaveOut(parent, error);
  }
}

/** Whether there was a file to copy. */
const copyIfThere = (source: string, target: string): Promise<boolean> =>
  assertDriveAnswers(source)
    .then(() => copyFile(source, target, constants.COPYFILE_FICLONE))
    .then(
      () => true,
      (error) => leaveOut(source, error) ?? false,
    );

/** One file that the member may not read, for instance, must not keep the engine from starting. */
function leaveOut(path: string, error: unknown): undefined {
  if (isDiskFull(error)) throw error;
  // The temporary file of a save that was under way is gone by now.
  if (errorCodeOf(error) === "ENOENT" && !memberCanMend(error)) return;
  console.warn(`[engine-config-root] the agent does without ${path}:`, explainFailure(error));
}
