// Removes the read-only copies of organisation skills. A folder without write permission keeps its
// entries, and Windows refuses to delete a read-only file, so they are made writable first.
import { chmodSync, type Dirent, lstatSync, readdirSync } from "node:fs";
import { chmod, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { retryOnCodes } from "@ombrelay/foundation/async/retry";
import { entryAt } from "@ombrelay/foundation/files/look-up";

const BUSY_CODES = ["EBUSY", "EPERM", "ENOTEMPTY"];
const RETRIES = 3;

/** Retries on Windows, where a virus scan or an indexer holds a file open for a moment. */
export async function retryWhileBusy<Result>(
  operation: () => Promise<Result>,
  platform: NodeJS.Platform = process.platform,
  pauseMs = 250,
): Promise<Result> {
  const delaysMs = platform === "win32" ? Array<number>(RETRIES).fill(pauseMs) : [];
  return retryOnCodes(operation, { codes: BUSY_CODES, delaysMs });
}

/** Links are left out: `chmod` would change their targets, which may lie anywhere. */
const isOwn = (entry: Dirent) => !entry.isSymbolicLink();
const writableMode = (entry: Dirent) => (entry.isDirectory() ? 0o755 : 0o644);

/** Makes everything below the folder writable. Failures are left for the removal to report. */
export async function makeWritableBelow(folder: string): Promise<void> {
  if (!(await isRealFolder(folder))) return;
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  await mapBounded(entries.filter(isOwn), async (entry) => {
    const path = join(folder, entry.name);
    await chmod(path, writableMode(entry)).catch(() => {});
    if (entry.isDirectory()) await makeWritableBelow(path);
  });
}

export function makeWritableBelowSync(folder: string): void {
  if (!attempt(() => lstatSync(folder).isDirectory())) return;
  const entries = attempt(() => readdirSync(folder, { withFileTypes: true })) ?? [];
  for (const entry of entries.filter(isOwn)) {
    const path = join(folder, entry.name);
    attempt(() => chmodSync(path, writableMode(entry)));
    if (entry.isDirectory()) makeWritableBelowSync(path);
  }
}

/** Does nothing for a link or a missing folder. */
export async function makeFolderWritable(folder: string): Promise<void> {
  if (await isRealFolder(folder)) await chmod(folder, 0o755).catch(() => {});
}

/** Removes the folder with all it holds. A missing one is no error. */
export async function removeReadOnlyTree(folder: string): Promise<void> {
  await makeFolderWritable(folder);
  await makeWritableBelow(folder);
  await retryWhileBusy(() => rm(folder, { recursive: true, force: true }));
}

const isRealFolder = async (path: string) => (await entryAt(path))?.isDirectory() === true;

function attempt<Result>(operation: () => Result): Result | undefined {
  try {
    return operation();
  } catch {
    return undefined;
  }
}
