// Before the agent changes a file in a folder added to its chat, the file is copied as the member left
// it into the chat's copies folder, from where the agent can copy it back. Files that a command only
// finds while it runs can't be known here, so the prompt tells the agent to name those it changes.
import { constants, type Stats } from "node:fs";
import { copyFile, mkdir, readdir, rm, stat, utimes } from "node:fs/promises";
import { basename, dirname, join, parse } from "node:path";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { pathRulesOf } from "@ombrelay/foundation/files/paths";
import { moveRetrying } from "@ombrelay/foundation/files/private-files";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { isInside, isInsideAny, nfc } from "../../core/added-folders/inside.ts";
import { copyFailedRefusal } from "../folder-guards/refusals.ts";
import { STEMS } from "../folder-guards/shell/values.ts";
import { hasWildcards, matchesName, wildcardsOf } from "../folder-guards/shell-wildcards.ts";
import { callKey, judgePlaces, WRITE_TOOLS } from "../folder-guards/tool-calls.ts";
import type { PresentContext, PresentFeature } from "./feature.ts";

/** Where the copy of a file lies: at its full path below the copies folder, a drive as its letter. */
export function keptCopyPath(
  copies: string,
  original: string,
  platform: NodeJS.Platform = process.platform,
): string {
  const below = platform === "win32" ? original.replace(/^([A-Za-z]):/, "$1") : original;
  return pathRulesOf(platform).join(copies, nfc(below));
}

/** For the copies of all chats together. The least recently used go first. */
const MOST_BYTES = 5 * 1024 ** 3;

export function createKeptCopies(
  { reachOf }: Pick<PresentContext, "reachOf">,
  mostBytes = MOST_BYTES,
): PresentFeature {
  // One at a time: of two parallel calls, the second must not copy what the first has changed.
  const copying = createJobQueue();
  /** The calls that may be changing files now, with the copy of each file. */
  const running = new Map<string, { chat: string | undefined; copies: Map<string, string> }>();

  /** Notes the state in which the agent leaves the files, to tell when somebody else changes them. */
  async function finish(key: string) {
    const { copies } = running.get(key) ?? {};
    running.delete(key);
    for (const [file, copy] of copies ?? []) {
      // Neither needs to exist. Without the note, the next change only makes a copy too many.
      await stat(file)
        .then(({ atime, mtime }) => utimes(copy, atime, mtime))
        .catch(() => {});
    }
  }

  /** Also those that failed or were stopped, which have no answer. */
  async function finishCallsOf(chat: string | undefined) {
    for (const [key, call] of running) {
      if (call.chat === chat) await copying.run(() => finish(key));
    }
  }

  /**
   * Copies the file unless it is as the agent left it. The newest copy has the file's own name, and the
   * others a date before it; `isInUse` keeps the one with the file's name. Returns whether it copied.
   */
  async function keepCopy(file: string, copy: string, isInUse: boolean): Promise<boolean> {
    const now = await regularFile(file);
    if (!now) return false;
    const kept = await regularFile(copy);
    // A copy bears the time of the file as the agent left it.
    if (kept && Math.abs(kept.mtimeMs - now.mtimeMs) < 1) return false;
    const date = new Date().toISOString().replace(/[:.]/g, "-");
    const dated = join(dirname(copy), `${date} ${basename(copy)}`);
    await copyWhole(file, kept && isInUse ? dated : copy, now, async () => {
      if (kept && !isInUse) await moveRetrying(copy, dated);
    });
    return true;
  }

  async function keepWithinLimit(root: string) {
    const needed = [...running.values()].flatMap((one) => [...one.copies.values()]);
    await copying
      .run(() => dropOldest(root, mostBytes, needed))
      .catch((error) => console.warn("[ombrelay-present] old copies could not be removed", error));
  }

  return {
    async beforeCall(call) {
      if (call.tool !== "bash" && !WRITE_TOOLS.includes(call.tool)) return;
      const { added, copies } = await reachOf(call.sessionID);
      if (added.length === 0 || !copies) return;
      const { written } = call;
      const patterns = call.tool === "bash" ? written.filter(hasWildcards) : [];
      const reaching = patterns.filter((pattern) => {
        const wildcards = wildcardsOf(pattern);
        return added.some(
          (folder) => isInside(folder, nfc(pattern)) || wildcards?.mayReach(folder),
        );
      });
      const matched = await writtenFiles(reaching, call.paths);
      // The call may copy one back, or another call may be changing the file at this moment.
      const readsCopies = call.paths.some((path) => isInside(copies, path));
      const isInUse = (file: string) =>
        readsCopies || [...running.values()].some((other) => other.copies.has(file));
      const kept = new Map<string, string>();
      let isGrown = false;
      try {
        await judgePlaces(call, [...written, ...matched], async (file) => {
          if (kept.has(file) || !(await isInsideAny(added, file))) return;
          const copy = keptCopyPath(copies, file);
          try {
            if (await copying.run(() => keepCopy(file, copy, isInUse(file)))) isGrown = true;
          } catch (error) {
            throw new Error(copyFailedRefusal(file, messageOf(error)), { cause: error });
          }
          kept.set(file, copy);
        });
        running.set(callKey(call), { chat: call.sessionID, copies: kept });
      } finally {
        // Also after a failure: copies that filled the disk would else keep it full.
        if (isGrown) await keepWithinLimit(dirname(copies));
      }
    },

    afterCall: (call) => copying.run(() => finish(callKey(call))),

    // All calls of the agent's last step are over. What the member saves from now on is theirs.
    async sections(chat) {
      await finishCallsOf(chat);
      return {};
    },

    whenIdle: finishCallsOf,
  };
}

/** Calls `makeRoom` once the copy is sure to succeed. */
async function copyWhole(
  file: string,
  copy: string,
  { atime, mtime }: Stats,
  makeRoom: () => Promise<void>,
): Promise<void> {
  await mkdir(dirname(copy), { recursive: true, mode: 0o700 });
  // Made under another name first, so that an interrupted copy never counts as a whole one.
  const partial = join(dirname(copy), `.partial-${process.pid}`);
  try {
    await copyFile(file, partial, constants.COPYFILE_FICLONE);
    await utimes(partial, atime, mtime);
    await makeRoom();
    await moveRetrying(partial, copy);
  } finally {
    await rm(partial, { force: true });
  }
}

/** Deletes the least recently used copies until the others are small enough, but none of `needed`. */
async function dropOldest(root: string, mostBytes: number, needed: readonly string[]) {
  const entries = await readdir(root, { recursive: true, withFileTypes: true });
  const paths = entries
    .filter((entry) => entry.isFile())
    .map((one) => join(one.parentPath, one.name));
  const copies = await Promise.all(
    paths.map(async (path) => ({ path, found: await regularFile(path) })),
  );
  copies.sort((a, b) => (b.found?.ctimeMs ?? 0) - (a.found?.ctimeMs ?? 0));
  let bytes = 0;
  for (const { path, found } of copies) {
    bytes += found?.size ?? 0;
    if (bytes > mostBytes && !needed.includes(path)) await rm(path, { force: true });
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

async function regularFile(path: string): Promise<Stats | undefined> {
  try {
    const found = await stat(path);
    return found.isFile() ? found : undefined;
  } catch (error) {
    if (NO_FILE_CODES.includes(errorCodeOf(error) ?? "")) return undefined;
    throw error;
  }
}

/**
 * The existing files that the patterns may write. A loop that makes "a.jpg" of each "a.tif" only writes
 * the pictures that have the name of one it reads, which may be few of thousands.
 */
async function writtenFiles(patterns: readonly string[], named: readonly string[]) {
  const isMade = (pattern: string) => basename(pattern).startsWith(`${STEMS}.`);
  const stemOf = (path: string) => parse(path).name.toLowerCase();
  const sources = patterns.some(isMade)
    ? named.filter((path) => hasWildcards(path) && !path.includes(STEMS))
    : [];
  const stems = new Set((await Promise.all(sources.map(pathsMatching))).flat().map(stemOf));
  const found = patterns.map(async (pattern) => {
    const paths = await pathsMatching(pattern);
    return isMade(pattern) && stems.size > 0
      ? paths.filter((one) => stems.has(stemOf(one)))
      : paths;
  });
  return (await Promise.all(found)).flat();
}

/**
 * The existing paths that a shell would fill in for the pattern's wildcards, in whatever case: to many a
 * disk the "a.jpg" that a loop writes beside "a.nef" is the camera's own "a.JPG".
 */
async function pathsMatching(pattern: string): Promise<string[]> {
  const parent = dirname(pattern);
  const folders = hasWildcards(parent) && parent !== pattern ? await pathsMatching(parent) : [];
  // A folder's real name may hold a wildcard character, as in "Reports [2026]".
  const found = [parent, ...folders].map(async (folder) => {
    const names = await readdir(folder).catch(() => []);
    return names
      .filter((name) => matchesName(basename(pattern).toLowerCase(), name.toLowerCase()))
      .map((name) => join(folder, name));
  });
  return (await Promise.all(found)).flat();
}
