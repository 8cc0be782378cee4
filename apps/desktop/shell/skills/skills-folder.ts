// The member's skills folder. A skill enters it by a staged swap: it is copied beside the folder,
// the old skill is set aside, and the copy is renamed into place. Nobody ever sees half a skill,
// and the old one is deleted only once the new one is in place.
import { randomBytes } from "node:crypto";
import { cp, mkdir, readdir, readFile, realpath, stat, writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { entriesIfPresent, entryAt } from "@ombrelay/foundation/files/look-up";
import { makeWritable } from "@ombrelay/foundation/files/make-writable";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { renameWithRetry } from "@ombrelay/foundation/files/private-files";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { otherSkillsIn } from "@ombrelay/skills/other-skills";

/** Beside the skills folder, so that no scan for skills finds a staged copy. */
const STAGING_FOLDER = ".skill-staging";

/**
 * The file that says where a set-aside skill came from. An import replaces a skill wherever it
 * lies: in a group folder, or in a folder of another name.
 */
const originNoteOf = (setAside: string) => `${setAside}.from`;

/** Has `fill` make a new folder at `staged`, then puts it in place of whatever is at `destination`. */
export type SwapIn = (
  destination: string,
  fill: (staged: string) => Promise<void>,
) => Promise<void>;

export const reasonOf = (error: unknown): string =>
  errorCodeOf(error) || messageOf(error) || "unknown error";

/** The swap failed, and so did putting the old skill back. */
export class OldSkillSetAside extends Error {
  constructor(setAside: string, cause: unknown) {
    super(
      `The skill could not be saved (${reasonOf(cause)}), ` +
        `and the old copy could not be put back: it is at ${setAside}.`,
      { cause },
    );
  }
}

export type SkillsFolder = ReturnType<typeof createSkillsFolder>;

export function createSkillsFolder(
  path: string,
  rename: (from: string, to: string) => Promise<void> = renameWithRetry,
) {
  const writes = createJobQueue();

  async function ensure(): Promise<string> {
    await mkdir(path, { recursive: true });
    return path;
  }

  /** A crash between the two renames leaves the only copy of a skill set aside: put it back. */
  async function recover(staging: string, name: string) {
    const leftovers = (await readdir(staging)).filter((entry) => entry.startsWith(`.${name}.`));
    const setAside = leftovers.find((entry) => /\.replaced-\w+$/.test(entry));
    if (setAside) await putBack(join(staging, setAside), name);
    // Sorted, so that a set-aside skill never outlasts its note.
    for (const entry of leftovers.sort()) await removeRetrying(join(staging, entry));
  }

  async function putBack(setAside: string, name: string) {
    const noted = join(path, await readFile(originNoteOf(setAside), "utf8").catch(() => ""));
    const origin = noted !== path && isOrLiesIn(path, noted) ? noted : join(path, name);
    if (await entryAt(origin)) return;
    await mkdir(dirname(origin), { recursive: true });
    await rename(setAside, origin);
  }

  async function swap(staged: string, destination: string, setAside: string) {
    if (!(await entryAt(destination))) return rename(staged, destination);
    await writeFile(originNoteOf(setAside), relative(path, destination), { flush: true });
    // A read-only folder can't be moved into another one.
    await makeWritable(destination);
    await rename(destination, setAside);
    try {
      await rename(staged, destination);
    } catch (error) {
      await rename(setAside, destination).catch(() => {
        throw new OldSkillSetAside(setAside, error);
      });
      throw error;
    }
    // Deleted under the staged name, so that a half-deleted skill is never taken for one to put back.
    await rename(setAside, staged).catch(() => {});
  }

  return {
    path,
    /** Makes the folder when it is missing, and returns its path. */
    ensure,

    /** Puts back every skill that a crash left set aside. */
    restore: (): Promise<void> =>
      writes.run(async () => {
        if (!(await entryAt(path))) return;
        const staging = await stagingFolderOf(path);
        const names = (await entriesIfPresent(staging)).map(({ name }) => name.split(".")[1]);
        for (const name of new Set(names)) if (name) await recover(staging, name);
      }),

    /**
     * Runs a write of the skill `name`, which must be a valid skill name. Writes run one at a time.
     */
    write: <Result>(name: string, job: (swapIn: SwapIn) => Promise<Result>): Promise<Result> =>
      writes.run(async () => {
        const staging = await stagingFolderOf(await ensure());
        await mkdir(staging, { recursive: true });
        await recover(staging, name);
        return job(async (destination, fill) => {
          const suffix = randomBytes(4).toString("hex");
          const staged = join(staging, `.${name}.saving-${suffix}`);
          const setAside = join(staging, `.${name}.replaced-${suffix}`);
          try {
            await fill(staged);
            await copyOtherSkills(destination, staged);
            await swap(staged, destination, setAside);
          } finally {
            // The next write of this name removes what stays.
            await removeRetrying(staged).catch(() => {});
            if (!(await entryAt(setAside))) {
              await removeRetrying(originNoteOf(setAside)).catch(() => {});
            }
          }
        });
      }),
  };
}

/**
 * A new version brings no other skills: those in the old one's folder are the member's. They are
 * copied before the swap, so that a crash loses none.
 */
async function copyOtherSkills(from: string, to: string) {
  if (!(await entryAt(from))?.isDirectory()) return;
  for (const skill of await otherSkillsIn(from)) {
    const copy = join(to, relative(from, skill));
    await cp(skill, copy, { recursive: true, force: false, verbatimSymlinks: true });
  }
}

/** A rename can't cross volumes, so a skills folder that links to another is staged over there. */
async function stagingFolderOf(skills: string): Promise<string> {
  const [own, parent] = await Promise.all([stat(skills), stat(dirname(skills))]);
  const beside = own.dev === parent.dev ? skills : await realpath(skills);
  return join(dirname(beside), STAGING_FOLDER);
}
