// Some programs print all labels of an invoice before its amounts, or a table column by column. Read in
// that order, an empty cell would leave each amount after it to another label.
import { AMOUNT, USUAL_HEIGHT, wordsOf } from "./line-texts.ts";
import type { Piece } from "./pieces.ts";

type Line = {
  /** Its place in the order of printing. */
  at: number;
  pieces: Piece[];
  text: string;
  left: number;
  right: number;
  y: number;
  height: number;
};

/** Where lines this long stand side by side, the page has columns of text, which must stay whole. */
const LONG_LINE_CHARS = 40;
const isLong = ({ text }: Line) => text.length > LONG_LINE_CHARS;

/** Joins an amount that was printed alone with what stands beside it, and its heading likewise. */
export function withWholeRows(printed: Piece[][]): Piece[][] {
  const lines = printed.filter((pieces) => wordsOf(pieces).length > 0).map(placed);
  const parted = new Set<Line>();
  for (const line of lines) {
    if (!AMOUNT.test(line.text)) continue;
    parted.add(line);
    const before = lines[line.at - 1];
    if (before && isAbove(before, line)) parted.add(before);
  }
  const joined = new Map<Line, Piece[]>();
  const rows = parted.size > 0 ? rowsOf(lines) : [];
  const hasTextColumns = rows.some((row) => row.filter(isLong).length > 1);
  for (const row of rows) {
    if (row.length === 1 || !row.some((line) => parted.has(line))) continue;
    if (hasTextColumns && row.some(isLong)) continue;
    const cells = row.toSorted((a, b) => a.left - b.left);
    const pieces = cells.flatMap((cell) => [...cell.pieces, { ...cell.pieces.at(-1)!, str: " " }]);
    const first = row.reduce((one, other) => (other.at < one.at ? other : one));
    for (const line of row) joined.set(line, line === first ? pieces : []);
  }
  return lines.map((line) => joined.get(line) ?? line.pieces);
}

function placed(pieces: Piece[], at: number): Line {
  const words = wordsOf(pieces);
  const { y, height } = words[0]!;
  const left = words.reduce((least, { x }) => Math.min(least, x), Number.POSITIVE_INFINITY);
  const right = words.reduce((most, { x, width }) => Math.max(most, x + width), left);
  const text = words.map(({ str }) => str).join("");
  return { at, pieces, text, left, right, y, height: height || USUAL_HEIGHT };
}

const isAbove = (one: Line, other: Line): boolean =>
  one.y > other.y && one.right > other.left && other.right > one.left;

/** The lines at the same height. */
function rowsOf(lines: Line[]): Line[][] {
  const rows: Line[][] = [];
  for (const line of lines.toSorted((a, b) => b.y - a.y)) {
    const first = rows.at(-1)?.[0];
    if (first && first.y - line.y < Math.min(first.height, line.height) / 2)
      rows.at(-1)!.push(line);
    else rows.push([line]);
  }
  return rows;
}
