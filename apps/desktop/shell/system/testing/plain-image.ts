/*
 * Builds a grey square in memory, as raw pixels or as a PNG put together chunk by chunk.
 */
import { crc32, deflateSync } from "node:zlib";
import type { IconSource } from "../windows-icon.ts";

/** A plain grey image that can be resized and encoded as the runtime's images can. */
export const plainImage: IconSource = {
  resize: ({ width: size = 0 }) => ({
    toBitmap: () => Buffer.alloc(size * size * 4, 0x80),
    toPNG() {
      const header = Buffer.concat([uint32(size), uint32(size), Buffer.of(8, 6, 0, 0, 0)]);
      // A PNG row starts with its filter type, here 0 for none, before the four bytes of each
      // pixel.
      const row = Buffer.alloc(1 + size * 4, 0x80).fill(0, 0, 1);
      return Buffer.concat([
        Buffer.from("89504e470d0a1a0a", "hex"),
        chunk("IHDR", header),
        chunk("IDAT", deflateSync(Buffer.alloc(row.length * size, row))),
        chunk("IEND", Buffer.alloc(0)),
      ]);
    },
  }),
};

function chunk(type: string, data: Buffer) {
  const body = Buffer.concat([Buffer.from(type), data]);
  // The length covers the data alone, the checksum also the type.
  return Buffer.concat([uint32(data.length), body, uint32(crc32(body))]);
}

const uint32 = (value: number) => Buffer.from(value.toString(16).padStart(8, "0"), "hex");
