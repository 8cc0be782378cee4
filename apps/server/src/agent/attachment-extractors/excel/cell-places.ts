// Where each cell of a worksheet lies. A cell without a reference follows the cell before it in its
// row, and a row without a number follows the row before it (ECMA-376).
import { xmlAttributes, xmlStartTags } from "../office/xml.ts";

const MAX_SHEET_ROWS = 1_048_576;
const MAX_SHEET_COLUMNS = 16_384;
const LETTER_A = 65;
const DIGIT_0 = 48;

export type CellPlace = { row: number; column: number };

/**
 * Returns a function to call for each cell in file order, with the cell's offset in the XML and its
 * `r` attribute. That function returns undefined for a cell that has no place.
 */
export function createCellLocator(sheetXml: string) {
  const rowTags = xmlStartTags(sheetXml, "row");
  let nextRow = rowTags.next().value;
  let row = 0;
  let column = 0;
  return (offset: number, reference: string | undefined): CellPlace | undefined => {
    for (; nextRow && nextRow.offset < offset; nextRow = rowTags.next().value) {
      row = Number.parseInt(xmlAttributes(nextRow.attributes).get("r") ?? "", 10) || row + 1;
      column = 0;
    }
    if (reference === undefined) {
      if (row === 0) return undefined;
      column += 1;
    } else {
      if (!/^[A-Z]+\d+$/.test(reference)) return undefined;
      ({ row, column } = placeOf(reference));
    }
    // Only a damaged file has such a cell, and placing it would mean gigabytes of empty grid.
    if (row < 1 || row > MAX_SHEET_ROWS || column > MAX_SHEET_COLUMNS) {
      throw new Error("A cell lies outside the largest sheet Excel has (XFD1048576).");
    }
    return { row, column };
  };
}

export const referenceOf = ({ row, column }: CellPlace): string => columnLetters(column) + row;

/** `reference` is capitals followed by digits. */
function placeOf(reference: string): CellPlace {
  let [row, column] = [0, 0];
  for (let at = 0; at < reference.length; at++) {
    const code = reference.charCodeAt(at);
    if (code >= LETTER_A) column = column * 26 + code - LETTER_A + 1;
    else row = row * 10 + code - DIGIT_0;
  }
  return { row, column };
}

export function columnLetters(column: number): string {
  if (column === 0) return "";
  const before = columnLetters(Math.floor((column - 1) / 26));
  return before + String.fromCharCode(65 + ((column - 1) % 26));
}
