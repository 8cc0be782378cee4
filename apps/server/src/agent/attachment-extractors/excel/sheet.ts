// One worksheet's cells and formulas. No grid is built: two cells far apart cost two cells.
import {
  firstXmlAttribute,
  firstXmlSpan,
  xmlAttributes,
  xmlBlockSpans,
  xmlStartTagAttributes,
  xmlText,
} from "../office/xml.ts";
import { type CellPlace, createCellLocator, referenceOf } from "./cell-places.ts";
import { createCellRanges } from "./cell-ranges.ts";
import { type CellAttributes, displayedCellValue, type WorkbookTables } from "./cell-values.ts";

export type PlacedCell = CellPlace & { text: string };

/**
 * `formula` has no leading "="; `value` is what the cell showed when the file was saved. A formula that
 * was filled down a column names all its cells, and is that of the first.
 */
export type SheetFormula = { cell: string; formula: string; value: string };

export type SheetContent = {
  /** The last row and the highest column that hold text. */
  rows: number;
  columns: number;
  /** The range that the sheet declares, or empty. */
  dimension: string;
  mergedRanges: string[];
  /** The cells with text, by row and then column, never two at one place. */
  cells: PlacedCell[];
  formulas: SheetFormula[];
  /** True also when cells only share a formula, and `formulas` has no text for them. */
  hasFormulas: boolean;
  /** The ranges of each number format that adds something to the digits. */
  numberFormats: Map<string, string>;
  /** The cells whose text is struck through, as in "A5:A6 C5"; undefined when there are none. */
  struckThrough: string | undefined;
};

/** `budget.cells` is how many cell elements the workbook may still have; this sheet's are taken off. */
export function readSheet(
  xml: string,
  tables: WorkbookTables,
  budget: { cells: number },
): SheetContent {
  const locate = createCellLocator(xml);
  const placed: PlacedCell[] = [];
  const formulas: SheetFormula[] = [];
  const sharing = createCellRanges();
  const sharedBy: { formula: SheetFormula; key: string }[] = [];
  const numberFormats = createCellRanges();
  const struck = createCellRanges();
  let hasFormulas = false;
  let count = 0;
  for (const cell of xmlBlockSpans(xml, "c")) {
    count += 1;
    if (count > budget.cells) {
      throw new Error("XLSX workbook has too many cells, too large to convert.");
    }
    const attributes = cellAttributes(cell.attributes);
    const { reference } = attributes;
    const place = locate(cell.offset, reference);
    const style = Number.parseInt(attributes.style ?? "", 10);
    const format = tables.formats[style];
    const value = displayedCellValue(attributes, cell.inner, tables, format);
    const element = firstXmlSpan(cell.inner, "f");
    const formula = element && xmlText(element.inner);
    const isCalculated = value
      ? value !== "0" || !tables.calculatesOnLoad
      : attributes.type === "str";
    const text = formula && !isCalculated ? `=${formula}` : value;
    if (place && text) {
      placed.push(cellAt(place, text));
      struck.add(place, tables.struckStyles.has(style) ? "struck" : undefined);
      const isNumber = (attributes.type || "n") === "n";
      if (isNumber) numberFormats.add(place, format?.shows === "number" ? format.code : undefined);
    }
    const key = element && /\bsi="(\d+)"/.exec(element.attributes)?.[1];
    if (place) sharing.add(place, key);
    if (!element) continue;
    hasFormulas = true;
    const name = reference ?? (place ? referenceOf(place) : `cell_${count}`);
    if (!formula) continue;
    formulas.push({ cell: name, formula, value });
    if (place && key) sharedBy.push({ formula: formulas.at(-1)!, key });
  }
  const ranges = sharing.texts();
  for (const { formula, key } of sharedBy) formula.cell = ranges.get(key) ?? formula.cell;
  budget.cells -= count;
  const cells = inGridOrder(placed);
  const merged = Array.from(xmlStartTagAttributes(xml, "mergeCell"), (tag) => tag.get("ref") ?? "");
  return {
    rows: cells.at(-1)?.row ?? 0,
    columns: cells.reduce((highest, cell) => Math.max(highest, cell.column), 0),
    dimension: firstXmlAttribute(xml, "dimension", "ref") ?? "",
    mergedRanges: merged.filter(Boolean),
    cells,
    formulas,
    hasFormulas,
    numberFormats: numberFormats.texts(),
    struckThrough: struck.texts().get("struck"),
  };
}

/** A function of its own, so that it is optimised early: in the loop it took a fifth of the time. */
const cellAt = ({ row, column }: CellPlace, text: string): PlacedCell => ({ row, column, text });

/** The attributes as Excel writes them. One match is several times faster than reading each. */
const USUAL_ATTRIBUTES = /^ r="(\w+)"(?: s="(\d+)")?(?: t="(\w+)")?$/;

function cellAttributes(text: string): CellAttributes {
  const usual = USUAL_ATTRIBUTES.exec(text);
  if (usual) return { reference: usual[1], style: usual[2], type: usual[3] };
  const all = xmlAttributes(text);
  return { reference: all.get("r"), style: all.get("s"), type: all.get("t") };
}

/** Of cells at one place the last in the file remains, as a grid would show the later write. */
function inGridOrder(cells: PlacedCell[]): PlacedCell[] {
  const compare = (a: CellPlace, b: CellPlace) => a.row - b.row || a.column - b.column;
  if (cells.every((cell, at) => at === 0 || compare(cells[at - 1]!, cell) < 0)) return cells;
  return cells.sort(compare).filter((cell, at) => {
    const next = cells[at + 1];
    return !next || compare(cell, next) !== 0;
  });
}
