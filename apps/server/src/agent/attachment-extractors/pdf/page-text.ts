// A page's text as a person sees it, with what was filled into its form.
import type { PDFPageProxy } from "unpdf/pdfjs";
import { raisedNumber, withSymbols } from "../office/characters.ts";
import { inReadingOrder, isRightToLeft } from "./reading-order.ts";

/** Text with the place where it begins on the page, whose lower left corner is 0, 0. */
type Piece = { str: string; x: number; y: number; width: number; height: number };

/** What the library says of a form's field, or of text that was typed onto the page. */
type Annotation = {
  subtype: string;
  annotationFlags: number;
  /** Left, bottom, right and top. */
  rect: [number, number, number, number];
  contentsObj?: { str: string };
  fieldValue?: string | string[] | null;
  options?: { exportValue: string; displayValue: string }[];
  password?: boolean;
  checkBox?: boolean;
  exportValue?: string;
  radioButton?: boolean;
  /** Null for a button that was never drawn. */
  buttonValue?: string | null;
  pushButton?: boolean;
};

const HIDDEN_OR_NOT_VIEWED = 2 | 32;
/** Alone in a piece, such letters are one word of a spaced heading, as in "I N V O I C E". */
const SPACED_WORD = /^\p{L}(?: \p{L}){4,}$/u;
/** A word that was divided at a line's end. An address isn't letters alone, and keeps its hyphen. */
const DIVIDED_WORD = /(^|[\s("„“»])(\p{L}+)-\n *(?=\p{Ll})/gu;
/** A letter as it is drawn at the beginning, in the middle or at the end of a word. No search finds it. */
const ARABIC_FORM = /[\ufb50-\ufdff\ufe70-\ufefc]/g;
/** As in "−1,140.00 €" and "12 h". */
const AMOUNT = /^(?=\P{L}*\d)\P{L}*\p{L}{0,3}$/u;
/** Of letters in points, where the file doesn't tell it. */
const USUAL_HEIGHT = 10;
/** More than a page can measure. */
const FAR = 100_000;

export async function readPageText(page: PDFPageProxy): Promise<string> {
  const { items } = await page.getTextContent();
  const annotations: Annotation[] = await page.getAnnotations();
  page.cleanup();
  const lines: Piece[][] = [[]];
  for (const item of items) {
    if (!("str" in item)) continue;
    const { width, height, transform } = item;
    const str = SPACED_WORD.test(item.str) ? item.str.replaceAll(" ", "") : item.str;
    lines.at(-1)!.push({ str, ...placeAlongLine(transform), width, height });
    if (item.hasEOL) lines.push([]);
  }
  const pieces = lines.flatMap(piecesOfLine);
  const shown: Piece[][] = [[]];
  for (const piece of withFieldValues(pieces, annotations, page.rotate)) {
    if (piece.str === "\n") shown.push([]);
    else shown.at(-1)!.push(piece);
  }
  return withSymbols(lineTexts(shown).filter(Boolean).join("\n"))
    .replace(ARABIC_FORM, (form) => form.normalize("NFKC"))
    .replace(DIVIDED_WORD, "$1$2");
}

/** A file may place text anywhere, and every line up to there would be filled with blanks. */
const MAX_COLUMN = 300;

/** Chinese, Japanese and Korean characters are twice as wide as the digits of the amounts beside them. */
const WIDE = /[\u2e80-\uffef]/g;

/** Returns in which column of plain text a place lies, for the pieces of a page's tables. */
function columnsOf(pieces: Piece[]): (x: number) => number {
  const words = pieces.filter(({ str, width, height }) => str.trim() && width > 0 && height > 0);
  const left = words.reduce((least, { x }) => Math.min(least, x), Number.POSITIVE_INFINITY);
  const sumOf = (size: (piece: Piece) => number) =>
    words.reduce((sum, piece) => sum + size(piece), 0);
  const charCount = sumOf(({ str }) => str.replace(WIDE, "xx").length);
  // The only text of a scanned form is what was filled in.
  const charWidth = sumOf(({ width }) => width) / charCount || USUAL_HEIGHT / 2;
  return (x) => Math.min(Math.max(0, Math.round((x - left) / charWidth)), MAX_COLUMN);
}

/**
 * In a table's row each cell stands below its heading: with an empty one before it, only that tells a
 * debit from a credit.
 */
function lineTexts(lines: Piece[][]): string[] {
  const rows = lines.filter(isRow);
  const columnAt = columnsOf(rows.flat());
  const rowTexts = withNarrowGaps(rows.map((row) => lineText(row, columnAt)));
  const textOf = new Map(rows.map((row, at) => [row, rowTexts[at]!]));
  return lines.map((line) => textOf.get(line) ?? lineText(line).trim());
}

/** Where all rows are blank, two blanks remain: a reader needs no more, and a ledger has a thousand pages. */
function withNarrowGaps(rows: string[]): string[] {
  const isUsed: boolean[] = [];
  for (const row of rows) {
    for (let at = 0; at < row.length; at++) if (row[at] !== " ") isUsed[at] = true;
  }
  const columns = Array.from(isUsed, (used) => (used ? "x" : " ")).join("");
  const kept = Array.from(columns.matchAll(/x+ {0,2}/g), ({ 0: { length }, index }) => {
    return [index, index + length] as const;
  });
  return rows.map((row) => kept.map(([from, to]) => row.slice(from, to)).join(""));
}

/** `columnAt` is for a table's row. */
function lineText(line: Piece[], columnAt?: (x: number) => number): string {
  let text = columnAt ? " ".repeat(columnAt(wordsOf(line)[0]!.x)) : "";
  let last: Piece | undefined;
  let base: Piece | undefined;
  for (const written of line) {
    const isRaised = base && last && isRaisedAfter(last, written, base);
    const str = isRaised ? raisedNumber(written.str) : written.str.replace(/\s+/g, " ");
    const piece = { ...written, str };
    if (columnAt && str.trim() && gapBetween(last, piece) > BLANK) {
      text = text.trimEnd();
      text = text.padEnd(Math.max(text.length + 2, columnAt(piece.x))) + str.trimStart();
    } else if (last && (str.startsWith(" ") || isApart(piece, last))) {
      // The library gives blanks as pieces too: one can also begin within a word, as at a ligature.
      text = `${text.trimEnd()} ${str.trimStart()}`;
    } else text += text.endsWith(" ") ? str.trimStart() : str;
    if (!str.trim()) continue;
    last = piece;
    if (!isRaised) base = piece;
  }
  return text.trimEnd();
}

const wordsOf = (line: Piece[]) => line.filter(({ str }) => str.trim());

/** An amount is alone in its line where the text of a cell before it takes several. */
function isRow(line: Piece[]): boolean {
  const words = wordsOf(line);
  const text = words.map(({ str }) => str).join("");
  return (
    AMOUNT.test(text) || words.some((piece, at) => gapBetween(words[at - 1], piece) > CELL_GAP)
  );
}

/**
 * Whether it is the number of a footnote or a power of ten. Smaller numbers in the middle of the next cell
 * are a little higher than the text before them, too.
 */
const isRaisedAfter = (last: Piece, { x, y, height }: Piece, base: Piece): boolean =>
  height > 0 &&
  height < 0.9 * base.height &&
  y > base.y + base.height / 4 &&
  y < base.y + base.height &&
  Math.abs(x - last.x - last.width) < base.height / 2;

/** Wider than a blank. In a table's row, a cell begins after it. */
const BLANK = 0.7;
/** Most justified lines have smaller gaps between their words. */
const CELL_GAP = 2;

/** As a multiple of the letters' height. */
const gapBetween = (last: Piece | undefined, { x, height }: Piece): number =>
  last ? (x - last.x - last.width) / (Math.max(height, last.height) || USUAL_HEIGHT) : 0;

/** A landscape page is often an upright one with turned text. */
function placeAlongLine([a, b, , , x, y]: number[]) {
  const size = Math.hypot(a!, b!) || 1;
  return { x: (a! * x! + b! * y!) / size, y: (a! * y! - b! * x!) / size };
}

/** `turn` is by how many degrees the page is turned clockwise when it is shown, and its lines with it. */
function rectAlongLines(
  [left, bottom, right, top]: Annotation["rect"],
  turn: number,
): Annotation["rect"] {
  const [a, b] = [Math.cos((turn * Math.PI) / 180), Math.sin((turn * Math.PI) / 180)];
  const one = placeAlongLine([a, b, 0, 0, left, bottom]);
  const other = placeAlongLine([a, b, 0, 0, right, top]);
  return [
    Math.min(one.x, other.x),
    Math.min(one.y, other.y),
    Math.max(one.x, other.x),
    Math.max(one.y, other.y),
  ];
}

function piecesOfLine(line: Piece[], at: number, all: Piece[][]): Piece[] {
  const end = at < all.length - 1 ? line.at(-1) : undefined;
  return end ? [...inReadingOrder(line), { ...end, str: "\n" }] : inReadingOrder(line);
}

/** The cases for which the library gives no blank. */
function isApart({ str, x, y, width, height }: Piece, last: Piece | undefined): boolean {
  if (!last) return false;
  // Text that was laid out later, further back on the line. Words that run to the left adjoin.
  if (x + width < last.x - height / 4) return true;
  // Turned text, which the library doesn't put on a line of its own.
  if (Math.abs(y - last.y) > Math.max(height, last.height)) return true;
  // A raised footnote number must not become part of the amount before it.
  return height !== last.height && /\d$/.test(last.str) && /^\d/.test(str);
}

/** Each value goes beside its label. The field's own name often says nothing, as in "Text 12". */
function withFieldValues(pieces: Piece[], annotations: Annotation[], turn: number): Piece[] {
  const fields = annotations
    .map(({ rect, ...field }) => ({ rect, str: shownValue(field) }))
    .filter(({ str }) => str)
    .map(({ rect, str }) => ({ rect: rectAlongLines(rect, turn), str: ` ${str} ` }))
    .sort((a, b) => a.rect[0] - b.rect[0]);
  if (fields.length === 0) return pieces;
  // In Arabic and Hebrew the label stands to the right, as in a mirror.
  const isMirrored = isRightToLeft(pieces);
  const labels = isMirrored
    ? pieces.map((piece) => ({ ...piece, x: -piece.x - piece.width }))
    : pieces;
  const values = (isMirrored ? fields.reverse() : fields).map(({ rect, str }) => {
    const [left, bottom, right, top] = rect;
    const place = placeOf(isMirrored ? [-right, bottom, -left, top] : rect, labels);
    return { rect, str, place };
  });
  const byPlace = Map.groupBy(values, ({ place }) => place);
  const at = (place: number) =>
    (byPlace.get(place) ?? []).map(({ rect: [left, bottom, right], str }) => {
      return { str, x: left, y: bottom, width: right - left, height: 0 };
    });
  return [...pieces.flatMap((piece, place) => [...at(place), piece]), ...at(pieces.length)];
}

/** After the text to the left, else before that to the right, else after the nearest above. */
function placeOf([left, bottom, right, top]: Annotation["rect"], pieces: Piece[]): number {
  let nearest = { distance: Number.POSITIVE_INFINITY, place: pieces.length };
  for (const [at, { str, x, y, width, height }] of pieces.entries()) {
    const middle = y + height / 2;
    if (middle < bottom || !str.trim()) continue;
    const isAbove = middle > top;
    const isRight = !isAbove && x > left;
    const gap = Math.max(0, left - x - width, x - right);
    const distance = gap + (isAbove ? 2 * FAR + middle - top : isRight ? FAR : 0);
    if (distance < nearest.distance) nearest = { distance, place: isRight ? at : at + 1 };
  }
  return nearest.place;
}

function shownValue(field: Omit<Annotation, "rect">): string | undefined {
  if (field.annotationFlags & HIDDEN_OR_NOT_VIEWED) return undefined;
  if (field.subtype === "FreeText") return field.contentsObj?.str;
  if (field.subtype !== "Widget" || field.password || field.pushButton) return undefined;
  if (field.checkBox || field.radioButton) {
    const chosen = field.exportValue ?? field.buttonValue;
    return chosen && field.fieldValue === chosen ? "[x]" : "[ ]";
  }
  const values = [field.fieldValue ?? []].flat();
  return values.map((value) => displayed(value, field.options)).join(", ");
}

const displayed = (value: string, options: Annotation["options"]) =>
  options?.find(({ exportValue }) => exportValue === value)?.displayValue ?? value;
