// The fonts that the app ships, so that a document makes the same PDF on every platform. They are
// static instances: a variable font is embedded as Type 3, which prints and copies badly.
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";

const PRINT_FONTS_PATH = "/_fonts/";
export const PRINT_FONTS_CSS = `${PRINT_FONTS_PATH}fonts.css`;

const PRINT_FAMILIES = [
  { id: "inter", name: "Inter", normal: [400, 500, 600, 700], italic: [400, 700] },
  { id: "source-serif-4", name: "Source Serif 4", normal: [400, 600, 700], italic: [400, 700] },
  { id: "jetbrains-mono", name: "JetBrains Mono", normal: [400, 700], italic: [] },
];
const SUBSETS = ["latin", "latin-ext"];
const RANGES_FILE = "unicode.json";

type Family = (typeof PRINT_FAMILIES)[number];

/** By family id. Each folder holds "unicode.json" and, in "files", the faces. */
export type FontDirs = Record<string, string | undefined>;

const facesOf = (family: Family) =>
  SUBSETS.flatMap((subset) =>
    (["normal", "italic"] as const).flatMap((style) =>
      family[style].map((weight) => {
        const file = `${family.id}-${subset}-${weight}-${style}.woff2`;
        return { subset, style, weight, file, path: `${PRINT_FONTS_PATH}${family.id}/${file}` };
      }),
    ),
  );

/** In a packaged app's resources; without those, the font packages that the desktop depends on. */
export function printFontDirs(place: { resourcesPath?: string; desktopRoot: string }): FontDirs {
  const { resolve } = createRequire(join(place.desktopRoot, "package.json"));
  const folderOf = (id: string) =>
    place.resourcesPath
      ? join(place.resourcesPath, "print-fonts", id)
      : dirname(resolve(`@fontsource/${id}/${RANGES_FILE}`));
  return Object.fromEntries(PRINT_FAMILIES.map(({ id }) => [id, folderOf(id)]));
}

/** What a build ships of each family's folder, the licence included. */
export const shippedFontFiles = () =>
  PRINT_FAMILIES.map((family) => ({
    id: family.id,
    files: [RANGES_FILE, "LICENSE", ...facesOf(family).map(({ file }) => join("files", file))],
  }));

export async function printFontsCss(dirs: FontDirs): Promise<string> {
  let sheet = "";
  for (const family of PRINT_FAMILIES) {
    const folder = dirs[family.id];
    if (!folder) continue;
    const ranges = JSON.parse(await readFile(join(folder, RANGES_FILE), "utf8"));
    for (const { subset, style, weight, path } of facesOf(family)) {
      if (typeof ranges[subset] !== "string") continue;
      sheet += `@font-face{font-family:"${family.name}";font-style:${style};font-weight:${weight};font-display:block;src:url(${path}) format("woff2");unicode-range:${ranges[subset]}}\n`;
    }
  }
  return sheet;
}

/** The file of the face that the sheet names by this path. No other file can be reached. */
export function printFontFile(dirs: FontDirs, path: string): string | undefined {
  for (const family of PRINT_FAMILIES) {
    const [folder, face] = [dirs[family.id], facesOf(family).find((face) => face.path === path)];
    if (folder && face) return join(folder, "files", face.file);
  }
}
