// Tells whether what is uploaded is still what the member was asked about.
import { dirname } from "node:path";
import { entryAt, realPathOrSame } from "@ombrelay/foundation/files/look-up";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { sortOut } from "./folder-files.ts";
import { readFolderFiles, walkFolder } from "./folder-walk.ts";
import { readGrantedFile } from "./granted-file.ts";

/** Keeps a stray large folder out of memory. A version usually holds a tenth of this at most. */
const MOST_BYTES = 256 * MIB;

type ReadFile = { path: string; bytes: Uint8Array };

/** What a folder's fingerprint is taken of. */
export const folderManifest = (files: readonly ReadFile[]): Buffer =>
  Buffer.from(files.map(({ path, bytes }) => `${path}\0${digestOf(bytes)}`).join("\n"));

/**
 * The digest of the bytes that a publish would read, a folder's as its manifest. Empty for what can't be
 * read or is too large: the publish then says why.
 */
export const contentState = (path: string): Promise<string> =>
  bytesAt(path).then(digestOf, () => "");

async function bytesAt(path: string): Promise<Buffer> {
  const top = await realPathOrSame(path);
  if (!(await entryAt(top))?.isDirectory()) {
    return await readGrantedFile(top, { root: dirname(top), maxBytes: MOST_BYTES });
  }
  const { files } = sortOut((await walkFolder(top)).entries);
  if (files.reduce((sum, { size }) => sum + size, 0) > MOST_BYTES) throw new Error("too large");
  return folderManifest(await readFolderFiles(top, files));
}
