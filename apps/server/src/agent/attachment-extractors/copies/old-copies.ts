import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";

const KEPT_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * Programs save a document all day, and each version that the agent read left a copy in `directory`,
 * a workbook's of up to 256 MB. The member doesn't see the copies, so they must not outlive for long
 * the documents that the member deletes.
 */
export async function removeOldCopies(directory: string): Promise<void> {
  for (const name of await readdir(directory).catch(() => [])) {
    const path = join(directory, name);
    const madeAt = (await entryAt(path))?.mtimeMs ?? Date.now();
    if (Date.now() - madeAt > KEPT_MS) await removeRetrying(path);
  }
}
