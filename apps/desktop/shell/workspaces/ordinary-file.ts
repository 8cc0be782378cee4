import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceMemberFile } from "@ombrelay/foundation/files/member-files";
import { renameWithRetry } from "@ombrelay/foundation/files/private-files";

/** Replaces a file whole, with the system's usual permissions for a new one and for new folders. */
export async function replaceOrdinaryFile(path: string, contents: string | Uint8Array) {
  await mkdir(dirname(path), { recursive: true });
  await replaceMemberFile(path, contents, { move: renameWithRetry });
}
