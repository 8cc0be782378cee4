// When a browser prints a page with a web font, the PDF may tell digits and ligatures only in the "ActualText" of
// their glyphs. The usual library doesn't give that, so a second one is asked where characters are missing.
import { readFile } from "node:fs/promises";
import type { PDFDocumentProxy, PDFPageProxy } from "unpdf/pdfjs";
import { libraryFile } from "./library-files.ts";

/** What the usual library gives for a glyph whose character it doesn't know. A file with a NUL isn't read as text. */
export const NO_CHARACTER = /[\0-\x08\x0e-\x1f\x7f-\x9f]/g;

type Items = Awaited<ReturnType<PDFPageProxy["getTextContent"]>>["items"];
/** With the place on the page where its glyph begins, and the text object that draws it. */
type Character = { str: string; x: number; y: number; object: number };

/** In points. The libraries round differently. */
const NEAR = 0.1;
/** For the whole file, so that a very long one still ends within the time that any file may take. */
const LOOK_UP_MS = 5000;

export type ActualText = ReturnType<typeof createActualText>;

export function createActualText(document: Pick<PDFDocumentProxy, "getData">) {
  let opened: Promise<(pageNumber: number) => Character[]> | undefined;
  let leftMs = LOOK_UP_MS;
  return {
    /** Fills in what a page's items lack. Where the second library fails or takes long, they stay as they are. */
    async complete(items: Items, pageNumber: number): Promise<void> {
      const lacking = items.flatMap((item) =>
        "str" in item && item.str.search(NO_CHARACTER) >= 0 ? [item] : [],
      );
      if (lacking.length === 0 || leftMs <= 0) return;
      const began = performance.now();
      try {
        opened ??= document.getData().then(openDocument);
        const characters = (await opened)(pageNumber);
        const lines = Map.groupBy(characters, ({ y }) => Math.round(y));
        for (const item of lacking) item.str = textAt(item.transform, lines, item.str);
      } catch (error) {
        console.warn("The missing characters of a PDF could not be looked up.", error);
        leftMs = 0;
      }
      leftMs -= performance.now() - began;
    },
  };
}

/** Returns `known` unless the whole text that begins there is found. */
function textAt([, , , , x, y]: number[], lines: Map<number, Character[]>, known: string): string {
  const near = new Set([Math.round(y! - NEAR), Math.round(y! + NEAR)]);
  const found = [...near]
    .flatMap((line) => lines.get(line) ?? [])
    .filter((one) => one.str && Math.abs(one.x - x!) < NEAR && Math.abs(one.y - y!) < NEAR);
  // Browsers may draw a text twice at one place, to make it bold. Of two different texts, none is known to be the item's.
  const drawn = Map.groupBy(found, ({ object }) => object).values();
  const [text = "", other] = new Set(drawn.map((one) => one.map(({ str }) => str).join("")));
  // An ActualText is whole at the place of its first glyph. Without one, each glyph has its own place.
  return other !== undefined || text.length < known.length ? known : text;
}

async function openDocument(bytes: Uint8Array) {
  const { init } = await import("@embedpdf/pdfium");
  const library = await init({ wasmBinary: await readFile(libraryFile("pdfium.wasm")) });
  const { pdfium } = library;
  const { malloc } = pdfium.wasmExports;
  library.PDFiumExt_Init();
  const start = malloc(bytes.length);
  // The package's types leave its memory out.
  (pdfium as unknown as { HEAPU8: Uint8Array }).HEAPU8.set(bytes, start);
  const document = library.FPDF_LoadMemDocument(start, bytes.length, "");
  const [atX, atY] = [malloc(8), malloc(8)];

  // For the calls about each character, which the package's own functions make ten times as slow.
  const direct = pdfium.wasmExports as unknown as typeof library;

  return (pageNumber: number): Character[] => {
    const page = library.FPDF_LoadPage(document, pageNumber - 1);
    const text = library.FPDFText_LoadPage(page);
    const characterAt = (at: number, object: number) => {
      // The library adds blanks between words, at the place of a character beside them. It doesn't report
      // those beside Arabic and Hebrew, but no object draws them.
      if (direct.FPDFText_IsGenerated(text, at) || !object) return "";
      // For these two, the library's code is not the character's.
      if (direct.FPDFText_IsHyphen(text, at)) return "-";
      if (direct.FPDFText_HasUnicodeMapError(text, at)) return "\0";
      return String.fromCodePoint(direct.FPDFText_GetUnicode(text, at));
    };
    const characters = Array.from({ length: library.FPDFText_CountChars(text) }, (_, at) => {
      direct.FPDFText_GetCharOrigin(text, at, atX, atY);
      const [x, y] = [atX, atY].map((place) => pdfium.getValue(place, "double"));
      const object = direct.FPDFText_GetTextObject(text, at);
      return { str: characterAt(at, object), x, y, object };
    });
    library.FPDFText_ClosePage(text);
    library.FPDF_ClosePage(page);
    return characters;
  };
}
