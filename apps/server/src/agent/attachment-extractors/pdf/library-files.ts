// What the PDF libraries read from disk while they run.
import { fileURLToPath } from "node:url";

/** Set by the build. */
declare const __BUNDLED__: true | undefined;

/** Where each is installed, by its name in a build, which puts them beside the worker. */
export const LIBRARY_FILES = {
  /**
   * The maps from the codes of Asian fonts to characters. Without them, a PDF that doesn't embed such a font
   * gives no text.
   */
  "pdf-maps": () => fileURLToPath(new URL("cmaps", import.meta.resolve("pdfjs-dist/package.json"))),
  "pdfium.wasm": () => fileURLToPath(import.meta.resolve("@embedpdf/pdfium/pdfium.wasm")),
};

export const libraryFile = (name: keyof typeof LIBRARY_FILES): string =>
  typeof __BUNDLED__ === "undefined"
    ? LIBRARY_FILES[name]()
    : fileURLToPath(new URL(name, import.meta.url));
