import { constants } from "node:fs";
import { copyFile, mkdir, readdir } from "node:fs/promises";
import { mapBounded } from "../async/map-bounded.ts";
import { errorCodeOf } from "../values/errors.ts";
import { type EntryPath, entryPath } from "./entry-paths.ts";
import { removeRetrying } from "./remove-entries.ts";

/** Never overwrite, and clone the file where the file system supports that. */
const COPY_MODE = constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE;

type Choice = {
  /** Whether to skip a path of the source; a folder is skipped with its contents. */
  leavesOut?(path: string): boolean;
  /** Called for each copy, so that the checked file is the one that stays. */
  mayStay?(copy: string): Promise<boolean>;
  /** Called for an entry that can't be copied. Unless it throws, the entry is skipped. */
  onFailure?(path: string, error: unknown): undefined;
};

/**
 * Copies the folders and regular files of `source`, never a link or its target. Existing files in
 * the target are left as they are.
 */
export async function copyFolder(
  source: string,
  target: string,
  { leavesOut = () => false, mayStay = async () => true, onFailure = fail }: Choice = {},
): Promise<void> {
  const files: { from: EntryPath; to: EntryPath }[] = [];
  const skipping = (path: EntryPath) => (error: unknown) => onFailure(String(path), error);
  const walk = async (folder: EntryPath, copy: EntryPath) => {
    const options = { withFileTypes: true, encoding: "buffer" } as const;
    const entries = await readdir(folder, options).catch(skipping(folder));
    if (!entries || !(await makeFolder(copy))) return;
    for (const entry of entries) {
      const from = entryPath(folder, entry.name);
      const to = entryPath(copy, entry.name);
      if (leavesOut(String(from))) continue;
      if (entry.isDirectory()) await walk(from, to);
      else if (entry.isFile()) files.push({ from, to });
    }
  };
  await walk(source, target);

  await mapBounded(files, async ({ from, to }) => {
    const isCopied = await copyNew(from, to).catch(skipping(from));
    if (isCopied && !(await mayStay(String(to)).catch(skipping(from))))
      await removeRetrying(String(to));
  });
}

function fail(_path: string, error: unknown): undefined {
  throw error;
}

const unlessTaken = (made: Promise<unknown>): Promise<boolean> =>
  made.then(
    () => true,
    (error) => {
      if (errorCodeOf(error) === "EEXIST") return false;
      throw error;
    },
  );

/** Returns false when a file is in the way. */
const makeFolder = (path: EntryPath) => unlessTaken(mkdir(path, { recursive: true }));

const copyNew = (from: EntryPath, to: EntryPath) => unlessTaken(copyFile(from, to, COPY_MODE));
