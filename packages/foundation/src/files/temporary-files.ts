// New files are written under a temporary name beside their place, and then moved there. Each such
// name is noted among the app's own files, so that the next start can remove what a killed process
// left in the member's folders.
import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isMainThread } from "node:worker_threads";
import { serverRoots } from "../layout/folder-layout.ts";
import { isRunning } from "../process/is-running.ts";
import { unlessMissing } from "./look-up.ts";

const TEMPORARY_NAME = /\.tmp-[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/;

export const isTemporaryName = (name: string): boolean => TEMPORARY_NAME.test(name);

const notesFolder = () => serverRoots().server.temporaryFilesDir;

/** Calls `use` with a free path beside `path`, and removes what is still there afterwards. */
export async function withTemporaryFile<Result>(
  path: string,
  use: (temporary: string) => Promise<Result>,
): Promise<Result> {
  const id = randomUUID();
  // Truncated, since a name of the maximum length would have no space for the suffix.
  const temporary = join(dirname(path), `${basename(path).slice(0, 60)}.tmp-${id}`);
  const note = join(notesFolder(), `${process.pid}.${id}`);
  // A server's start makes the folder. Without it, or on a full disk, nothing is noted.
  const noted = writeFile(note, temporary).catch(() => {});
  try {
    const result = await use(temporary);
    const removed = noted.then(() => removeNoted(temporary, note)).catch(() => {});
    // The file is where it belongs. Only a worker waits, since it may end as soon as its work is done.
    if (!isMainThread) await removed;
    return result;
  } catch (error) {
    await noted;
    await removeNoted(temporary, note).catch(() => {});
    throw error;
  }
}

async function removeNoted(temporary: string, note: string): Promise<void> {
  await rm(temporary).catch(unlessMissing);
  // The file stays noted while its drive is unplugged.
  if (await stat(dirname(temporary)).catch(unlessMissing)) await rm(note, { force: true });
}

/** Removes the files that killed processes left. Doesn't wait for it, as their drives may be slow. */
export async function removeLeftTemporaryFiles(): Promise<void> {
  const folder = notesFolder();
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (const name of await readdir(folder)) {
    void removeIfLeft(join(folder, name)).catch((error) =>
      console.warn("[files] could not remove a temporary file:", error),
    );
  }
}

async function removeIfLeft(note: string): Promise<void> {
  if (await isInUse(note)) return;
  const temporary = await readFile(note, "utf8");
  // The process may have been killed while it wrote the note.
  if (isTemporaryName(temporary)) await removeNoted(temporary, note);
  else await rm(note);
}

async function isInUse(note: string): Promise<boolean> {
  const pid = Number.parseInt(basename(note), 10);
  if (pid !== process.pid) return isRunning(pid);
  // An earlier process may have had the same id.
  return (await stat(note)).mtimeMs >= performance.timeOrigin;
}
