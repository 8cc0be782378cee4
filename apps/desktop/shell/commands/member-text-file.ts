// Saves a text file that the member also edits by hand.
import { realpath } from "node:fs/promises";
import { unlessMissing } from "@ombrelay/foundation/files/look-up";
import { replaceOrdinaryFile } from "../workspaces/ordinary-file.ts";

/**
 * Replaces the file whole, so that neither a crash nor the engine meets half of it. As with a plain
 * write, a link is followed.
 */
export async function saveMemberFile(path: string, text: string): Promise<void> {
  await replaceOrdinaryFile((await realpath(path).catch(unlessMissing)) ?? path, text);
}
