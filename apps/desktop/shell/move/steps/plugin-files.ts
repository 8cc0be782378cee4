// The files of the installed organisation plugins go into the agent area's plugin folder.
import { copyFile, realpath } from "node:fs/promises";
import { join } from "node:path";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { isTaken } from "../staging.ts";
import { ALREADY_THERE, type MoveStepContext } from "../step.ts";
import { type InstalledFile, isGlobalObject, pluginPathParts } from "./install-record.ts";
import type { Project } from "./projects.ts";

/**
 * Copies the files named by the install record into the new plugin folder, in two passes. The
 * first looks up each file in its possible old folders and notes its size, and the second stages
 * and places what was found. Between them the free space is checked for the whole sum, before the
 * first byte is copied. Files that can't be taken are reported and don't stop the others.
 */
const KEPT_FILE_LIMIT_BYTES = 25 * MIB;

type Old = MoveStepContext["old"];

export async function movePluginFiles(
  context: MoveStepContext,
  installed: InstalledFile[],
  projects: Project[],
): Promise<void> {
  const { plugins } = context.roots.agent;
  const found: { source: string; bytes: number; target: string }[] = [];
  for (const file of installed) {
    const parts = pluginPathParts(file);
    if (!parts) continue;
    const candidates = oldFoldersOf(file, context.old, projects).map((one) => join(one, ...parts));
    const source = await findSource(candidates, context.old);
    if ("reason" in source) context.skipped(file.path, source.reason);
    else found.push({ ...source, target: join(plugins, ...parts) });
  }
  if (found.length === 0) return;

  await context.ensureFreeSpace(
    found.reduce((sum, { bytes }) => sum + bytes, 0),
    plugins,
  );
  for (const { source, target } of found) {
    // Checked right before each copy, so a second record with the same path finds the first one's
    // file and is skipped.
    if (await isTaken(target)) {
      context.skipped(target, ALREADY_THERE);
      continue;
    }
    const staged = await context.stagePathFor(target);
    await copyFile(source, staged);
    await context.place(staged, target);
  }
}

/**
 * The order matters, as findSource takes the first match. A project file may have several
 * candidates, or none when there are no projects, and is then reported as not found.
 */
function oldFoldersOf(file: InstalledFile, old: Old, projects: Project[]): string[] {
  if ("pluginFiles" in old) return [old.pluginFiles];
  if (isGlobalObject(file)) return [old.member.configDir];
  return projects.map(({ record }) => join(record.path, ".opencode"));
}

async function findSource(
  candidates: string[],
  old: Old,
): Promise<{ source: string; bytes: number } | { reason: string }> {
  // The first regular file settles the search: if it is too large, a smaller one in a later
  // project is not tried.
  for (const source of candidates) {
    const found = await entryAt(source);
    if (!found?.isFile()) continue;
    if (
      "pluginFiles" in old &&
      !isOrLiesIn(await realpath(old.pluginFiles), await realpath(source))
    ) {
      return {
        reason: "the file is reached through a link that leaves the plugin folder, not copied",
      };
    }
    // A file of exactly 25 MiB is still moved.
    const isTooLarge = found.size > KEPT_FILE_LIMIT_BYTES;
    return isTooLarge ? { reason: "file too large to move" } : { source, bytes: found.size };
  }
  return { reason: "file not found in the old places" };
}
