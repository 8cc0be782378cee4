/*
 * Checks the icon encoder from two sides: a second decoder must read the finished file, while
 * offsets worked out by hand pin the directory, the row order and the mask. The last test hands
 * over bad entries, which must throw instead of yielding a file.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { decodeIco } from "icojs";
import { plainImage } from "./testing/plain-image.ts";
import {
  encodeWindowsIcon,
  encodeWindowsIconBitmap,
  windowsIconFromNativeImage,
} from "./windows-icon.ts";

test("another decoder reads all seven images, of which only the largest is a PNG", async () => {
  const icon = windowsIconFromNativeImage(plainImage);
  const sizes = (await decodeIco(icon)).map(({ width, height }) => `${width}x${height}`);
  assert.equal(sizes.join(" "), "16x16 24x24 32x32 48x48 64x64 128x128 256x256");

  const entries = sizes.map((_, at) => icon.subarray(6 + 16 * at));
  const lengths = entries.map((entry) => entry.readUInt32LE(8));
  // Each length is the 40-byte header, four bytes a pixel and the padded mask. For 16 pixels that
  // is 40 + 1024 + 16 rows of 4 = 1128.
  assert.deepEqual(lengths.slice(0, 6), [1128, 2440, 4264, 9640, 16936, 67624]);
  // The first image starts right behind the directory: 6 + 7 * 16 = 118.
  assert.equal(entries[0]!.readUInt32LE(12), 118);
  assert.equal(icon.subarray(-lengths[6]!).toString("latin1", 1, 4), "PNG");
});

test("a bitmap's rows run bottom-up, and its mask marks the transparent pixels", () => {
  const pixels = Buffer.alloc(48 * 48 * 4, 0xff);
  pixels.set([1, 2, 3, 0], 0); // top left
  pixels.set([4, 5, 6, 0], (48 + 41) * 4); // second row, 42nd pixel
  const bitmap = encodeWindowsIconBitmap(48, pixels);
  assert.deepEqual([...bitmap.subarray(40 + 47 * 48 * 4).subarray(0, 4)], [1, 2, 3, 0]);
  // A row of 48 mask bits takes 6 bytes, padded to 8. The top row comes last, and pixel 41 is bit
  // 0x40 of byte 5.
  assert.equal(bitmap.subarray(-16).toString("hex"), "0000000000400000" + "8000000000000000");
});

test("images that would make a broken file are refused", () => {
  // Forty bytes is the shortest bitmap accepted, so one byte less is refused.
  const dib = Buffer.alloc(40);
  for (const [entries, message] of [
    [[], /at least one image/],
    [[{ size: 257, dib }], /Invalid Windows brand icon size: 257/],
    [[{ size: 12.5, dib }], /Invalid Windows brand icon size: 12.5/],
    [[{ size: 16, dib, png: dib }], /16x16 has both/],
    [[{ size: 16, dib: dib.subarray(1) }], /16x16 did not encode as a bitmap/],
    [[{ size: 256, png: dib }], /256x256 did not encode as PNG/],
  ] as const) {
    assert.throws(() => encodeWindowsIcon(entries), message);
  }
  assert.throws(() => encodeWindowsIconBitmap(16, Buffer.alloc(0)), /needs 1024 BGRA bytes, got 0/);
});
