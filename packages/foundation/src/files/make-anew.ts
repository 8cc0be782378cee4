// For what the app makes for itself and can make again at any time, such as its engine's folders.
import { access, constants, mkdir, readdir, rename } from "node:fs/promises";
import { join } from "node:path";
import { isDiskFull } from "./disk-full.ts";
import { explainFailure } from "./explain-failure.ts";
import { entryAt } from "./look-up.ts";
import { removeRetrying } from "./remove-entries.ts";

/** A free name beside the path, for what this user can neither use nor delete. */
export const asideNameOf = (path: string): string =>
  `${path.replace(/\.set-aside-\d+$/, "")}.set-aside-${Date.now()}`;

/**
 * Runs `make`, which writes at the path. What stands in its way there, such as a folder that
 * belongs to root after one start as root, is moved aside, and `make` runs once more. It comes back
 * when that fails too.
 */
export async function makeAnew<Result>(path: string, make: () => Promise<Result>): Promise<Result> {
  try {
    return await make();
  } catch (error) {
    if (isDiskFull(error)) throw error;
    const why = explainFailure(error);
    const aside = asideNameOf(path);
    await rename(path, aside).catch(() => {
      throw error;
    });
    console.warn(`[files] moved ${path} to ${aside}, to make it anew:`, why);
    return make().catch(async (failure) => {
      await rename(aside, path).catch(() => {});
      throw failure;
    });
  }
}

/** Makes sure of a folder in which this user can work. What a usable one holds stays there. */
export const ensureUsableFolder = (folder: string): Promise<void> =>
  makeAnew(folder, async () => {
    await mkdir(folder, { recursive: true });
    await access(folder, constants.R_OK | constants.W_OK | constants.X_OK);
  });

/** Leaves an empty folder at the path, even if it was a link to a folder. */
export const emptyFolder = (folder: string): Promise<void> =>
  makeAnew(folder, async () => {
    if ((await entryAt(folder))?.isSymbolicLink()) await removeRetrying(folder);
    await ensureUsableFolder(folder);
    const names = await readdir(folder);
    await Promise.all(names.map((name) => removeRetrying(join(folder, name))));
  });
