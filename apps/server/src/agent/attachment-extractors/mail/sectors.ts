// The sectors of a Compound File ([MS-CFB]) and the tables that chain them. Every number in the file
// is tested before it is followed.
import { MAX_OUTLOOK_MESSAGE_BYTES } from "./mail-text.ts";

const SIGNATURE = "d0cf11e0a1b11ae1";
const HEADER_BYTES = 512;
const HEADER_FAT_OFFSET = 0x4c;
/** Any higher number is a marker. */
const MAX_REGULAR_SECTOR = 0xfffffffa;
const END_OF_CHAIN = 0xfffffffe;

/** An area of equal sectors, and the table that names the next sector of each. */
export type Sectors = { data: Buffer; size: number; count: number; table: Buffer };

export function openSectors(file: Buffer): Sectors {
  if (file.length < HEADER_BYTES || file.toString("hex", 0, 8) !== SIGNATURE) {
    throw new Error("It is not an Outlook message file.");
  }
  if (file.length > MAX_OUTLOOK_MESSAGE_BYTES) throw new Error("It is larger than can be read.");
  const version = file.readUInt16LE(0x1a);
  const shift = file.readUInt16LE(0x1e);
  const isKnown = (version === 3 && shift === 9) || (version === 4 && shift === 12);
  if (!isKnown || file.readUInt16LE(0x20) !== 6) {
    throw new Error("Its layout is not one that can be read.");
  }
  const size = 2 ** shift;
  // The header takes the first sector's place, and a short last sector counts.
  const data = file.subarray(size);
  const area = { data, size, count: Math.ceil(data.length / size) };
  if (area.count === 0) throw new Error("It ends before its first sector.");
  return { ...area, table: Buffer.concat(fatSectors(file, area).map((id) => sectorAt(area, id))) };
}

/** The bytes of the sectors chained from `start`. */
export function readChain(sectors: Sectors, start: number): Buffer {
  const chain = new Set<number>();
  for (let id = start; id !== END_OF_CHAIN; id = sectors.table.readUInt32LE(id * 4)) {
    if (id >= sectors.count || chain.has(id)) throw new Error("A chain of its sectors is broken.");
    if (id * 4 + 4 > sectors.table.length) throw new Error("A chain runs past its table.");
    chain.add(id);
  }
  return Buffer.concat(Array.from(chain, (id) => sectorAt(sectors, id)));
}

type Area = Omit<Sectors, "table">;

function sectorAt({ data, size, count }: Area, id: number): Buffer {
  if (id >= count) throw new Error("It points past its own end.");
  return data.subarray(id * size, (id + 1) * size);
}

/** The sectors that hold the table: the header lists the first ones, a chain of lists the rest. */
function fatSectors(file: Buffer, area: Area): number[] {
  const ids = wordsOf(file.subarray(HEADER_FAT_OFFSET, HEADER_BYTES)).filter(isRegular);
  const visited = new Set<number>();
  for (let id = file.readUInt32LE(0x44); isRegular(id); ) {
    if (visited.has(id) || visited.size >= area.count) throw new Error("Its sector table loops.");
    visited.add(id);
    const words = wordsOf(sectorAt(area, id));
    id = words.pop() ?? END_OF_CHAIN;
    ids.push(...words.filter(isRegular));
  }
  if (ids.length > area.count) throw new Error("Its sector table is larger than the file.");
  return ids;
}

const isRegular = (id: number) => id <= MAX_REGULAR_SECTOR;

const wordsOf = (bytes: Buffer): number[] =>
  Array.from({ length: Math.floor(bytes.length / 4) }, (_, at) => bytes.readUInt32LE(at * 4));
