// The properties of a message, a recipient or an attachment, as [MS-OXMSG] lays them out.
import { type CompoundFile, type DirectoryEntry, STREAM } from "./compound-file.ts";
import { decodeCharset } from "./mail-text.ts";

export const PT_LONG = 0x0003;
export const PT_SYSTIME = 0x0040;

const RECORD_BYTES = 16;

/** Each returns undefined for a property that the storage lacks. */
export type PropertyReader = {
  string(id: number): string | undefined;
  binary(id: number): Buffer | undefined;
  /** The 8 bytes of a fixed-size value. */
  fixed(id: number, type: number): Buffer | undefined;
};

/** `headerBytes` precede the fixed-size values; `codepage` is that of the message's 8-bit text. */
export function propertiesOf(
  file: CompoundFile,
  storage: DirectoryEntry,
  headerBytes: number,
  codepage?: number,
): PropertyReader {
  const children = file.children(storage);
  const stream = (name: string) => {
    const entry = children.get(name);
    return entry?.type === STREAM ? file.read(entry) : undefined;
  };
  const variable = (id: number, type: string) =>
    stream(`__substg1.0_${id.toString(16).padStart(4, "0")}${type}`);
  let records: Buffer | undefined;
  return {
    string(id) {
      const wide = variable(id, "001f");
      if (wide) return wide.toString("utf16le");
      const narrow = variable(id, "001e");
      return narrow && ansiDecoder(codepage)(narrow);
    },
    binary: (id) => variable(id, "0102"),
    fixed(id, type) {
      records ??= stream("__properties_version1.0")?.subarray(headerBytes);
      return records && lastValueOf(records, id * 0x10000 + type);
    },
  };
}

/** A decoder of 8-bit text. Code pages that the runtime doesn't know are read as Western European. */
export const ansiDecoder =
  (codepage = 1252) =>
  (bytes: Buffer): string =>
    decodeCharset(bytes, codepage === 65001 ? "utf-8" : `windows-${codepage}`, "windows-1252");

function lastValueOf(records: Buffer, tag: number): Buffer | undefined {
  const end = records.length - (records.length % RECORD_BYTES);
  for (let at = end - RECORD_BYTES; at >= 0; at -= RECORD_BYTES) {
    if (records.readUInt32LE(at) === tag) return records.subarray(at + 8, at + RECORD_BYTES);
  }
  return undefined;
}
