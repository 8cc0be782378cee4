// Before the agent first changes a file in a folder added to its chat, the file is copied into the
// chat's copies folder, from where the agent can copy it back. Files that a command only finds while
// it runs can't be known here, so the prompt tells the agent to name those it changes.
import { constants, existsSync } from "node:fs";
import { copyFile, mkdir, readdir, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { pathRulesOf } from "@ombrelay/foundation/files/paths";
import { moveRetrying } from "@ombrelay/foundation/files/private-files";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { isInside, isInsideAny, nfc } from "../../core/added-folders/inside.ts";
import type { PresentContext, PresentFeature } from "./feature.ts";
import { copyFailedRefusal } from "./refusals.ts";
import { judgePlaces, WRITE_TOOLS } from "./tool-calls.ts";
import { hasWildcards, matchesName, mayReach } from "./wildcards.ts";

/** Where the copy of a file lies: at its full path below the copies folder, a drive as its letter. */
export function firstCopyPath(
  copies: string,
  original: string,
  platform: NodeJS.Platform = process.platform,
): string {
  const below = platform === "win32" ? original.replace(/^([A-Za-z]):/, "$1") : original;
  return pathRulesOf(platform).join(copies, nfc(below));
}

export function createFirstCopies({ reachOf }: Pick<PresentContext, "reachOf">): PresentFeature {
  // One at a time: of two parallel calls, the second must not copy what the first has changed.
  const copying = createJobQueue();
  return {
    async beforeCall(call) {
      if (call.tool !== "bash" && !WRITE_TOOLS.includes(call.tool)) return;
      const { added, copies } = await reachOf(call.sessionID);
      if (added.length === 0 || !copies) return;
      const { written } = call;
      const patterns = call.tool === "bash" ? written.filter(hasWildcards) : [];
      const reaching = patterns.filter((pattern) =>
        added.some((folder) => isInside(folder, nfc(pattern)) || mayReach(pattern, folder)),
      );
      const matched = (await Promise.all(reaching.map(pathsMatching))).flat();
      await judgePlaces(call, [...written, ...matched], async (file) => {
        if (!(await isInsideAny(added, file))) return;
        await copying
          .run(() => copyOnce(file, firstCopyPath(copies, file)))
          .catch((error: unknown) => {
            throw new Error(copyFailedRefusal(file, messageOf(error)), { cause: error });
          });
      });
    },
  };
}

async function copyOnce(file: string, copy: string): Promise<void> {
  if (existsSync(copy) || !(await isRegularFile(file))) return;
  await mkdir(dirname(copy), { recursive: true, mode: 0o700 });
  // Made under another name first, so that an interrupted copy never counts as the first version.
  const partial = join(dirname(copy), `.partial-${process.pid}`);
  try {
    await copyFile(file, partial, constants.COPYFILE_FICLONE);
    await moveRetrying(partial, copy);
  } finally {
    await rm(partial, { force: true });
  }
}

/** Any word of a command may arrive here, so these only say that it names no file. */
const NO_FILE_CODES = [
  "ENOENT",
  "ENOTDIR",
  "ENAMETOOLONG",
  "EINVAL",
  "ELOOP",
  "ERR_INVALID_ARG_VALUE",
];

async function isRegularFile(path: string): Promise<boolean> {
  try {
    return (await stat(path)).isFile();
  } catch (error) {
    if (NO_FILE_CODES.includes(errorCodeOf(error) ?? "")) return false;
    throw error;
  }
}

/** The existing paths that a shell would fill in for the pattern's wildcards. */
async function pathsMatching(pattern: string): Promise<string[]> {
  const parent = dirname(pattern);
  const folders = hasWildcards(parent) && parent !== pattern ? await pathsMatching(parent) : [];
  // A folder's real name may hold a wildcard character, as in "Reports [2026]".
  const found = [parent, ...folders].map(async (folder) => {
    const names = await readdir(folder).catch(() => []);
    return names
      .filter((name) => matchesName(basename(pattern), name))
      .map((name) => join(folder, name));
  });
  return (await Promise.all(found)).flat();
}
