import { lstatSync, readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { entryAt } from "@ombrelay/foundation/files/look-up";

/** Differs once the file has changed. Undefined when it isn't there. */
export const fileVersion = async (path: string): Promise<string | undefined> =>
  (await fileAt(path))?.version;

export type FoundFile = NonNullable<Awaited<ReturnType<typeof fileAt>>>;

/**
 * On a drive that has just answered, a small file is read at once, as waiting for it takes ten times as
 * long. One without blocks may still have to be fetched by its synced folder.
 */
export async function fileAt(path: string, hasAnswered = false) {
  const found = hasAnswered ? lookAt(path) : await entryAt(path);
  if (!found) return undefined;
  const isQuick = hasAnswered && found.size <= 64 * 1024 && found.blocks > 0;
  const load = isQuick ? async () => readFileSync(path) : () => readFile(path);
  let bytes: Promise<Buffer | undefined> | undefined;
  return {
    isFile: found.isFile(),
    size: found.size,
    version: `${found.size} ${found.mtimeMs}`,
    /** Reads it once. Undefined when it can't be read. */
    read: () => (bytes ??= load().catch(() => undefined)),
  };
}

export function lookAt(path: string) {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined; // not a valid file name, for example one that is too long
  }
}
