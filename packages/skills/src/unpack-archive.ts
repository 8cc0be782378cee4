// Unpacks an archive that comes from anyone: every entry is judged before the first file is written.
import { mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { writableName } from "@ombrelay/foundation/files/writable-name";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import {
  type ArchiveEntry,
  type ArchiveRefused,
  entryBytes,
  hasUnsafePath,
  isFolderEntry,
  MAX_ENTRIES,
  MAX_UNPACKED,
  sharesItsData,
  tooLargeRefusal,
  unreadableRefusal,
  unsafePathRefusal,
  zipEntries,
} from "./archive-entries.ts";
import { isNoise } from "./names.ts";
import { linkRefusal, type SkillRefusal } from "./refusals.ts";

type Refusal = SkillRefusal | ArchiveRefused;

type Options = {
  /** Both the largest archive and the most that it may unpack to. */
  maxBytes?: number;
  /** Changes a name that some computer can't write, in place of refusing the archive. */
  rename?: boolean;
  /** The permissions of a new file; the system's default unless given. */
  modeOf?(bytes: Buffer): number;
};

/**
 * Unpacks into an empty folder and returns null, or returns why not. A refusal may come after some
 * files were written, so the caller removes the folder then.
 */
export async function unpackArchive(
  archive: string,
  folder: string,
  { maxBytes = MAX_UNPACKED, rename = false, modeOf }: Options = {},
): Promise<Refusal | null> {
  if ((await stat(archive)).size > maxBytes) return tooLargeRefusal(maxBytes);
  const zip = await readFile(archive);
  const files = filesToUnpack(zip, { maxBytes, rename });
  if (!Array.isArray(files)) return files;
  for (const file of files) {
    const bytes = entryBytes(zip, file);
    if ("error" in bytes) return bytes;
    const path = join(folder, file.parts.join("/"));
    if (!(await createFile(path, bytes, modeOf?.(bytes)))) return unreadableRefusal();
  }
  return null;
}

function filesToUnpack(
  zip: Buffer,
  { maxBytes, rename }: { maxBytes: number; rename: boolean },
): ArchiveEntry[] | Refusal {
  const found = zipEntries(zip);
  if (!found) return unreadableRefusal();
  const entries = rename ? found.map(withWritableNames) : found;
  if (entries.length > MAX_ENTRIES) return tooLargeRefusal(maxBytes);
  const files: ArchiveEntry[] = [];
  let unpackedBytes = 0;
  for (const entry of entries) {
    if (entry.parts.some(isNoise)) continue;
    if (hasUnsafePath(entry)) return unsafePathRefusal(entry.name);
    if (entry.type === "link") return linkRefusal(entry.parts.join("/"), "symbolic");
    if (entry.type === "other") return unreadableRefusal();
    if (isFolderEntry(entry)) continue;
    unpackedBytes += entry.uncompressedSize;
    if (unpackedBytes > maxBytes) return tooLargeRefusal(maxBytes);
    files.push(entry);
  }
  return sharesItsData(zip, files) ? unreadableRefusal() : files;
}

const withWritableNames = (entry: ArchiveEntry): ArchiveEntry => ({
  ...entry,
  parts: entry.parts.map((part) => (part === ".." ? part : writableName(part))),
});

/** Returns false when the name is taken, or when a file stands where a folder is needed. */
async function createFile(path: string, bytes: Buffer, mode?: number): Promise<boolean> {
  try {
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, bytes, { flag: "wx", mode });
    return true;
  } catch (error) {
    if (["EEXIST", "ENOTDIR", "EISDIR"].includes(errorCodeOf(error) ?? "")) return false;
    throw error;
  }
}
