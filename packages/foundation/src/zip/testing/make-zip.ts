// Zip archives for tests, also ones that lie about themselves.
import { crc32, deflateRawSync } from "node:zlib";

export type TestEntry = {
  name: string | Buffer;
  data?: string | Buffer;
  /** 0 stores the data (the default), 8 deflates it, any other number only labels it. */
  method?: number;
  /** With bit 3, the local header's sizes are zero, as a streaming writer leaves them. */
  flags?: number;
  /** The uncompressed size to declare, in place of the true one. */
  size?: number;
  /** A Unix mode, which also marks the entry as made on Unix unless `host` says otherwise. */
  mode?: number;
  host?: number;
};

export function makeZip(entries: readonly TestEntry[], comment: string | Buffer = ""): Buffer {
  const locals: Buffer[] = [];
  const centrals: Buffer[] = [];
  let offset = 0;
  for (const entry of entries) {
    const { local, central } = recordsOf(entry, offset);
    locals.push(local);
    centrals.push(central);
    offset += local.length;
  }
  const directory = Buffer.concat(centrals);
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50, 0);
  end.writeUInt16LE(entries.length, 8);
  end.writeUInt16LE(entries.length, 10);
  end.writeUInt32LE(directory.length, 12);
  end.writeUInt32LE(offset, 16);
  end.writeUInt16LE(Buffer.byteLength(comment), 20);
  return Buffer.concat([...locals, directory, end, Buffer.from(comment)]);
}

function recordsOf(entry: TestEntry, offset: number) {
  const { method = 0, flags = 0, mode = 0, host = mode ? 3 : 0 } = entry;
  const name = Buffer.from(entry.name);
  const data = Buffer.from(entry.data ?? "");
  const packed = method === 8 ? deflateRawSync(data) : data;

  const local = Buffer.alloc(30);
  local.writeUInt32LE(0x04034b50, 0);
  local.writeUInt16LE(20, 4);
  local.writeUInt16LE(flags, 6);
  local.writeUInt16LE(method, 8);
  local.writeUInt32LE(crc32(data), 14);
  local.writeUInt32LE(packed.length, 18);
  local.writeUInt32LE(entry.size ?? data.length, 22);
  local.writeUInt16LE(name.length, 26);

  const central = Buffer.alloc(46);
  central.writeUInt32LE(0x02014b50, 0);
  central.writeUInt16LE((host << 8) | 20, 4);
  local.copy(central, 6, 4);
  central.writeUInt32LE(mode * 0x10000, 38);
  central.writeUInt32LE(offset, 42);

  if (flags & 8) local.fill(0, 14, 26);
  return { local: Buffer.concat([local, name, packed]), central: Buffer.concat([central, name]) };
}
