// Reads the wanted entries of an untrusted zip, none of them past the size that the zip declares.
import { isUtf8 } from "node:buffer";
import { setImmediate as nextTurn } from "node:timers/promises";
import { MIB } from "@ombrelay/foundation/values/amounts";
import {
  findEndOfCentralDirectory,
  isZip64Header,
  readDirectory,
  ZIP_DEFLATE,
  ZIP_STORED,
  type ZipHeader,
} from "@ombrelay/foundation/zip/directory";
import { inflateCapped, readLocalEntry } from "@ombrelay/foundation/zip/entry-data";
import { ZIP_FLAG_UTF8 } from "@ombrelay/foundation/zip/names";

/** An entry holds more than it declares. */
export class EntryTooLarge extends Error {
  constructor() {
    super("too_large");
  }
}

/** Asked of each entry before any of it is read. `originalSize` is what the zip declares. */
type Filter = (entry: { name: string; originalSize: number }) => boolean;

/** The entries' bytes by name. Throws when the zip can't be read. */
export async function unzipWithin(zip: Buffer, { filter }: { filter: Filter }) {
  const end = findEndOfCentralDirectory(zip);
  if (!end) throw new Error("not a zip");
  const entries = new Map<string, Buffer>();
  let sinceLastPause = 0;
  for (const header of readDirectory(zip, end)) {
    if (isZip64Header(header)) throw new Error("zip64");
    const name = nameOf(header);
    if (!filter({ name, originalSize: header.uncompressedSize })) continue;
    entries.set(name, bytesOf(zip, header));
    // This thread also draws the windows.
    sinceLastPause += header.compressedSize + header.uncompressedSize;
    if (sinceLastPause > MIB) sinceLastPause = await nextTurn(0);
  }
  return entries;
}

/** Some zip programs write UTF-8 without setting the flag for it. */
const nameOf = ({ nameBytes, flags }: ZipHeader) =>
  flags & ZIP_FLAG_UTF8 || isUtf8(nameBytes)
    ? nameBytes.toString()
    : new TextDecoder("latin1").decode(nameBytes);

function bytesOf(zip: Buffer, header: ZipHeader): Buffer {
  const { method, compressedSize, uncompressedSize } = header;
  const data = readLocalEntry(zip, header)?.data;
  if (!data) throw new Error("not a zip");
  if (method === ZIP_STORED) {
    if (compressedSize > uncompressedSize) throw new EntryTooLarge();
    return data;
  }
  if (method !== ZIP_DEFLATE) throw new Error(`unknown compression type ${method}`);
  const inflated = inflateCapped(data, uncompressedSize);
  if (!inflated) throw new EntryTooLarge();
  return inflated;
}
