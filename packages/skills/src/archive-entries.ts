// The entries of a skill archive (".zip" or ".skill"), which comes from anyone, and why one is refused.
import { isWritableName } from "@ombrelay/foundation/files/writable-name";
import {
  fileTypeOf,
  findEndOfCentralDirectory,
  isZip64Header,
  readDirectory,
  ZIP_DEFLATE,
  ZIP_FLAG_ENCRYPTED,
  ZIP_STORED,
  type ZipHeader,
} from "@ombrelay/foundation/zip/directory";
import { inflateCapped, readLocalEntry } from "@ombrelay/foundation/zip/entry-data";
import { entryName } from "@ombrelay/foundation/zip/names";

/** Enough for a skill of 2,000 files zipped on a Mac, which adds an entry of metadata for each. */
export const MAX_ENTRIES = 4000;
/** Both the largest archive and the most that it may unpack to. */
export const MAX_UNPACKED = 64 * 1024 * 1024;

export type SkillArchiveRefusal = {
  code: "unsafe_path" | "too_large" | "unreadable";
  path?: string;
};

/**
 * A code that the window translates for the member, and an English sentence for the model and the
 * log.
 */
export type ArchiveRefused = { archive: SkillArchiveRefusal; error: string };

export const unsafePathRefusal = (path: string): ArchiveRefused => ({
  archive: { code: "unsafe_path", path },
  error: `\`${path}\` in the archive points outside it, or is a name a computer cannot write.`,
});

export const tooLargeRefusal = (maxBytes = MAX_UNPACKED): ArchiveRefused => ({
  archive: { code: "too_large" },
  error: `The archive unpacks to more than ${MAX_ENTRIES} entries or ${maxBytes / 1024 / 1024} MiB.`,
});

export const unreadableRefusal = (): ArchiveRefused => ({
  archive: { code: "unreadable" },
  error: "The file is not a zip archive that can be read.",
});

const passwordRefusal = (): ArchiveRefused => ({
  archive: { code: "unreadable" },
  error: "The archive has a password. Pack it again without one.",
});

export type ArchiveEntry = ZipHeader & {
  name: string;
  /** The name split at slashes of either kind, without empty parts and ".". */
  parts: string[];
  type: ReturnType<typeof fileTypeOf>;
};

/** The entries in the directory's order; undefined for bytes that are not a zip. */
export function zipEntries(zip: Buffer): ArchiveEntry[] | undefined {
  const end = findEndOfCentralDirectory(zip);
  if (!end) return undefined;
  try {
    return Array.from(readDirectory(zip, end), (header) => {
      const name = entryName(header.nameBytes, header.flags);
      const parts = name.split(/[\\/]/).filter((part) => part !== "" && part !== ".");
      return { ...header, name, parts, type: fileTypeOf(header) };
    });
  } catch {
    return undefined;
  }
}

/** The same on every platform, so that an archive is taken or refused alike on every computer. */
export const hasUnsafePath = ({ name, parts }: ArchiveEntry): boolean =>
  /^[\\/]/.test(name) || parts.some(unsafePart);

const unsafePart = (part: string): boolean => part === ".." || !isWritableName(part);

export const isFolderEntry = ({ name, parts, type }: ArchiveEntry): boolean =>
  type === "folder" || /[\\/]$/.test(name) || parts.length === 0;

/** Entries that share their data would have the same megabytes inflated thousands of times. */
export const sharesItsData = (zip: Buffer, entries: readonly ArchiveEntry[]): boolean =>
  entries.reduce((sum, entry) => sum + entry.compressedSize, 0) > zip.length;

/** The entry's bytes, never more than it declares. */
export function entryBytes(zip: Buffer, entry: ArchiveEntry): Buffer | ArchiveRefused {
  const { method, uncompressedSize } = entry;
  const local = readLocalEntry(zip, entry);
  const isKnownMethod = method === ZIP_STORED || method === ZIP_DEFLATE;
  if (entry.flags & ZIP_FLAG_ENCRYPTED) return passwordRefusal();
  if (isZip64Header(entry) || !local?.isWhole || !isKnownMethod) return unreadableRefusal();
  if (method === ZIP_STORED) {
    return local.data.length > uncompressedSize ? tooLargeRefusal() : local.data;
  }
  try {
    return inflateCapped(local.data, uncompressedSize) ?? tooLargeRefusal();
  } catch {
    return unreadableRefusal();
  }
}
