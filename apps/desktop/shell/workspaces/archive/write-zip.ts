// A zip archive in its plainest form: stored entries, without times, extra fields or comments.
import { crc32 } from "node:zlib";
import {
  ZIP_CENTRAL_DIRECTORY_HEADER,
  ZIP_END_OF_CENTRAL_DIRECTORY,
  ZIP_LOCAL_FILE_HEADER,
} from "@ombrelay/foundation/zip/directory";
import type { ArchiveFile } from "./contents.ts";

const ZIP_VERSION = 20;

/** Throws a range error for more entries, or a longer name, than the format allows. */
export function buildZip(files: readonly ArchiveFile[]): Buffer {
  const entries: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { name, data } of files) {
    const nameBytes = Buffer.from(name);
    const described = describeEntry(nameBytes, data);
    const local = Buffer.concat([uint32(ZIP_LOCAL_FILE_HEADER), described, nameBytes]);
    entries.push(local, data);
    directory.push(uint32(ZIP_CENTRAL_DIRECTORY_HEADER), uint16(ZIP_VERSION), described);
    // No comment, the first disk, no attributes.
    directory.push(Buffer.alloc(10), uint32(offset), nameBytes);
    offset += local.length + data.length;
  }
  const central = Buffer.concat(directory);
  const end = endOfCentralDirectory(files.length, central.length, offset);
  return Buffer.concat([...entries, central, end]);
}

/** The fields that an entry's local and central header share. */
const describeEntry = (nameBytes: Buffer, data: Buffer) =>
  Buffer.concat([
    uint16(ZIP_VERSION),
    Buffer.alloc(8), // flags, method, time, date
    uint32(crc32(data)),
    uint32(data.length), // packed
    uint32(data.length), // unpacked
    uint16(nameBytes.length),
    uint16(0), // extra field length
  ]);

const endOfCentralDirectory = (count: number, size: number, offset: number) =>
  Buffer.concat([
    uint32(ZIP_END_OF_CENTRAL_DIRECTORY),
    Buffer.alloc(4), // disk numbers
    uint16(count), // on this disk
    uint16(count),
    uint32(size),
    uint32(offset),
    uint16(0), // comment length
  ]);

function uint16(value: number): Buffer {
  const bytes = Buffer.allocUnsafe(2);
  bytes.writeUInt16LE(value);
  return bytes;
}

function uint32(value: number): Buffer {
  const bytes = Buffer.allocUnsafe(4);
  bytes.writeUInt32LE(value);
  return bytes;
}
