// Outlook message files for tests: version 3 Compound Files whose streams all lie in the mini stream.

/** A `Buffer` is a stream, an object a storage. */
export type Storage = { [name: string]: Buffer | Storage };

const NONE = 0xffffffff;
const END = 0xfffffffe;

/** The directory begins with the first sector, so entry N stands at this offset plus 128 N. */
export const DIRECTORY_OFFSET = 512;

export function makeOutlookFile(root: Storage): Buffer {
  const entries: Buffer[] = [];
  const mini = createArea(64);
  function add(name: string, content: Buffer | Storage, right: number): number {
    const entry = Buffer.alloc(128).fill(0xff, 0x44, 0x50);
    const id = entries.push(entry) - 1;
    entry.writeUInt16LE(entry.write(name, "utf16le") + 2, 0x40);
    entry.writeUInt32LE(right, 0x48);
    if (Buffer.isBuffer(content)) {
      entry[0x42] = 2;
      entry.writeUInt32LE(mini.append(content), 0x74);
      entry.writeUInt32LE(content.length, 0x78);
    } else {
      entry[0x42] = id === 0 ? 5 : 1;
      const child = Object.entries(content).reduce((next, each) => add(...each, next), NONE);
      entry.writeUInt32LE(child, 0x4c);
    }
    return id;
  }
  add("Root Entry", root, NONE);

  entries[0]!.writeUInt32LE(Math.ceil(entries.length / 4), 0x74);
  entries[0]!.writeUInt32LE(mini.data().length, 0x78);
  const regular = createArea(512);
  regular.append(Buffer.concat(entries));
  regular.append(mini.data());
  const miniTable = regular.append(mini.table());
  const table = regular.table();
  const firstTableSector = regular.append(table);

  const header = Buffer.alloc(512).fill(0xff, 0x44);
  header.write("d0cf11e0a1b11ae1", "hex");
  header.writeUInt16LE(3, 0x1a);
  header.writeUInt16LE(9, 0x1e);
  header.writeUInt16LE(6, 0x20);
  header.writeUInt32LE(NONE, 0x38);
  header.writeUInt32LE(miniTable, 0x3c);
  for (let at = 0; at * 512 < table.length; at++) {
    header.writeUInt32LE(firstTableSector + at, 0x4c + 4 * at);
  }
  return Buffer.concat([header, regular.data()]);
}

function createArea(sectorSize: number) {
  const chunks: Buffer[] = [];
  const links: number[] = [];
  return {
    /** Returns the first sector of the new chain. */
    append(content: Buffer): number {
      const start = links.length;
      const count = Math.ceil(content.length / sectorSize);
      for (let at = 1; at <= count; at++) links.push(at === count ? END : start + at);
      chunks.push(Buffer.concat([content], count * sectorSize));
      return count === 0 ? END : start;
    },
    data: () => Buffer.concat(chunks),
    table: () => Buffer.from(Uint32Array.from(links).buffer),
  };
}

/** Text properties by their ids in hexadecimal. */
export const texts = (values: Record<string, string>): Storage =>
  Object.fromEntries(
    Object.entries(values).map(([id, text]) => [
      `__substg1.0_${id}001F`,
      Buffer.from(text, "utf16le"),
    ]),
  );

/** Fixed-size properties as pairs of tag and value, after a header of that many bytes. */
export function fixed(headerBytes: number, ...values: [tag: number, value: bigint][]): Storage {
  const stream = Buffer.alloc(headerBytes + 16 * values.length);
  for (const [at, [tag, value]] of values.entries()) {
    stream.writeUInt32LE(tag, headerBytes + 16 * at);
    stream.writeBigUInt64LE(value, headerBytes + 16 * at + 8);
  }
  return { "__properties_version1.0": stream };
}
