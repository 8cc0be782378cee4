// A page's text as a person sees it, with what was filled into its form.
import type { PDFPageProxy } from "unpdf/pdfjs";
import { withSymbols } from "../office/characters.ts";
import { type ActualText, NO_CHARACTER } from "./actual-text.ts";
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
/** By the sign that draws the accent alone. */
const ACCENTS = new Map(
  Object.entries({
    "¨": "\u0308",
    ˆ: "\u0302",
    ˇ: "\u030c",
    "˘": "\u0306",
    "˝": "\u030b",
    "˚": "\u030a",
    "˙": "\u0307",
    "¯": "\u0304",
    "´": "\u0301",
    "`": "\u0300",
    "˜": "\u0303",
    "¸": "\u0327",
  }),
);

export async function readPageText(page: PDFPageProxy, actualText: ActualText): Promise<string> {
  const { items, styles } = await page.getTextContent();
  await actualText.complete(items, page.pageNumber);
  const annotations: Annotation[] = await page.getAnnotations();
  page.cleanup();
  const lines: Piece[][] = [[]];
  const printed = new Map<string, Piece[]>();
  for (const item of items) {
    if (!("str" in item)) continue;
    const { width, height, transform } = item;
    const written = SPACED_WORD.test(item.str) ? item.str.replaceAll(" ", "") : item.str;
    const str = tickOf(item, styles[item.fontName]?.ascent) ?? written;
    const piece = { str, ...placeAlongLine(transform), width, height };
    const same = printed.get(str) ?? [];
    printed.set(str, [...same.slice(1 - MAX_COMPARED), piece]);
    if (!same.some((one) => isReprint(one, piece))) addPiece(lines.at(-1)!, piece);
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
 * An accent belongs to the letter that it lies over. Many TeX documents draw the two one after the other, as in
 * "M¨uller" and "C¸ elik", and the library begins a new piece where the second one begins further back.
 */
function addPiece(line: Piece[], next: Piece): void {
  const last = line.at(-1);
  const end = last?.str.slice(-1) ?? "";
  const start = next.str.slice(0, 1);
  const [accent, letter] = ACCENTS.has(end) ? [end, start] : [start, end];
  if (!last || !ACCENTS.has(accent) || !/\p{L}/u.test(letter) || !isOver(last, next)) {
    line.push(next);
    return;
  }
  const whole = `${letter === "ı" ? "i" : letter}${ACCENTS.get(accent)}`.normalize("NFC");
  // A wide letter ends behind its cedilla, which leaves a gap that is no blank.
  const rest = next.str.replace(/^¸ (?=\p{Ll})/u, "¸").slice(1);
  const x = Math.min(last.x, next.x);
  const str = last.str.slice(0, -1) + whole + rest;
  line[line.length - 1] = { ...next, str, x, width: next.x + next.width - x };
}

/** Whether `next` begins over the last letter of `last`. */
function isOver(last: Piece, next: Piece): boolean {
  const overlap = last.x + last.width - next.x;
  const { height } = next;
  return overlap > height / 5 && overlap < height && Math.abs(last.y - next.y) < height;
}

/**
 * By the code and the width in the font for ticks that every PDF program has. The library gives the codes, as a "4"
 * for the "✔" of a printed form, and doesn't name the font.
 */
const TICKS = new Map(
  Object.entries({
    "3": { width: 0.755, tick: "✓" },
    "4": { width: 0.846, tick: "✔" },
    "5": { width: 0.762, tick: "✕" },
    "6": { width: 0.761, tick: "✖" },
    "7": { width: 0.571, tick: "✗" },
    "8": { width: 0.677, tick: "✘" },
    l: { width: 0.791, tick: "●" },
    n: { width: 0.761, tick: "■" },
    o: { width: 0.762, tick: "❏" },
    u: { width: 0.788, tick: "◆" },
  }),
);

/** Undefined for any other text. Fonts that tell their ascent are never the one for ticks. */
function tickOf({ str, width, height }: Omit<Piece, "x" | "y">, ascent?: number) {
  const known = Number.isNaN(ascent) ? TICKS.get(str) : undefined;
  return known && Math.abs(width / height - known.width) < 0.001 ? known.tick : undefined;
}

/** Of the equal pieces before one. With all of them, a page of 40,000 would take longer than any file may. */
const MAX_COMPARED = 100;

/** Some programs print a text twice, a little apart, to make it bold. */
const isReprint = (one: Piece, { x, y, height }: Piece): boolean =>
  Math.hypot(x - one.x, y - one.y) < height / 10;

function piecesOfLine(line: Piece[], at: number, all: Piece[][]): Piece[] {
  const end = at < all.length - 1 ? line.at(-1) : undefined;
  return end ? [...inReadingOrder(line), { ...end, str: "\n" }] : inReadingOrder(line);
}
