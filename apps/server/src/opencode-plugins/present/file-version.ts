import { readFileSync, type Stats } from "node:fs";
import { readFile } from "node:fs/promises";
import { entryAt } from "@ombrelay/foundation/files/look-up";

/** Differs once the file has changed. Undefined when it isn't there. */
export const fileVersion = async (path: string): Promise<string | undefined> =>
  (await fileAt(path))?.version;

export async function fileAt(path: string): Promise<FoundFile | undefined> {
  const found = await entryAt(path);
  return found && foundFile(path, found);
}

export type FoundFile = ReturnType<typeof foundFile>;

const SMALL_BYTES = 64 * 1024;

/** `mayBlock` says that the file lies on a drive that has just answered. */
export function foundFile(path: string, found: Stats, mayBlock = false) {
  // A small file is read in a tenth of the time that waiting for it takes. One without blocks may still
  // have to be fetched by its synced folder.
  const isQuick = mayBlock && found.size <= SMALL_BYTES && found.blocks > 0;
  const readBytes = isQuick ? async () => readFileSync(path) : () => readFile(path);
  let bytes: Promise<Buffer | undefined> | undefined;
  return {
    isFile: found.isFile(),
    size: found.size,
    version: `${found.size} ${found.mtimeMs}`,
    /** Reads it once. Undefined when it can't be read. */
    read: () => (bytes ??= readBytes().catch(() => undefined)),
  };
}
