// An Excel workbook as its sheets. When a change here alters what a copy says, raise `EXCEL_READER`.
import {
  type OfficePackage,
  openOfficePackage,
  partsNamedBy,
  relationshipTargets,
} from "../office/package.ts";
import {
  firstXmlAttribute,
  xmlAttributes,
  xmlBlockSpans,
  xmlStartTagAttributes,
} from "../office/xml.ts";
import { WORKBOOK_LIMITS } from "../office/zip.ts";
import { parseSharedStrings, sharedStringText, type WorkbookTables } from "./cell-values.ts";
import { parseXlsxDateFormats } from "./date-formats.ts";
import { readSheet, type SheetContent } from "./sheet.ts";

const MAX_WORKBOOK_SHEETS = 100;
/** More than Excel can write within the XML limits: only a file made to be slow reaches it. */
const MAX_WORKBOOK_CELLS = 4_000_000;
/** Excel allows 31. A file may hold megabytes there, and the name goes into the model's line. */
const MAX_SHEET_NAME_CHARS = 200;

/** What members wrote beside a cell. Excel calls some of them notes. */
export type CellComment = { cell: string; text: string };
export type SheetText = SheetContent & { name: string; comments: CellComment[] };

type WorkbookSheet = { name: string; path: string };

export function extractWorkbook(bytes: Uint8Array, maxCells = MAX_WORKBOOK_CELLS): SheetText[] {
  const file = openOfficePackage(bytes, WORKBOOK_LIMITS);
  const workbookXml = file.read("xl/workbook.xml");
  if (!workbookXml) throw new Error("XLSX workbook.xml was not found.");
  const sheets = parseWorkbookSheets(workbookXml, file.read("xl/_rels/workbook.xml.rels"));
  const date1904 = firstXmlAttribute(workbookXml, "workbookPr", "date1904");
  const tables: WorkbookTables = {
    sharedStrings: parseSharedStrings(file.read("xl/sharedStrings.xml")),
    dateFormats: parseXlsxDateFormats(file.read("xl/styles.xml")),
    date1904: date1904 === "1" || date1904 === "true",
  };
  const budget = { cells: maxCells };
  const readPaths = new Set<string>();
  return sheets.map((sheet) => ({
    name: sheet.name,
    ...readSheet(worksheetXml(file, sheet, readPaths), tables, budget),
    comments: commentsOn(file, sheet),
  }));
}

function commentsOn(file: OfficePackage, { path }: WorkbookSheet): CellComment[] {
  const part = partsNamedBy(file, path).find((name) => /\/comments?\d*\.xml$/.test(name));
  const comments = Array.from(xmlBlockSpans(part ? file.read(part) : "", "comment"), (comment) => ({
    cell: xmlAttributes(comment.attributes).get("ref") ?? "",
    text: sharedStringText(comment.inner),
  }));
  return comments.filter(({ text }) => text);
}

function parseWorkbookSheets(workbookXml: string, relsXml: string): WorkbookSheet[] {
  const targets = relationshipTargets(relsXml, "xl");
  const tags = [...xmlStartTagAttributes(workbookXml, "sheet").take(MAX_WORKBOOK_SHEETS + 1)];
  if (tags.length === 0) throw new Error("XLSX workbook contained no sheets.");
  if (tags.length > MAX_WORKBOOK_SHEETS) {
    throw new Error(
      `XLSX workbook has more than ${MAX_WORKBOOK_SHEETS} sheets, too large to convert.`,
    );
  }
  return tags.map((tag, at) => ({
    name: tag.get("name")?.slice(0, MAX_SHEET_NAME_CHARS) ?? `Sheet${at + 1}`,
    path: targets.get(tag.get("r:id") ?? tag.get("id") ?? "") ?? `xl/worksheets/sheet${at + 1}.xml`,
  }));
}

function worksheetXml(file: OfficePackage, sheet: WorkbookSheet, readPaths: Set<string>): string {
  const { name, path } = sheet;
  // A chart sheet has a tab of its own, but no cells.
  if (path.startsWith("xl/chartsheets/")) return "";
  // Reading one worksheet for each of many names would multiply every cell.
  if (readPaths.has(path)) throw new Error(`Worksheet ${path} is named by more than one sheet.`);
  readPaths.add(path);
  const xml = path.startsWith("xl/worksheets/") && path.endsWith(".xml") ? file.read(path) : "";
  if (!xml) throw new Error(`Worksheet ${name} was not found in the file.`);
  return xml;
}
