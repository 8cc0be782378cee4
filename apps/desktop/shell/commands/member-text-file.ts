// Saves a text file that the member also edits by hand.
import { access, constants, realpath, stat } from "node:fs/promises";
import { unlessMissing } from "@ombrelay/foundation/files/look-up";
import { replaceOrdinaryFile } from "../workspaces/ordinary-file.ts";

/**
 * Replaces the file whole, so that neither a crash nor the engine meets half of it. As with a plain
 * write, a link is followed, the permissions stay and a read-only file is refused.
 */
export async function saveMemberFile(path: string, text: string): Promise<void> {
  const existing = await realpath(path).catch(unlessMissing);
  if (!existing) return replaceOrdinaryFile(path, text);
  await access(existing, constants.W_OK);
  await replaceOrdinaryFile(existing, text, (await stat(existing)).mode & 0o777);
}
