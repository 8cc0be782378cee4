// The library's maps from the codes of Asian fonts to characters. Without them, a PDF that doesn't
// embed such a font gives no text.
import { fileURLToPath } from "node:url";

/** Set by the build. */
declare const __BUNDLED__: true | undefined;

/** Where a build puts them, beside the worker. */
export const BUILT_MAPS = "pdf-maps";

export const sourceMaps = (): string =>
  fileURLToPath(new URL("cmaps", import.meta.resolve("pdfjs-dist/package.json")));

export const characterMaps = (): string =>
  typeof __BUNDLED__ === "undefined"
    ? sourceMaps()
    : fileURLToPath(new URL(BUILT_MAPS, import.meta.url));
