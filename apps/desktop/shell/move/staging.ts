// How a step brings a file over: it is made whole under another name, then renamed into place.
import { createReadStream, createWriteStream, existsSync } from "node:fs";
import { chmod, copyFile, mkdir, readdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { freeBytesAt } from "@ombrelay/foundation/files/disk-full";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { RENAME_RETRY_CODES, renameWithRetry } from "@ombrelay/foundation/files/private-files";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { ALREADY_THERE, type MoveStepContext } from "./step.ts";

export const STAGING_NAME = ".move-staging";

/** Left free beyond a step's own estimate, for the engine and the system. */
const FREE_SPACE_HEADROOM_BYTES = 64 * MIB;

type Needs = Pick<MoveStepContext, "copy" | "copied" | "skipped"> & {
  /** The step's own staging folder. */
  folder: string;
  freeBytes?(atPath: string): Promise<number>;
};

type Staging = Pick<MoveStepContext, "stageCopy" | "stagePathFor" | "place" | "ensureFreeSpace">;

export function createStaging(needs: Needs): Staging {
  const { folder, copy, copied, skipped, freeBytes = freeBytesAt } = needs;
  let copies = 0;
  return {
    async stageCopy(source) {
      const staged = join(folder, "copies", `${copies++}-${basename(source)}`);
      await makeFolderFor(staged);
      for (const suffix of ["", ...SIDECARS.filter((one) => existsSync(source + one))]) {
        await copyFileLive(source + suffix, staged + suffix);
        // A read-only source would give a copy that can't be opened for writing.
        await chmod(staged + suffix, 0o600).catch(() => {});
      }
      return staged;
    },

    async stagePathFor(target) {
      const staged = target + STAGING_NAME;
      await makeFolderFor(staged);
      await remove(staged); // what a run that was cut off left
      return staged;
    },

    async place(staged, target) {
      if (await isTaken(target)) {
        skipped(target, ALREADY_THERE);
        await remove(staged);
        return false;
      }
      await makeFolderFor(target);
      if (copy) await makeWritable(staged);
      await renameWithRetry(staged, target);
      copied(target);
      return true;
    },

    async ensureFreeSpace(bytes, atPath) {
      let existing = atPath;
      while (!existsSync(existing) && dirname(existing) !== existing) existing = dirname(existing);
      const free = await freeBytes(existing);
      if (free >= bytes + FREE_SPACE_HEADROOM_BYTES) return;
      const message = `not enough free disk space at ${existing}: ${free} bytes free, ${bytes} needed`;
      throw Object.assign(new Error(message), { code: "ENOSPC" });
    },
  };
}

/** The files beside a database in which its newest writes may lie. */
const SIDECARS = ["-wal", "-shm"];

export const remove = (path: string) => rm(path, { recursive: true, force: true });

export const removeSidecars = (database: string) =>
  Promise.all(SIDECARS.map((suffix) => remove(database + suffix)));

/** A link that leads nowhere takes its name too. */
export const isTaken = async (path: string) => (await entryAt(path)) !== undefined;

export const isRegularFile = async (path: string) => (await entryAt(path))?.isFile() === true;

/** The names in a folder, sorted; none when it can't be listed. */
export const namesIn = async (folder: string) => (await readdir(folder).catch(() => [])).sort();

const makeFolderFor = (path: string) => mkdir(dirname(path), { recursive: true, mode: 0o700 });

/** Windows refuses to copy a file that another program holds open for writing, but lets it be read. */
async function copyFileLive(from: string, to: string) {
  try {
    await copyFile(from, to);
  } catch (error) {
    if (!RENAME_RETRY_CODES.includes(errorCodeOf(error) ?? "")) throw error;
    await pipeline(createReadStream(from), createWriteStream(to));
  }
}

/** Adds the owner's permissions throughout a tree, and follows no link. */
async function makeWritable(path: string): Promise<void> {
  const found = await entryAt(path);
  if (found?.isFile()) await chmod(path, found.mode | 0o600).catch(() => {});
  if (!found?.isDirectory()) return;
  await chmod(path, found.mode | 0o700).catch(() => {});
  for (const name of await namesIn(path)) await makeWritable(join(path, name));
}
