/*
 * Checks that the pieces of Hebrew and Arabic lines, as different programs print them, join up in
 * the order a person reads them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { inReadingOrder } from "./reading-order.ts";

// Bars part the pieces in the order of printing, and "<" puts one 100 to the left, which opens a
// new part in `inReadingOrder`. In the table x runs 10, 20, 30, -70, so only the name is reversed.
for (const [what, pieces, read] of [
  ["a browser's line", "דולר| |25| |על| |Google| |חברת", "חברת Google על 25 דולר"],
  ["a line that runs to the left", "<על|< |<25|< |<דולר", "על 25 דולר"],
  [
    "English with two Hebrew words",
    "The word| |עולם| |שלום| |means hello",
    "The word שלום עולם means hello",
  ],
  ["the cells of a table", "כהן| |דוד|< |<120|< |<9 May", "דוד כהן 120 9 May"],
  ["names of several pieces", "נסע| |New| |York| |אל| |אתמול", "אתמול אל New York נסע"],
  ["an amount of several pieces", "١|٬|٢٣٤|٫|٥٦| |المجموع", "المجموع ١٬٢٣٤٫٥٦"],
] as const) {
  test(`Arabic and Hebrew are given as they are read: ${what}`, () => {
    let x = 0;
    const line = pieces.split("|").map((piece) => {
      x += piece.startsWith("<") ? -100 : 10;
      return { str: piece.replace("<", ""), x };
    });
    assert.equal(
      inReadingOrder(line)
        .map(({ str }) => str)
        .join(""),
      read,
    );
  });
}
