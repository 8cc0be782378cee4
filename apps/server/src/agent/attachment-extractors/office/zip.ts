// The zip of a Word, PowerPoint or Excel file, bounded before anything is inflated. The wording of
// each error selects the reason that the member is given (copies/unreadable.ts).

import { MIB } from "@ombrelay/foundation/values/amounts";
import {
  findEndOfCentralDirectory,
  isZip64EndRecord,
  isZip64Header,
  readDirectory,
  ZIP_DEFLATE,
  ZIP_FLAG_DATA_DESCRIPTOR,
  ZIP_FLAG_ENCRYPTED,
  ZIP_FLAG_STRONG_ENCRYPTION,
  ZIP_STORED,
  type ZipEndRecord,
  type ZipHeader,
} from "@ombrelay/foundation/zip/directory";
import { inflateCapped, readLocalEntry } from "@ombrelay/foundation/zip/entry-data";

export const MAX_COMPRESSED_BYTES = 12 * MIB;
const MAX_ZIP_ENTRIES = 1024;

/**
 * The declared size of one XML entry, and of all of them together. How well an entry is packed says
 * nothing: a form with an empty table may shrink to a hundredth.
 */
export type ZipLimits = { entryBytes: number; totalBytes: number };

/**
 * A worksheet is one XML part that holds every cell, at some 80 bytes each, and a report of 50 pages may take
 * 3 MiB.
 */
const OFFICE_LIMITS: ZipLimits = { entryBytes: 32 * MIB, totalBytes: 64 * MIB };

export type ZipEntry = ZipHeader & { name: string };

const ZIP64 = "ZIP64 archives are not supported.";

export function listZipEntries(zip: Buffer): ZipEntry[] {
  if (zip.length > MAX_COMPRESSED_BYTES) {
    throw new Error("ZIP input exceeds compressed byte limit.");
  }
  const end = checkedEndRecord(zip);
  const directoryEnd = end.directoryOffset + end.directorySize;
  const entries: ZipEntry[] = [];
  for (const header of readDirectory(zip, end, directoryEnd)) {
    if (isZip64Header(header)) throw new Error(ZIP64);
    const entry = { ...header, name: header.nameBytes.toString("utf8") };
    rejectUnsafeZipFlags(entry.flags, entry.name);
    entries.push(entry);
  }
  if ((entries.at(-1)?.nextOffset ?? end.directoryOffset) !== directoryEnd) {
    throw new Error("ZIP central directory size does not match its entries.");
  }
  return entries;
}

/**
 * Returns the check to make before an entry is read. What is never read may have any size, such as the
 * records behind a pivot table.
 */
export function createXmlCheck(limits = OFFICE_LIMITS): (entry: ZipEntry) => void {
  const checked = new Set<ZipEntry>();
  let xmlBytes = 0;
  return (entry) => {
    if (checked.has(entry)) return;
    checked.add(entry);
    checkXmlEntry(entry, limits);
    xmlBytes += entry.uncompressedSize;
    if (xmlBytes > limits.totalBytes) {
      throw new Error("ZIP archive exceeds total uncompressed limit.");
    }
  };
}

/** The bytes of a listed XML entry, exactly as many as it declares. */
export function readZipEntryData(zip: Buffer, entry: ZipEntry): Buffer {
  const { name, uncompressedSize } = entry;
  const packed = packedDataOf(zip, entry);
  const data =
    entry.method === ZIP_STORED
      ? packed
      : inflateCapped(packed, uncompressedSize, { expectedBytes: uncompressedSize });
  if (!data) throw new Error(`ZIP entry ${name} inflates past its declared size.`);
  if (data.length !== uncompressedSize) {
    throw new Error(`ZIP uncompressed size mismatch for ${name}.`);
  }
  return data;
}

function checkedEndRecord(zip: Buffer): ZipEndRecord {
  // Some web servers add a line feed to what they send.
  const end = findEndOfCentralDirectory(zip, { endsFile: true }) ?? findEndOfCentralDirectory(zip);
  if (!end) throw new Error("ZIP end-of-central-directory not found.");
  if (end.disk !== 0 || end.directoryDisk !== 0 || end.entriesOnDisk !== end.entryCount) {
    throw new Error("Multi-disk ZIP archives are not supported.");
  }
  if (isZip64EndRecord(end)) throw new Error(ZIP64);
  if (end.entryCount > MAX_ZIP_ENTRIES) {
    throw new Error(`ZIP entry count ${end.entryCount} exceeds limit ${MAX_ZIP_ENTRIES}.`);
  }
  const directoryEnd = end.directoryOffset + end.directorySize;
  if (directoryEnd > zip.length) throw new Error("ZIP central directory is out of bounds.");
  if (directoryEnd > end.offset) {
    throw new Error("ZIP central directory overlaps the end-of-central-directory record.");
  }
  return end;
}

function rejectUnsafeZipFlags(flags: number, name: string): void {
  if (flags & ZIP_FLAG_ENCRYPTED) throw new Error(`ZIP entry ${name} is encrypted.`);
  if (flags & ZIP_FLAG_STRONG_ENCRYPTION) {
    throw new Error(`ZIP entry ${name} uses strong encryption.`);
  }
}

function checkXmlEntry(entry: ZipEntry, limits: ZipLimits): void {
  const { name, method, compressedSize, uncompressedSize } = entry;
  if (method !== ZIP_STORED && method !== ZIP_DEFLATE) {
    throw new Error(`ZIP entry ${name} uses unsupported compression method ${method}.`);
  }
  if (uncompressedSize > limits.entryBytes) {
    throw new Error(`ZIP entry ${name} exceeds per-entry uncompressed limit.`);
  }
  if (uncompressedSize > 0 && compressedSize === 0) {
    throw new Error(`ZIP entry ${name} has an invalid compression ratio.`);
  }
}

/** The entry's data, once its local header has agreed with the directory. */
function packedDataOf(zip: Buffer, entry: ZipEntry): Buffer {
  const { name } = entry;
  const local = readLocalEntry(zip, entry);
  if (!local) throw new Error(`Invalid local ZIP header for ${name}.`);
  rejectUnsafeZipFlags(local.flags, name);
  if (local.method !== entry.method) throw new Error(`ZIP method mismatch for ${name}.`);
  // A writer that streams its output knows the sizes only after the data.
  const hasLocalSizes = !((local.flags | entry.flags) & ZIP_FLAG_DATA_DESCRIPTOR);
  const sizesAgree =
    local.compressedSize === entry.compressedSize &&
    local.uncompressedSize === entry.uncompressedSize;
  if (hasLocalSizes && !sizesAgree) throw new Error(`ZIP size mismatch for ${name}.`);
  if (local.dataOffset > zip.length) {
    throw new Error(`ZIP local header for ${name} is out of bounds.`);
  }
  if (local.nameBytes.toString("utf8") !== name) {
    throw new Error(`ZIP local header name mismatch for ${name}.`);
  }
  if (!local.isWhole) throw new Error(`ZIP data for ${name} is out of bounds.`);
  return local.data;
}
