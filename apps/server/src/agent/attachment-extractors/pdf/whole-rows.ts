// Some programs print all labels of an invoice before its amounts, a table column by column, or the numbers of
// paragraphs after a page's text. Read in that order, each number would be left to another text.
import { AMOUNT, USUAL_HEIGHT, wordsOf } from "./line-texts.ts";
import type { Piece } from "./pieces.ts";

type Line = {
  /** Its place in the order of printing. */
  at: number;
  pieces: Piece[];
  isAmount: boolean;
  /** NaN unless it holds one whole number, as in "12" and "(3)". */
  number: number;
  left: number;
  right: number;
  y: number;
  height: number;
};

/** A number of a column, and the text in whose row it belongs. */
type Pair = { cell: Line; text: Line };

/**
 * Puts each amount of a column that was printed alone beside the text at its height. The texts themselves stay
 * whole and in their order, since a page's columns and a table's cells can hold sentences.
 */
export function withWholeRows(printed: Piece[][]): Piece[][] {
  const lines = printed.filter((pieces) => wordsOf(pieces).length > 0).map(placed);
  const columns = columnsOfAmounts(lines);
  const inColumn = new Set(columns.flat());
  const texts = lines
    .filter((line) => !line.isAmount && !inColumn.has(line))
    .sort((a, b) => a.left - b.left);

  const pairs = columns.flatMap((column) => pairsOf(column, texts));
  const moved = new Set(pairs.map(({ cell }) => cell));
  const cellsOf = Map.groupBy(pairs, ({ text }) => text);
  return lines.map((line) => {
    if (moved.has(line)) return [];
    const cells = cellsOf.get(line)?.map(({ cell }) => cell);
    if (!cells) return line.pieces;
    const row = [line, ...cells].sort((a, b) => a.left - b.left);
    return row.flatMap(({ pieces }) => [...pieces, { ...pieces.at(-1)!, str: " " }]);
  });
}

/** None when the numbers stand beside the texts by chance. */
function pairsOf(column: Line[], texts: Line[]): Pair[] {
  const textOf = isCounting(column) ? textAfter : textBeside;
  const pairs = column.flatMap((cell) => {
    const text = textOf(cell, texts);
    return text ? [{ cell, text }] : [];
  });
  // A page's number may follow the column, and has no text.
  const isComplete = pairs.length >= Math.max(2, column.length - 1);
  return isComplete && areRows(pairs) ? pairs : [];
}

/** A table's cell before its text holds fewer, such as a date on two lines. */
const MANY_NUMBERS = 5;

function areRows(pairs: Pair[]): boolean {
  const isOneText = new Set(pairs.map(({ text }) => text)).size === 1;
  // The numbers along a chart have texts beside them by chance, each a little higher or lower.
  const riseOf = ({ cell, text }: Pair) => cell.y - text.y;
  const [first] = pairs;
  const isEven = pairs.every(
    (pair) => Math.abs(riseOf(pair) - riseOf(first!)) < first!.cell.height / 10,
  );
  if (isOneText || !isEven) return false;
  const areTextsFirst = pairs.every(({ cell, text }) => text.at < cell.at);
  const areNumbersFirst = pairs.every(({ cell, text }) => cell.at < text.at);
  return areTextsFirst || (areNumbersFirst && pairs.length >= MANY_NUMBERS);
}

/** As the numbers of paragraphs do. Two amounts may rise by one by chance, more hardly ever do. */
function isCounting(column: Line[]): boolean {
  const numbers = column.filter(({ isAmount }) => isAmount).map(({ number }) => number);
  return numbers.length > 2 && numbers.every((number, at) => number === numbers[0]! + at);
}

/** Where a page has two columns of text, the numbers of the second one stand beside the first, too. */
const textAfter = (cell: Line, texts: Line[]): Line | undefined =>
  levelWith(cell, texts).find(({ at, left }) => at > cell.at && left > cell.left) ??
  textBeside(cell, texts);

function levelWith(cell: Line, texts: Line[]): Line[] {
  const middle = cell.y + cell.height / 2;
  return texts.filter(({ y, height }) => middle > y && middle < y + height);
}

/** The nearest to the left, else to the right, and rather one that was printed before. */
function textBeside(cell: Line, texts: Line[]): Line | undefined {
  const level = levelWith(cell, texts);
  const before = level.filter(({ at }) => at < cell.at);
  const found = before.length > 0 ? before : level;
  return found.findLast(({ left }) => left < cell.left) ?? found[0];
}

function placed(pieces: Piece[], at: number): Line {
  const words = wordsOf(pieces);
  const { y, height } = words[0]!;
  const left = words.reduce((least, { x }) => Math.min(least, x), Number.POSITIVE_INFINITY);
  const right = words.reduce((most, { x, width }) => Math.max(most, x + width), left);
  const text = words.map(({ str }) => str).join("");
  const isAmount = AMOUNT.test(text);
  const number = Number(/^\D*(\d+)\D*$/.exec(text)?.[1]);
  return { at, pieces, isAmount, number, left, right, y, height: height || USUAL_HEIGHT };
}

/** Amounts that were printed one after another, with their headings, but not as the end of a text. */
function columnsOfAmounts(lines: Line[]): Line[][] {
  const columns: Line[][] = [[]];
  for (const line of lines) {
    const column = columns.at(-1)!;
    const [before, after] = [lines[line.at - 1], lines[line.at + 1]];
    const isFirst = !before || !isAbove(before, line);
    const isHeading = isFirst && after?.isAmount && isAbove(line, after);
    if (isHeading || (line.isAmount && (isFirst || column.length > 0))) column.push(line);
    else columns.push([]);
  }
  return columns.filter((column) => column.filter(({ isAmount }) => isAmount).length > 1);
}

const isAbove = (one: Line, other: Line): boolean =>
  one.y > other.y && one.right > other.left && other.right > one.left;
