// The engine's plugin package comes with the app, installed for this platform: a first start, or one
// after an update, then needs no network.
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { copyFolder } from "@ombrelay/foundation/files/copy-folder";
import { emptyFolder } from "@ombrelay/foundation/files/make-anew";
import { moveRetrying } from "@ombrelay/foundation/files/private-files";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { entryExists } from "../../core/real-paths/real-paths.ts";

const LOCK = "package-lock.json";
const MANIFEST = "package.json";
const PACKAGES = "node_modules";

/** Does nothing when the folder holds the same packages: the engine itself never compares versions. */
export async function placeShippedEnginePlugin(shipped: string, folder: string): Promise<void> {
  const lock = await readFile(join(shipped, LOCK), "utf8");
  const placed = await readFile(join(folder, LOCK), "utf8").catch(() => undefined);
  if (lock === placed && (await entryExists(join(folder, PACKAGES)))) return;

  const copy = `${folder}.plugin`;
  try {
    await emptyFolder(copy);
    await copyFolder(join(shipped, PACKAGES), copy);
    await mkdir(folder, { recursive: true });
    // Removed first and written last, so that after a crash in between the next start copies
    // everything again.
    await removeRetrying(join(folder, LOCK));
    await removeRetrying(join(folder, PACKAGES));
    await moveRetrying(copy, join(folder, PACKAGES));
    // Written, not copied: an installed app's files may be read-only, and the engine changes this one.
    await removeRetrying(join(folder, MANIFEST));
    await writeFile(join(folder, MANIFEST), await readFile(join(shipped, MANIFEST)));
    await writeFile(join(folder, LOCK), lock);
  } finally {
    await removeRetrying(copy).catch(() => {});
  }
}
