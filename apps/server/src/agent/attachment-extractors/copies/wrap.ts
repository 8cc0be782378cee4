import { splitsPair } from "@ombrelay/foundation/values/cut";

/** Half of the 2,000 characters at which the engine's Read tool cuts a line. */
export const TEXT_COPY_LINE_WIDTH = 1000;

/** Breaks longer lines at a space where one is near the end, and inside a word otherwise. */
export const wrap = (text: string): string => text.split("\n").map(wrapParagraph).join("\n");

function wrapParagraph(paragraph: string): string {
  let lines = "";
  let rest = paragraph;
  while (rest.length > TEXT_COPY_LINE_WIDTH) {
    const cut = cutOf(rest);
    lines += `${rest.slice(0, cut).trimEnd()}\n`;
    rest = rest.slice(cut).trimStart();
  }
  return lines + rest;
}

function cutOf(text: string): number {
  const space = text.lastIndexOf(" ", TEXT_COPY_LINE_WIDTH);
  if (space > TEXT_COPY_LINE_WIDTH / 2) return space;
  // A cut between the two halves of a character would lose that character.
  return splitsPair(text, TEXT_COPY_LINE_WIDTH) ? TEXT_COPY_LINE_WIDTH - 1 : TEXT_COPY_LINE_WIDTH;
}
