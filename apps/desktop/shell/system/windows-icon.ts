// Encodes the Windows icon format (ICO). All its numbers are little-endian.
import type { NativeImage } from "electron";

const WINDOWS_ICON_SIZES = [16, 24, 32, 48, 64, 128, 256];
/** Below this size the taskbar and the Start menu cannot read a PNG and show a stock icon. */
const WINDOWS_ICON_PNG_MIN_SIZE = 256;

const FILE_HEADER_BYTES = 6;
const DIRECTORY_ENTRY_BYTES = 16;
const BITMAP_HEADER_BYTES = 40;
const PNG_MIN_BYTES = 24;
const PNG_SIGNATURE = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];

export type IconEntry = { size: number; png?: Uint8Array; dib?: Uint8Array };

export type IconSource = {
  resize(options: Parameters<NativeImage["resize"]>[0]): Pick<NativeImage, "toPNG" | "toBitmap">;
};

export function windowsIconFromNativeImage(image: IconSource): Buffer {
  const entries = WINDOWS_ICON_SIZES.map((size) => {
    const resized = image.resize({ width: size, height: size, quality: "best" });
    return size >= WINDOWS_ICON_PNG_MIN_SIZE
      ? { size, png: resized.toPNG() }
      : { size, dib: encodeWindowsIconBitmap(size, resized.toBitmap()) };
  });
  return encodeWindowsIcon(entries);
}

/** A directory of the images, followed by the images in the same order. */
export function encodeWindowsIcon(entries: readonly IconEntry[]): Buffer {
  if (!Array.isArray(entries) || entries.length === 0) {
    throw new Error("Windows brand icon needs at least one image.");
  }
  const images = entries.map(checkedImageOf);
  const directory = Buffer.alloc(FILE_HEADER_BYTES + DIRECTORY_ENTRY_BYTES * entries.length);
  directory.writeUInt16LE(1, 2); // the type: an icon, not a cursor
  directory.writeUInt16LE(entries.length, 4);

  let offset = directory.length;
  for (const [index, image] of images.entries()) {
    const entry = directory.subarray(FILE_HEADER_BYTES + DIRECTORY_ENTRY_BYTES * index);
    entry.fill(entries[index]!.size % 256, 0, 2); // width and height; 0 stands for 256
    entry.writeUInt16LE(1, 4); // colour planes
    entry.writeUInt16LE(32, 6); // bits per pixel
    entry.writeUInt32LE(image.length, 8);
    entry.writeUInt32LE(offset, 12);
    offset += image.length;
  }
  return Buffer.concat([directory, ...images]);
}

/**
 * From top-down BGRA pixels: a BITMAPINFOHEADER, the pixels bottom-up, and a bottom-up mask with
 * one bit set for each fully transparent pixel.
 */
export function encodeWindowsIconBitmap(size: number, pixels: Uint8Array): Buffer {
  const rowBytes = size * 4;
  if (!(pixels instanceof Uint8Array) || pixels.length !== rowBytes * size) {
    throw faultOf(size, `needs ${rowBytes * size} BGRA bytes, got ${pixels?.length ?? 0}`);
  }
  const header = Buffer.alloc(BITMAP_HEADER_BYTES);
  header.writeUInt32LE(BITMAP_HEADER_BYTES, 0);
  header.writeInt32LE(size, 4);
  header.writeInt32LE(size * 2, 8); // the height counts the colours and the mask
  header.writeUInt16LE(1, 12); // planes
  header.writeUInt16LE(32, 14); // bits per pixel

  const colours = Buffer.alloc(pixels.length);
  const maskRowBytes = Math.ceil(size / 32) * 4;
  const mask = Buffer.alloc(maskRowBytes * size);
  for (let y = 0; y < size; y++) {
    const row = pixels.subarray(y * rowBytes, (y + 1) * rowBytes);
    const fromBottom = size - 1 - y;
    colours.set(row, fromBottom * rowBytes);
    for (let x = 0; x < size; x++) {
      if (row[x * 4 + 3] === 0) mask[fromBottom * maskRowBytes + (x >> 3)]! |= 0x80 >> (x % 8);
    }
  }
  return Buffer.concat([header, colours, mask]);
}

function checkedImageOf({ size, png, dib }: IconEntry): Uint8Array {
  if (!Number.isInteger(size) || size < 1 || size > 256) {
    throw new Error(`Invalid Windows brand icon size: ${size}`);
  }
  if (png && dib) throw faultOf(size, "has both a PNG and a bitmap");
  if (dib) {
    if (dib instanceof Uint8Array && dib.length >= BITMAP_HEADER_BYTES) return dib;
    throw faultOf(size, "did not encode as a bitmap");
  }
  const isLongEnough = png instanceof Uint8Array && png.length >= PNG_MIN_BYTES;
  if (isLongEnough && PNG_SIGNATURE.every((byte, at) => png[at] === byte)) return png;
  throw faultOf(size, "did not encode as PNG");
}

const faultOf = (size: number, fault: string) =>
  new Error(`Windows brand icon ${size}x${size} ${fault}.`);
