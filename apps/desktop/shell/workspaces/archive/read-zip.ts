// The entries of a workspace archive, each held to the size and checksum that the archive declares.
import { crc32 } from "node:zlib";
import {
  findEndOfCentralDirectory,
  readDirectory,
  ZIP_DEFLATE,
  ZIP_STORED,
  type ZipHeader,
} from "@ombrelay/foundation/zip/directory";
import { inflateCapped, readLocalEntry } from "@ombrelay/foundation/zip/entry-data";
import { entryName } from "@ombrelay/foundation/zip/names";

export type ZipEntry = ZipHeader & { name: string };

export function listZipEntries(zip: Buffer): ZipEntry[] {
  const end = findEndOfCentralDirectory(zip);
  if (!end) throw new Error("Failed to find ZIP central directory.");
  return Array.from(readDirectory(zip, end), (header) => ({
    ...header,
    name: entryName(header.nameBytes, header.flags),
  }));
}

/**
 * Throws rather than return partial data, so a caller can use the result without checking it
 * again.
 */
export function readZipEntryData(zip: Buffer, entry: ZipEntry): Buffer {
  const { name, method, uncompressedSize } = entry;
  const local = readLocalEntry(zip, entry);
  if (!local) throw new Error(`Invalid ZIP local header for ${name}.`);
  if (method !== ZIP_STORED && method !== ZIP_DEFLATE) {
    throw new Error(`Unsupported ZIP compression method ${method} for ${name}.`);
  }
  const damaged = `The archive is damaged: ${name} doesn't match its size or checksum.`;
  let data: Buffer | undefined;
  try {
    // The declared size is also the cap on inflating: an entry that declares 2 bytes but holds
    // "second" fails here or at the length check, and can't fill the memory.
    data = method === ZIP_STORED ? local.data : inflateCapped(local.data, uncompressedSize);
  } catch (cause) {
    throw new Error(damaged, { cause });
  }
  // Missing data fails too, as its length is undefined. The checksum catches what the length
  // can't: "sec0nd" is as long as "second".
  if (data?.length !== uncompressedSize || crc32(data) !== entry.crc32) throw new Error(damaged);
  return data;
}
