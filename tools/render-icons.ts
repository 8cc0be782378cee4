// Renders the app's icon files from their one drawing. Run it after changing icon.svg:
//   node tools/run.mjs tools/render-icons.ts
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { IDENTITIES } from "@ombrelay/foundation/build/build-identity";
import { findChromium } from "desktop-stand-in";
import { chromium } from "playwright-core";

const resources = join(import.meta.dirname, "../apps/desktop/resources");

const FORMS = [
  // Windows and Linux show the square from edge to edge.
  { file: "icon.png", pixels: 512, style: "width: 512px" },
  // macOS expects a rounded square of 824 pixels in the middle of 1024.
  {
    file: "icon-macos.png",
    pixels: 1024,
    style: "width: 824px; margin: 100px; border-radius: 185px",
  },
];

const drawing = await readFile(join(resources, "icons/icon.svg"), "utf8");
const { path, environment } = await findChromium();
await using browser = await chromium.launch({
  executablePath: path,
  env: { ...process.env, ...environment },
});
for (const { file, pixels, style } of FORMS) {
  const page = await browser.newPage({ viewport: { width: pixels, height: pixels } });
  await page.setContent(
    `<style>body { margin: 0 } svg { display: block; ${style} }</style>${drawing}`,
  );
  for (const { iconFolder } of Object.values(IDENTITIES)) {
    await page.screenshot({ path: join(resources, iconFolder, file), omitBackground: true });
  }
}
