// Images. Only PNG is read; an image is decoded when its pixels are first needed.
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import type { NativeImage, Rectangle, Size } from "electron";
import { apiObject, apiStatics, lacking } from "../api/objects.ts";

/** Red, green, blue and alpha, in rows from the top. */
type Pixels = Size & { data: Buffer };

const PNG_SIGNATURE = "89504e470d0a1a0a";
const codec = () => (createRequire(import.meta.url)("pngjs") as typeof import("pngjs")).PNG;
const NO_PIXELS = { width: 0, height: 0, data: Buffer.alloc(0) };

export function imageOfPng(png: Buffer): NativeImage {
  if (png.toString("hex", 0, 3) === "ffd8ff") throw lacking("JPEG in nativeImage");
  if (png.length < 24 || png.toString("hex", 0, 8) !== PNG_SIGNATURE) return imageOf(NO_PIXELS);
  const size = { width: png.readUInt32BE(16), height: png.readUInt32BE(20) };
  return createImage(size, () => codec().sync.read(png), png);
}

const imageOf = (pixels: Pixels) => createImage(pixels, () => pixels);

function createImage({ width, height }: Size, decode: () => Pixels, png?: Buffer): NativeImage {
  const isEmpty = width === 0 || height === 0;
  const toPNG = () =>
    isEmpty ? Buffer.alloc(0) : (png ?? codec().sync.write(decode() as import("pngjs").PNG));
  return apiObject<NativeImage>("NativeImage", {
    isEmpty: () => isEmpty,
    getSize: () => ({ width, height }),
    toPNG,
    toDataURL: () => `data:image/png;base64,${toPNG().toString("base64")}`,
    toBitmap: () => toBitmap(decode().data),
    crop: (area) => imageOf(resample(decode(), area, area)),
    resize(wanted) {
      if (isEmpty) return imageOf(NO_PIXELS);
      const size = {
        width: wanted.width ?? Math.round(((wanted.height ?? height) * width) / height),
        height: wanted.height ?? Math.round(((wanted.width ?? width) * height) / width),
      };
      return imageOf(resample(decode(), { x: 0, y: 0, width, height }, size));
    },
  });
}

/** Blue, green, red and alpha, with the colours multiplied by alpha, as Chromium keeps them. */
function toBitmap(data: Buffer): Buffer {
  const bitmap = Buffer.from(data);
  for (let at = 0; at < data.length; at += 4) {
    for (const channel of [0, 1, 2]) {
      bitmap[at + channel] = Math.round((data[at + 2 - channel]! * data[at + 3]!) / 255);
    }
  }
  return bitmap;
}

/** Each new pixel is the average of the pixels it covers, weighted by their alpha. */
function resample(source: Pixels, area: Rectangle, { width, height }: Size): Pixels {
  const data = Buffer.alloc(width * height * 4);
  const span = (index: number, start: number, scale: number) => {
    const from = start + Math.floor(index * scale);
    return [from, Math.max(from + 1, start + Math.floor((index + 1) * scale))] as const;
  };
  for (let y = 0; y < height; y++) {
    const [top, bottom] = span(y, area.y, area.height / height);
    for (let x = 0; x < width; x++) {
      const [left, right] = span(x, area.x, area.width / width);
      let [red, green, blue, alpha] = [0, 0, 0, 0];
      for (let row = top; row < bottom; row++) {
        for (let column = left; column < right; column++) {
          const at = (row * source.width + column) * 4;
          const weight = source.data[at + 3] ?? 0;
          red += source.data[at]! * weight;
          green += source.data[at + 1]! * weight;
          blue += source.data[at + 2]! * weight;
          alpha += weight;
        }
      }
      const covered = (bottom - top) * (right - left);
      const pixel = [red / alpha, green / alpha, blue / alpha, alpha / covered];
      data.set(pixel.map(Math.round), (y * width + x) * 4);
    }
  }
  return { width, height, data };
}

/** A grey square, in place of the icon that a system would draw for a file. */
export const plainIcon = (side: number) =>
  imageOf({ width: side, height: side, data: Buffer.alloc(side * side * 4, "9aa0a6ff", "hex") });

export function createNativeImage() {
  return apiStatics<typeof Electron.NativeImage>("nativeImage", {
    createEmpty: () => imageOf(NO_PIXELS),
    createFromBuffer: (buffer) => imageOfPng(buffer),
    createFromDataURL: (url) => imageOfPng(Buffer.from(url.split(",")[1] ?? "", "base64")),
    createFromPath: (path) => imageOfPng(readOrEmpty(path)),
  });
}

/** The real runtime returns an empty image for a file that it can't read. */
function readOrEmpty(path: string): Buffer {
  try {
    return readFileSync(path);
  } catch {
    return Buffer.alloc(0);
  }
}
