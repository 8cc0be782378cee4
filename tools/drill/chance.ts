// Seeded random numbers, so that a drill can be repeated.
import { createHash } from "node:crypto";

export type Chance = ReturnType<typeof createChance>;

export function createChance(seed: string) {
  let state = createHash("sha256").update(seed).digest().readUInt32LE();

  /** A fraction from 0 up to 1 (Mulberry32). */
  function next(): number {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  }
  /** A whole number, both ends included. */
  const between = (least: number, most: number) => least + Math.floor(next() * (most - least + 1));

  return {
    between,
    pick<Item>(items: readonly Item[]): Item {
      return items[between(0, items.length - 1)]!;
    },
    shuffled<Item>(items: readonly Item[]): Item[] {
      return items
        .map((item) => ({ item, place: next() }))
        .sort((a, b) => a.place - b.place)
        .map(({ item }) => item);
    },
    /** An independent generator, whose numbers don't depend on when others draw theirs. */
    branch: (name: string) => createChance(`${seed}/${name}`),
  };
}
