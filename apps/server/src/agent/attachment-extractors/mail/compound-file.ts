// A Compound File ([MS-CFB]) as a tree of named storages and streams.
import { bufferOf } from "@ombrelay/foundation/values/bytes";
import { openSectors, readChain, type Sectors } from "./sectors.ts";

export const STORAGE = 1;
export const STREAM = 2;
const ROOT = 5;

const DIRECTORY_ENTRY_BYTES = 128;
const MINI_SECTOR_BYTES = 64;
/** How many times its own size may be read of a file. A sound one stays far below. */
const MAX_READ_FACTOR = 8;

export type DirectoryEntry = {
  name: string;
  type: number;
  left: number;
  right: number;
  child: number;
  start: number;
  size: number;
};

export type CompoundFile = {
  root: DirectoryEntry;
  /** The entries directly below a storage, by their names in lower case. */
  children(storage: DirectoryEntry): Map<string, DirectoryEntry>;
  read(stream: DirectoryEntry): Buffer;
};

export function openCompoundFile(bytes: Uint8Array): CompoundFile {
  const file = bufferOf(bytes);
  const regular = openSectors(file);
  const directory = readChain(regular, file.readUInt32LE(0x30));
  const entryAt = (id: number) => directoryEntry(directory, id, file.readUInt16LE(0x1a));
  const root = entryAt(0);
  if (root?.type !== ROOT) throw new Error("It has no root directory.");

  // Thousands of entries can all point at one long chain or one large tree.
  let allowance = MAX_READ_FACTOR * file.length;
  const spend = (byteCount: number) => {
    allowance -= byteCount;
    if (allowance < 0) throw new Error("Its streams overlap.");
  };

  const readStream = (sectors: Sectors, { start, size }: DirectoryEntry): Buffer => {
    if (size === 0) return Buffer.alloc(0);
    const data = readChain(sectors, start);
    spend(data.length);
    if (data.length < size) throw new Error("A stream is shorter than it says.");
    return data.subarray(0, size);
  };

  // Small streams lie in the root's own stream, in sectors of 64 bytes.
  let mini: Sectors | undefined;
  const openMiniSectors = (): Sectors => {
    const data = readStream(regular, root);
    const table = readChain(regular, file.readUInt32LE(0x3c));
    const count = Math.floor(data.length / MINI_SECTOR_BYTES);
    return { data, size: MINI_SECTOR_BYTES, count, table };
  };

  return {
    root,
    children(storage) {
      const entries = siblingsFrom(storage.child, entryAt);
      spend(entries.length * DIRECTORY_ENTRY_BYTES);
      return new Map(entries.map((entry) => [entry.name.toLowerCase(), entry]));
    },
    read(stream) {
      if (stream.type !== STREAM) throw new Error("A property is not a stream.");
      if (stream.size >= file.readUInt32LE(0x38)) return readStream(regular, stream);
      mini ??= openMiniSectors();
      return readStream(mini, stream);
    },
  };
}

/** Siblings form a tree. Each is visited once, also when that tree loops. */
function siblingsFrom(first: number, entryAt: (id: number) => DirectoryEntry | undefined) {
  const found = new Map<number, DirectoryEntry>();
  const stack = [first];
  for (let id = stack.pop(); id !== undefined; id = stack.pop()) {
    const entry = found.has(id) ? undefined : entryAt(id);
    if (!entry) continue;
    found.set(id, entry);
    stack.push(entry.left, entry.right);
  }
  return [...found.values()];
}

function directoryEntry(directory: Buffer, id: number, version: number) {
  const at = id * DIRECTORY_ENTRY_BYTES;
  if (at + DIRECTORY_ENTRY_BYTES > directory.length) return undefined;
  const nameBytes = Math.min(directory.readUInt16LE(at + 0x40), 64);
  // In version 3 the upper half of the size may hold anything.
  const isHuge = version === 4 && directory.readUInt32LE(at + 0x7c) !== 0;
  return {
    name: directory.toString("utf16le", at, at + Math.max(0, nameBytes - 2)),
    type: directory.readUInt8(at + 0x42),
    left: directory.readUInt32LE(at + 0x44),
    right: directory.readUInt32LE(at + 0x48),
    child: directory.readUInt32LE(at + 0x4c),
    start: directory.readUInt32LE(at + 0x74),
    size: isHuge ? Number.POSITIVE_INFINITY : directory.readUInt32LE(at + 0x78),
  } satisfies DirectoryEntry;
}
