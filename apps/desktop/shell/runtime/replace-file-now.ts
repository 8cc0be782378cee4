import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { renameSyncWithRetry } from "@ombrelay/foundation/files/private-files";

/** Replaces a small file whole before anything else runs, so that a quit can't come in between. */
export function replaceFileNow(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  // One that root's run left behind could not be written over.
  rmSync(`${path}.tmp`, { force: true });
  // Flushed, or a power cut could leave an empty file under the real name.
  writeFileSync(`${path}.tmp`, text, { flush: true });
  renameSyncWithRetry(`${path}.tmp`, path);
}
