// Lays a page's lines out as plain text, with its tables' columns.
import { raisedNumber } from "../office/characters.ts";
import type { Piece } from "./pieces.ts";

/** As in "−1,140.00 €", "EUR 9.50" and "12 h". */
export const AMOUNT = /^(?:\p{Lu}{3}|kr)?(?=\P{L}*\d)\P{L}*\p{L}{0,3}$/u;
/** Of letters in points, where the file doesn't tell it. */
export const USUAL_HEIGHT = 10;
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
export function lineTexts(lines: Piece[][]): string[] {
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

export const wordsOf = (line: Piece[]) => line.filter(({ str }) => str.trim());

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

/** Hardly any blank is narrower, and no gap inside a word is wider. */
const WORD_GAP = 0.2;

/** As a multiple of the letters' height. */
const gapBetween = (last: Piece | undefined, { x, height }: Piece): number =>
  last ? (x - last.x - last.width) / (Math.max(height, last.height) || USUAL_HEIGHT) : 0;

/** The cases for which the library gives no blank. */
function isApart(piece: Piece, last: Piece | undefined): boolean {
  if (!last) return false;
  const { str, x, y, width, height } = piece;
  // Text that was drawn apart, as many reports do with the "9" of "Page 1 of 9".
  if (/^[\p{Script=Latin}\d]/u.test(str) && gapBetween(last, piece) > WORD_GAP) return true;
  // Text that was laid out later, further back on the line. Words that run to the left adjoin.
  const isBefore = x < last.x - height / 4;
  if (isBefore && Math.abs(x + width - last.x) > height / 4) return true;
  // Turned text, which the library doesn't put on a line of its own.
  if (Math.abs(y - last.y) > Math.max(height, last.height)) return true;
  // A raised footnote number must not become part of the amount before it.
  return height !== last.height && /\d$/.test(last.str) && /^\d/.test(str);
}
