// Cells that have something in common, as the ranges that the copy's header names.
import { type CellPlace, referenceOf } from "./cell-places.ts";

/** A list whose rows alternate between two currencies would name each of its cells. */
const MAX_RANGES = 50;

/** The first ones, as in "C2:C40 E7 and others". */
export const listedRanges = <Range>(ranges: readonly Range[], textOf: (range: Range) => string) =>
  `${ranges.slice(0, MAX_RANGES).map(textOf).join(" ")}${ranges.length > MAX_RANGES ? " and others" : ""}`;

type Range = { key: string; first: CellPlace; last: CellPlace };

/** Cells come from top to bottom. A range goes on over cells of its column that are never added. */
export function createCellRanges() {
  const open = new Map<number, Range>();
  const ranges = new Map<string, Range[]>();
  return {
    /** Without a key, the cell ends the range above it. */
    add(place: CellPlace, key: string | undefined) {
      const above = open.get(place.column);
      if (above?.key === key) {
        if (above) above.last = place;
        return;
      }
      if (key === undefined) return void open.delete(place.column);
      const range = { key, first: place, last: place };
      open.set(place.column, range);
      const known = ranges.get(key);
      if (!known) ranges.set(key, [range]);
      else if (known.length <= MAX_RANGES) known.push(range);
    },
    /** As in "C2:C40 E7", for each key. */
    texts: (): Map<string, string> =>
      new Map(
        Array.from(ranges, ([key, found]) => {
          const text = listedRanges(found, ({ first, last }) => {
            const [from, to] = [referenceOf(first), referenceOf(last)];
            return from === to ? from : `${from}:${to}`;
          });
          return [key, text];
        }),
      ),
  };
}
