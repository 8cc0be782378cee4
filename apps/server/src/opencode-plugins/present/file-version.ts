import { entryAt } from "@ombrelay/foundation/files/look-up";

/** Differs once the file has changed. Undefined when it isn't there. */
export async function fileVersion(path: string): Promise<string | undefined> {
  const found = await entryAt(path);
  return found && `${found.size} ${found.mtimeMs}`;
}
