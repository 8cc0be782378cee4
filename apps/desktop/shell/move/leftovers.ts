// Files that earlier versions of the app wrote, and that nothing reads any more.
import { unlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathKeyOf } from "@ombrelay/foundation/files/paths";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { isReceiptName } from "../reset/receipt-file.ts";
import { type GateFacts, moveAllowed } from "./gate.ts";
import { namesIn, remove } from "./staging.ts";

export async function removeConnectLinkLeftovers(desktop: Roots["desktop"]): Promise<void> {
  const { brandIconFile, brandIconIcoFile, brandIconMetaFile, connectLinkSeenFile } = desktop;
  const files = [brandIconFile, brandIconIcoFile, brandIconMetaFile, connectLinkSeenFile];
  await Promise.all(files.map(remove));
}

/** The tokens of an extension that is gone, and the key that only they were sealed with. */
export async function removeGoogleWorkspaceLeftovers({ dir }: Roots["server"]): Promise<void> {
  const paths = [join(dir, "extensions", "google-workspace"), join(dir, "vault-key")];
  await Promise.all(paths.map(remove));
}

/** The old bootstrap files, except one that a variable has made the file in use. */
export function leftoverFiles({ old, bootstrap, platform }: Roots): string[] {
  const files = new Set([old.bootstrap.legacyFile, old.bootstrap.defaultFile]);
  const inUse = pathKeyOf(bootstrap.file, platform);
  return [...files].filter((file) => pathKeyOf(file, platform) !== inUse);
}

/** Writes to the old places, so call it only when the move is done. Never rejects. */
export async function removeLeftoverFiles(facts: GateFacts & { roots: Roots }, tempDir = tmpdir()) {
  const removed: string[] = [];
  const errors: { path: string; message: string }[] = [];
  if (!moveAllowed(facts)) return { removed, errors };
  const receipts = (await namesIn(tempDir))
    .filter(isReceiptName)
    .map((name) => join(tempDir, name));
  for (const path of [...leftoverFiles(facts.roots), ...receipts]) {
    try {
      await unlink(path);
      removed.push(path);
    } catch (error) {
      if (errorCodeOf(error) !== "ENOENT") errors.push({ path, message: messageOf(error) });
    }
  }
  return { removed, errors };
}
