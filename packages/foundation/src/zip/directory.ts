// The records of a zip archive (PKWARE's application note), read from bytes in memory. Nothing here
// judges an archive: each reader has its own limits and its own error messages.

export const ZIP_LOCAL_FILE_HEADER = 0x04034b50;
export const ZIP_CENTRAL_DIRECTORY_HEADER = 0x02014b50;
export const ZIP_END_OF_CENTRAL_DIRECTORY = 0x06054b50;

export const ZIP_FLAG_ENCRYPTED = 0x0001;
/** The sizes follow the data, and those in the local header are zero. */
export const ZIP_FLAG_DATA_DESCRIPTOR = 0x0008;
export const ZIP_FLAG_STRONG_ENCRYPTION = 0x0040;

export const ZIP_STORED = 0;
export const ZIP_DEFLATE = 8;

/** In a 32-bit field: the real value is in a ZIP64 record, which is not read. */
export const ZIP64_MARK = 0xffffffff;

const END_RECORD_BYTES = 22;
const MAX_COMMENT_BYTES = 0xffff;
const CENTRAL_HEADER_BYTES = 46;

export type ZipEndRecord = {
  /** Where this record stands in the archive. */
  offset: number;
  disk: number;
  directoryDisk: number;
  entriesOnDisk: number;
  entryCount: number;
  directorySize: number;
  directoryOffset: number;
};

/** One header of the central directory. */
export type ZipHeader = {
  /** Undecoded, since readers differ in how they read a name. */
  nameBytes: Buffer;
  /** The system the entry was made on, which says what `attributes` means. */
  host: number;
  flags: number;
  method: number;
  /** The checksum of the unpacked data. */
  crc32: number;
  compressedSize: number;
  /** The archive's own claim; only a cap on inflation makes it true. */
  uncompressedSize: number;
  attributes: number;
  localOffset: number;
  /** Where the next header begins. */
  nextOffset: number;
};

/**
 * The end record nearest the end of the archive. With `endsFile` it counts only when its comment
 * ends exactly where the file does, so a signature inside a comment is not taken for it.
 */
export function findEndOfCentralDirectory(
  zip: Buffer,
  { endsFile = false } = {},
): ZipEndRecord | undefined {
  const last = zip.length - END_RECORD_BYTES;
  for (let offset = last; offset >= Math.max(0, last - MAX_COMMENT_BYTES); offset--) {
    if (zip.readUInt32LE(offset) !== ZIP_END_OF_CENTRAL_DIRECTORY) continue;
    if (endsFile && offset + zip.readUInt16LE(offset + 20) !== last) continue;
    return {
      offset,
      disk: zip.readUInt16LE(offset + 4),
      directoryDisk: zip.readUInt16LE(offset + 6),
      entriesOnDisk: zip.readUInt16LE(offset + 8),
      entryCount: zip.readUInt16LE(offset + 10),
      directorySize: zip.readUInt32LE(offset + 12),
      directoryOffset: zip.readUInt32LE(offset + 16),
    };
  }
  return undefined;
}

export const isZip64EndRecord = (end: ZipEndRecord): boolean =>
  end.entryCount === 0xffff || [end.directorySize, end.directoryOffset].includes(ZIP64_MARK);

export const isZip64Header = (header: ZipHeader): boolean =>
  [header.compressedSize, header.uncompressedSize, header.localOffset].includes(ZIP64_MARK);

/**
 * The headers that the end record announces, one at a time. Throws when one is missing or does not
 * end before `limit`: the directory's end for a strict reader, by default the file's.
 */
export function* readDirectory(
  zip: Buffer,
  end: ZipEndRecord,
  limit = zip.length,
): Generator<ZipHeader> {
  let offset = end.directoryOffset;
  for (let read = 0; read < end.entryCount; read++) {
    const nameOffset = offset + CENTRAL_HEADER_BYTES;
    if (nameOffset > limit || zip.readUInt32LE(offset) !== ZIP_CENTRAL_DIRECTORY_HEADER) {
      throw new Error("Invalid ZIP central directory entry.");
    }
    const nameEnd = nameOffset + zip.readUInt16LE(offset + 28);
    const nextOffset = nameEnd + zip.readUInt16LE(offset + 30) + zip.readUInt16LE(offset + 32);
    if (nextOffset > limit) throw new Error("ZIP central directory entry is out of bounds.");
    yield {
      nameBytes: zip.subarray(nameOffset, nameEnd),
      host: zip.readUInt8(offset + 5),
      flags: zip.readUInt16LE(offset + 8),
      method: zip.readUInt16LE(offset + 10),
      crc32: zip.readUInt32LE(offset + 16),
      compressedSize: zip.readUInt32LE(offset + 20),
      uncompressedSize: zip.readUInt32LE(offset + 24),
      attributes: zip.readUInt32LE(offset + 38),
      localOffset: zip.readUInt32LE(offset + 42),
      nextOffset,
    };
    offset = nextOffset;
  }
}

/** Unix and macOS keep a file's mode in the upper half of its attributes. */
const UNIX_HOSTS: readonly number[] = [3, 19];

/** What the entry's Unix mode says it is; "none" when the archive records no type. */
export function fileTypeOf(header: ZipHeader): "none" | "file" | "folder" | "link" | "other" {
  const type = UNIX_HOSTS.includes(header.host) ? (header.attributes >>> 16) & 0o170000 : 0;
  if (type === 0) return "none";
  if (type === 0o100000) return "file";
  if (type === 0o040000) return "folder";
  return type === 0o120000 ? "link" : "other";
}
