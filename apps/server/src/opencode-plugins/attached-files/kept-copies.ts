// The attached bytes are kept in a folder for each chat, where the agent's tools can reach them.
import { lstat, writeFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { digestOfFile } from "@ombrelay/foundation/files/digest";
import { numberedName } from "@ombrelay/foundation/files/numbered-name";
import { moveRetrying } from "@ombrelay/foundation/files/private-files";
import { withTemporaryFile } from "@ombrelay/foundation/files/temporary-files";
import { writableName } from "@ombrelay/foundation/files/writable-name";
import { cutToBytes } from "@ombrelay/foundation/values/cut";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { fileNameForWorkspaceId } from "@ombrelay/foundation/workspaces/ids";
import { makeFolderInInbox } from "../../agent/attachment-extractors/copies/places.ts";

/** A chat's id as a folder's name. */
export const folderNameOfChat: (chat: string) => string = fileNameForWorkspaceId;

/** What the agent names an image by. It is also the stem of the image's kept copy. */
export const imageReferenceOf = (bytes: Uint8Array): string => `img_${digestOf(bytes).slice(0, 8)}`;

/**
 * Returns the path of the kept copy. When other bytes have the name in this chat, the name gets part
 * of the digest. Calls for one chat must not overlap.
 */
export async function keepCopy(
  { directory, chat }: { directory: string; chat: string },
  name: string,
  bytes: Buffer,
): Promise<string> {
  const folder = join(directory, folderNameOfChat(chat));
  await makeFolderInInbox(directory, folder);
  const digest = digestOf(bytes);
  const { stem, extension } = safeName(name);
  const marked = `${stem} (${digest.slice(0, 8)})${extension}`;
  let path = join(folder, stem + extension);
  for (let count = 1; ; count += 1) {
    const found = await lstat(path).catch(() => undefined);
    if (!found) break;
    if (found.isFile() && found.size === bytes.length && (await digestOfFile(path)) === digest) {
      return path;
    }
    // A program may have changed the marked one, too, and its work must not be lost.
    path = join(folder, numberedName(marked, count, extension));
  }
  await withTemporaryFile(path, async (temporary) => {
    await writeFile(temporary, bytes, { flag: "wx", flush: true });
    await moveRetrying(temporary, path);
  });
  return path;
}

/** Of 255 bytes in a name, this leaves room for the digest and the extension. */
const MAX_STEM_BYTES = 160;

/** The name comes from anyone. The result is one path segment that every system can write. */
function safeName(name: string) {
  const last = name.slice(Math.max(name.lastIndexOf("/"), name.lastIndexOf("\\")) + 1);
  const cleaned = writableName(last) || "file";
  const extension = extname(cleaned).length <= 16 ? extname(cleaned) : "";
  const stem = cutToBytes(cleaned.slice(0, cleaned.length - extension.length), MAX_STEM_BYTES);
  return { stem, extension };
}
