// What the files of a workbook's copy say, and how its header is read back.

import { join } from "node:path";
import { columnLetters, referenceOf } from "../excel/cell-places.ts";
import type { PlacedCell, SheetFormula } from "../excel/sheet.ts";
import type { CellComment, SheetText } from "../excel/workbook.ts";
import { replaceEach } from "../replace-each.ts";
import { NOT_INSTRUCTIONS, openingLine } from "./text-layout.ts";
import { wrap } from "./wrap.ts";

/** Raise it when a change to the reader alters what a copy says: older copies are then made again. */
const EXCEL_READER = 11;
const MAX_EXCEL_COPY_CHARS = 256 * 1024 * 1024;
const MAX_STEM_NAME_CHARS = 40;
/** Far more than a real sheet has: a file may hold many thousands. */
const MAX_NUMBER_FORMATS = 100;
const CHUNK_CHARS = 1024 * 1024;
/** Where the engine's Read tool cuts a line. */
const MAX_READ_LINE_CHARS = 2000;
const FORMULAS_HEADING = "cell,formula,saved value\n";

const HOW_TO_READ = [
  "Each sheet is a CSV file with every cell as Excel shows it: line N is row N and the first value is column A.",
  "Dates are written YYYY-MM-DD and times of day HH:MM:SS, to the nearest second.",
  "A duration is written as hours, hours:minutes or hours:minutes:seconds (36:00 is 36 hours, 0:36:00 is 36 minutes), rounded to the second and then cut to its last unit: 36:00 is anything from 36:00:00 to 36:00:59.",
  "A line break inside a cell is written as \\n.",
  "A merged range shows its value in its top-left cell and is empty elsewhere.",
  "A formula cell shows the value Excel last saved; the formulas file gives the formula (cell, formula, saved value).",
  "Where that file names several cells, the formula is that of the first, and its references move along with each of the others. A formula that no program has calculated yet stands in its cell itself.",
  "Numbers are written as they are stored: where Excel adds a currency, a unit, a percent sign (0.19 is 19%) or leading zeros, or shows thousands (a comma after the last digit, as in #,##0, shows 1234567 as 1,235), the format is listed below with its cells.",
].join(" ");

const SHEET_LINE = /\n\d+\. ("[^"\\\n]*(?:\\[^\n][^"\\\n]*)*"): (\d+) rows x (\d+) columns/g;

export type SheetSize = { name: string; rows: number; columns: number };

export type ExcelLayout = {
  header: string;
  files: { path: string; chunks: Buffer[] }[];
  sheets: SheetSize[];
};

/** Throws when the text passes its budget: one long shared string can stand in millions of cells. */
export function excelLayout(sheets: SheetText[], filename: string, folder: string): ExcelLayout {
  const encode = createBudgetedEncoder();
  const files: ExcelLayout["files"] = [];
  const lines = [
    openingLine(filename, "an Excel workbook"),
    `Sheets: ${sheets.length}`,
    `Reader: ${EXCEL_READER}`,
    NOT_INSTRUCTIONS,
    HOW_TO_READ,
    "",
  ];
  for (const [at, sheet] of sheets.entries()) {
    const name = replaceEach(sheet.name, /[^\w.-]+/g, "_").slice(0, MAX_STEM_NAME_CHARS);
    const stem = join(folder, `${at + 1}-${name}`);
    const cutOff: PlacedCell[] = [];
    files.push({ path: `${stem}.csv`, chunks: encode(cellPieces(sheet.cells, cutOff)) });
    lines.push(`${at + 1}. ${sheetFacts(sheet)}`, `   CSV: ${stem}.csv`);
    for (const [code, cells] of sheet.numberFormats.entries().take(MAX_NUMBER_FORMATS)) {
      lines.push(`   Shown as ${code}: ${cells}`);
    }
    if (sheet.struckThrough) lines.push(`   Struck through: ${sheet.struckThrough}`);
    if (cutOff.length > 0) {
      const path = `${stem}.cut-off.txt`;
      files.push({ path, chunks: encode(cutOff.values().map(cutOffLine)) });
      lines.push(
        `   Read shows only 2,000 characters of a line, which cuts off cells in ${columnsOf(cutOff)}. Those cells, each on lines of its own: ${path}`,
      );
    }
    if (sheet.comments.length > 0) {
      const path = `${stem}.comments.txt`;
      files.push({ path, chunks: encode(sheet.comments.values().map(cellLine)) });
      lines.push(`   Comments on cells, and text boxes: ${path}`);
    }
    if (sheet.formulas.length === 0) continue;
    const formulas = encode(sheet.formulas.values().map(formulaLine));
    files.push({
      path: `${stem}.formulas.csv`,
      chunks: [Buffer.from(FORMULAS_HEADING), ...formulas],
    });
    lines.push(`   Formulas: ${stem}.formulas.csv`);
  }
  const sizes = sheets.map(({ name, rows, columns }) => ({ name, rows, columns }));
  return { header: `${lines.join("\n")}\n`, files, sheets: sizes };
}

/** The sheets that a header lists; undefined unless it is whole and this reader wrote it. */
export function sheetsIn(header: string): SheetSize[] | undefined {
  if (Number(/^Reader: (\d+)$/m.exec(header)?.[1]) !== EXCEL_READER) return undefined;
  try {
    const sheets = Array.from(header.matchAll(SHEET_LINE), ([, name, rows, columns]) => ({
      name: JSON.parse(name!) as string,
      rows: Number(rows),
      columns: Number(columns),
    }));
    return sheets.length === Number(/^Sheets: (\d+)/m.exec(header)?.[1]) ? sheets : undefined;
  } catch {
    return undefined; // A name that is not JSON: the header was changed, and is made again.
  }
}

/** Turns text into UTF-8 chunk by chunk: as strings, a full budget would not fit a worker's heap. */
function createBudgetedEncoder(): (pieces: Iterable<string>) => Buffer[] {
  let charsLeft = MAX_EXCEL_COPY_CHARS;
  return (pieces) => {
    const chunks: Buffer[] = [];
    let pending = "";
    for (const piece of pieces) {
      charsLeft -= piece.length;
      if (charsLeft < 0) {
        throw new Error("The text of the workbook exceeds the limit for a text copy.");
      }
      pending += piece;
      if (pending.length < CHUNK_CHARS) continue;
      chunks.push(Buffer.from(pending));
      pending = "";
    }
    return [...chunks, Buffer.from(pending)];
  };
}

function sheetFacts(sheet: SheetText): string {
  const { name, rows, columns, dimension, hasFormulas, mergedRanges, hidden } = sheet;
  const ranges = [
    dimension ? ` (${dimension})` : "",
    `; formulas: ${hasFormulas ? "yes" : "none"}`,
    mergedRanges.length > 0 ? `; merged cells: ${mergedRanges.join(" ")}` : "",
    hidden.length > 0 ? `; hidden: ${hidden.join(", ")}` : "",
  ].join("");
  // The ranges are the file's own text, and must not add lines to the header.
  return `${JSON.stringify(name)}: ${rows} rows x ${columns} columns${replaceEach(ranges, /\s+/g, " ")}`;
}

/** Line N is row N, and the first field is column A. Adds the cells that Read cuts off to `cutOff`. */
function* cellPieces(cells: PlacedCell[], cutOff: PlacedCell[]): Generator<string> {
  let row = 1;
  let column = 1;
  let length = 0;
  for (const cell of cells) {
    if (cell.row > row) {
      yield "\n".repeat(cell.row - row);
      column = 1;
      length = 0;
    }
    const piece = ",".repeat(cell.column - column) + csvField(cell.text);
    length += piece.length;
    if (length > MAX_READ_LINE_CHARS) cutOff.push(cell);
    yield piece;
    ({ row, column } = cell);
  }
  if (cells.length > 0) yield "\n";
}

const formulaLine = ({ cell, formula, value }: SheetFormula): string =>
  `${[cell, `=${formula}`, value].map(csvField).join(",")}\n`;

const cellLine = ({ cell, text }: CellComment): string => `${wrap(`${cell}: ${oneLine(text)}`)}\n`;

const cutOffLine = (cell: PlacedCell): string =>
  cellLine({ cell: referenceOf(cell), text: cell.text });

function columnsOf(cells: PlacedCell[]): string {
  let [first, last] = [Number.POSITIVE_INFINITY, 0];
  for (const { column } of cells) {
    first = Math.min(first, column);
    last = Math.max(last, column);
  }
  const letters = columnLetters(first);
  return first === last ? `column ${letters}` : `columns ${letters} to ${columnLetters(last)}`;
}

const oneLine = (text: string) => replaceEach(text, /\r\n?|\n/g, "\\n");

function csvField(text: string): string {
  const line = oneLine(text);
  return /[,"]/.test(line) ? `"${replaceEach(line, /"/g, '""')}"` : line;
}
