import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { renameWithRetry, replaceFileWhole } from "@ombrelay/foundation/files/private-files";

/** Replaces a file whole, with the system's usual permissions for it and for folders it has to make. */
export async function replaceOrdinaryFile(
  path: string,
  contents: string | Uint8Array,
  mode = 0o666,
) {
  await mkdir(dirname(path), { recursive: true });
  await replaceFileWhole(path, contents, { mode, move: renameWithRetry });
}
