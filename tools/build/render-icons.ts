// Renders the app's icon files from their one drawing. Run it after changing icon.svg:
//   node tools/run.mjs tools/build/render-icons.ts
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { DEFAULT_IDENTITY_KEY, IDENTITIES } from "@ombrelay/foundation/build/build-identity";
import { findChromium } from "desktop-stand-in";
import { chromium } from "playwright-core";
import { DESKTOP } from "../start/places.ts";

/** A Greek beta on a disc. Drawn, not written, so that it needs no font. */
const BETA_MARK = `<circle cx="760" cy="760" r="190" fill="#ffc46b" stroke="#2e1428" stroke-width="24" />
<path d="M708 884V700c0-74 104-74 104-6c0 30-24 46-52 46c96 0 88 140-52 84" fill="none"
  stroke="#2e1428" stroke-width="34" stroke-linecap="round" stroke-linejoin="round" />`;

/** Windows and Linux show the square from edge to edge. */
const SQUARE = "width: 100vw";
/** macOS expects a rounded square of 824 pixels in the middle of 1024. */
const INSET = "width: 80.47vw; margin: 9.765vw; border-radius: 18vw";
const ICO_SIZES = [16, 24, 32, 48, 256];
const ICNS_SIZES = { ic11: 32, ic12: 64, ic07: 128, ic08: 256, ic09: 512 };

const resources = join(DESKTOP, "resources");
const plain = await readFile(join(resources, "icons/icon.svg"), "utf8");
const { path, environment } = await findChromium();
await using browser = await chromium.launch({
  executablePath: path,
  env: { ...process.env, ...environment },
});

for (const { key, iconFolder } of Object.values(IDENTITIES)) {
  const drawing =
    key === DEFAULT_IDENTITY_KEY ? plain : plain.replace("</svg>", `${BETA_MARK}</svg>`);
  const render = async (pixels: number, style: string) => {
    const page = await browser.newPage({ viewport: { width: pixels, height: pixels } });
    await page.setContent(
      `<style>body { margin: 0; overflow: hidden } svg { display: block; ${style} }</style>${drawing}`,
    );
    return page.screenshot({ omitBackground: true });
  };
  const files = {
    "icon.png": await render(512, SQUARE),
    "icon-macos.png": await render(1024, INSET),
    "icon.ico": icoOf(await Promise.all(ICO_SIZES.map((pixels) => render(pixels, SQUARE)))),
    "icon.icns": icnsEntry(
      "icns",
      await Promise.all(
        Object.entries(ICNS_SIZES).map(async ([type, pixels]) =>
          icnsEntry(type, [await render(pixels, INSET)]),
        ),
      ),
    ),
  };
  for (const [name, bytes] of Object.entries(files)) {
    await writeFile(join(resources, iconFolder, name), bytes);
  }
}

/** A header, a row of 16 bytes for each image, then the PNG files. */
function icoOf(images: Buffer[]): Buffer {
  const table = Buffer.alloc(6 + 16 * images.length);
  table.writeUInt16LE(1, 2); // an icon, not a cursor
  table.writeUInt16LE(images.length, 4);
  let offset = table.length;
  for (const [index, image] of images.entries()) {
    const row = 6 + 16 * index;
    table.fill(ICO_SIZES[index]! % 256, row, row + 2); // width and height; 0 stands for 256
    table.writeUInt16LE(1, row + 4); // colour planes
    table.writeUInt16LE(32, row + 6); // bits of a pixel
    table.writeUInt32LE(image.length, row + 8);
    table.writeUInt32LE(offset, row + 12);
    offset += image.length;
  }
  return Buffer.concat([table, ...images]);
}

/** The file and each image in it: four letters, the whole length, then the content. */
function icnsEntry(type: string, content: Buffer[]): Buffer {
  const entry = Buffer.concat([Buffer.from(type), Buffer.alloc(4), ...content]);
  entry.writeUInt32BE(entry.length, 4);
  return entry;
}
