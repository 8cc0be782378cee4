// What a page's text is made of.

/** Text with the place where it begins on the page, whose lower left corner is 0, 0. */
export type Piece = { str: string; x: number; y: number; width: number; height: number };

/** Along and across the text's line, since a landscape page is often an upright one with turned text. */
export function placeAlongLine([a, b, , , x, y]: number[]) {
  const size = Math.hypot(a!, b!) || 1;
  return { x: (a! * x! + b! * y!) / size, y: (a! * y! - b! * x!) / size };
}
