// A page's text as a person sees it, with what was filled into its form.
import type { PDFPageProxy } from "unpdf/pdfjs";
import { symbolOf, withSymbols } from "../office/characters.ts";
import { type Annotation, withFieldValues, withRemarks } from "./form-values.ts";
import { lineTexts } from "./line-texts.ts";
import { type Piece, placeAlongLine } from "./pieces.ts";
import { inReadingOrder } from "./reading-order.ts";
import { withWholeRows } from "./whole-rows.ts";

/** Alone in a piece, such letters are one word of a spaced heading, as in "I N V O I C E". */
const SPACED_WORD = /^\p{L}(?: \p{L}){4,}$/u;
/**
 * A word that was divided at a line's end, by browsers with a hyphen of its own kind. An address isn't letters
 * alone, and keeps its hyphen. So does the first of two words that share their end, as in "Kauf- und Mietvertrag".
 */
const DIVIDED_WORD =
  /(^|[\s("„“»])(\p{L}+)[-\u2010]\n *(?=\p{Ll})(?!(?:and|und|oder|och|og|eller)\s)/gu;
/** A letter as it is drawn at the beginning, in the middle or at the end of a word. No search finds it. */
const ARABIC_FORM = /[\ufb50-\ufdff\ufe70-\ufefc]/g;
/** Digits in the old style and small capitals, which some fonts keep at the code of the usual one and F700. */
const OLD_STYLE = /[\uf721-\uf77a]/g;
/** What the library gives for a glyph whose character the PDF doesn't tell. A file with a NUL isn't read as text. */
const NO_CHARACTER = /[\0-\x08\x0e-\x1f\x7f-\x9f]/g;

export async function readPageText(page: PDFPageProxy): Promise<string> {
  const { items, styles } = await page.getTextContent();
  const annotations: Annotation[] = await page.getAnnotations();
  page.cleanup();
  const lines: Piece[][] = [[]];
  const printed = new Map<string, Piece>();
  for (const item of items) {
    if (!("str" in item)) continue;
    const { width, height, transform } = item;
    const written = SPACED_WORD.test(item.str) ? item.str.replaceAll(" ", "") : item.str;
    const str = isTicks(item, styles[item.fontName]?.ascent) ? ticksOf(written) : written;
    const piece = { str, ...placeAlongLine(transform), width, height };
    const same = printed.get(str);
    printed.set(str, piece);
    if (!same || !isReprint(same, piece)) lines.at(-1)!.push(piece);
    if (item.hasEOL) lines.push([]);
  }
  const pieces = lines.flatMap(piecesOfLine);
  const shown: Piece[][] = [[]];
  for (const piece of withFieldValues(pieces, annotations, page.rotate)) {
    if (piece.str === "\n") shown.push([]);
    else shown.at(-1)!.push(piece);
  }
  const marked = withRemarks(withWholeRows(shown), annotations, page.rotate);
  return withSymbols(lineTexts(marked).filter(Boolean).join("\n"))
    .replace(ARABIC_FORM, (form) => form.normalize("NFKC"))
    .replace(OLD_STYLE, (form) => String.fromCharCode(form.charCodeAt(0) - 0xf700))
    .replace(DIVIDED_WORD, "$1$2")
    .replace(NO_CHARACTER, "\ufffd");
}

/**
 * The library gives a "4" for the "✔" of a printed form: the font for ticks that every PDF program has tells no
 * characters. Only it and the Greek one have no ascent, and that one's digits are half as wide as high.
 */
const isTicks = ({ str, width, height }: Omit<Piece, "x" | "y">, ascent?: number): boolean =>
  Number.isNaN(ascent) && /^[\dA-Za-z]+$/.test(str) && width > 0.55 * height * str.length;

const ticksOf = (text: string): string =>
  text.replace(/./g, (code) => symbolOf("ZapfDingbats", code.charCodeAt(0).toString(16)));

/** Some programs print a text twice, a little apart, to make it bold. */
const isReprint = (one: Piece, { x, y, height }: Piece): boolean =>
  Math.hypot(x - one.x, y - one.y) < height / 10;

function piecesOfLine(line: Piece[], at: number, all: Piece[][]): Piece[] {
  const end = at < all.length - 1 ? line.at(-1) : undefined;
  return end ? [...inReadingOrder(line), { ...end, str: "\n" }] : inReadingOrder(line);
}
