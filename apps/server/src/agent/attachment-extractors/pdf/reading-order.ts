// Arabic and Hebrew in the order of reading. A browser prints a line's pieces from left to right, while
// other programs write them as they are read.
type Placed = { str: string; x: number };

/** Without the decimal and the thousands separator of Arabic numbers, which may be pieces of their own. */
const RIGHT_TO_LEFT = /[[\p{Script=Arabic}\p{Script=Hebrew}]--[\u066b\u066c]]/v;
const LEFT_TO_RIGHT = /[^\P{L}\p{Script=Arabic}\p{Script=Hebrew}]/u;
const LEFT_TO_RIGHT_OR_NUMBER = /[^\P{L}\p{Script=Arabic}\p{Script=Hebrew}]|\p{Nd}/u;

/** `line` holds the pieces of one line. */
export function inReadingOrder<Piece extends Placed>(line: Piece[]): Piece[] {
  const rightToLeft = lengthOf(line, RIGHT_TO_LEFT);
  if (rightToLeft === 0) return line;
  const order =
    rightToLeft < lengthOf(line, LEFT_TO_RIGHT)
      ? (part: Piece[]) => reverseRuns(part, RIGHT_TO_LEFT, LEFT_TO_RIGHT)
      : (part: Piece[]) => reverseRuns(part.reverse(), LEFT_TO_RIGHT_OR_NUMBER, RIGHT_TO_LEFT);
  const parts: Piece[][] = [];
  let last = Number.POSITIVE_INFINITY;
  for (const piece of line) {
    if (piece.x < last) parts.push([]);
    parts.at(-1)!.push(piece);
    last = piece.x;
  }
  return parts.flatMap(order);
}

/** Whether most of a page's text is in Arabic or Hebrew. */
export const isRightToLeft = (pieces: Placed[]): boolean =>
  lengthOf(pieces, RIGHT_TO_LEFT) > lengthOf(pieces, LEFT_TO_RIGHT);

const lengthOf = (line: Placed[], letters: RegExp): number =>
  line.reduce((sum, { str }) => sum + (letters.test(str) ? str.length : 0), 0);

/** Reverses the pieces from one of the `own` to the last before one of the `others`. */
function reverseRuns<Piece extends Placed>(part: Piece[], own: RegExp, others: RegExp): Piece[] {
  const result: Piece[] = [];
  let run: Piece[] = [];
  let undecided: Piece[] = [];
  const endRun = () => {
    result.push(...run.reverse(), ...undecided);
    run = [];
    undecided = [];
  };
  for (const piece of part) {
    if (own.test(piece.str)) {
      run.push(...undecided, piece);
      undecided = [];
    } else {
      undecided.push(piece);
      if (run.length === 0 || others.test(piece.str)) endRun();
    }
  }
  endRun();
  return result;
}
