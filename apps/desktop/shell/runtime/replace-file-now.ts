import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { renameSyncWithRetry } from "@ombrelay/foundation/files/private-files";

/** Replaces a small file whole before anything else runs, so that a quit can't come in between. */
export function replaceFileNow(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(`${path}.tmp`, text);
  renameSyncWithRetry(`${path}.tmp`, path);
}
