// An Excel workbook as its sheets. When a change here alters what a copy says, raise `EXCEL_READER`.
import { paragraphsOf } from "../office/drawings.ts";
import {
  type OfficePackage,
  openOfficePackage,
  partsNamedBy,
  relationshipTargets,
} from "../office/package.ts";
import {
  firstXmlAttribute,
  firstXmlText,
  xmlAttributes,
  xmlBlockSpans,
  xmlStartTagAttributes,
} from "../office/xml.ts";
import { referenceOf } from "./cell-places.ts";
import { parseCellFormats, parseStruckStyles } from "./cell-styles.ts";
import { parseSharedStrings, sharedStringText, type WorkbookTables } from "./cell-values.ts";
import { hiddenParts } from "./hidden-parts.ts";
import { readSheet, type SheetContent } from "./sheet.ts";

const MAX_WORKBOOK_SHEETS = 100;
/** More than Excel can write within the XML limits: only a file made to be slow reaches it. */
const MAX_WORKBOOK_CELLS = 4_000_000;
/** Excel allows 31. A file may hold megabytes there, and the name goes into the model's line. */
const MAX_SHEET_NAME_CHARS = 200;

/** A comment, which Excel may call a note, or a text box that begins at the cell. */
export type CellComment = { cell: string; text: string };
export type SheetText = SheetContent & {
  name: string;
  comments: CellComment[];
  /** What a look at the workbook doesn't show, as in "sheet" or "rows 3-7". */
  hidden: string[];
};

/** Of a sheet that held macros in Excel 95. Later versions keep its name alone. */
const NO_PART = "";

type WorkbookSheet = { name: string; path: string; isHidden: boolean };

export function extractWorkbook(bytes: Uint8Array, maxCells = MAX_WORKBOOK_CELLS): SheetText[] {
  const file = openOfficePackage(bytes);
  const workbookXml = file.read("xl/workbook.xml");
  if (!workbookXml) throw new Error("XLSX workbook.xml was not found.");
  const sheets = parseWorkbookSheets(workbookXml, file.read("xl/_rels/workbook.xml.rels"));
  const isSet = (name: string, attribute: string) =>
    /^(?:1|true)$/.test(firstXmlAttribute(workbookXml, name, attribute) ?? "");
  const styles = file.read("xl/styles.xml");
  const tables: WorkbookTables = {
    sharedStrings: parseSharedStrings(file.read("xl/sharedStrings.xml")),
    formats: parseCellFormats(styles),
    struckStyles: parseStruckStyles(styles),
    date1904: isSet("workbookPr", "date1904"),
    calculatesOnLoad: isSet("calcPr", "fullCalcOnLoad"),
  };
  const budget = { cells: maxCells };
  const readPaths = new Set<string>();
  return sheets.map((sheet) => {
    const xml = worksheetXml(file, sheet, readPaths);
    return {
      name: sheet.name,
      ...readSheet(xml, tables, budget),
      comments: [...commentsOn(file, sheet), ...textBoxesOn(file, sheet)],
      hidden: [...(sheet.isHidden ? ["sheet"] : []), ...hiddenParts(xml)],
    };
  });
}

function textBoxesOn(file: OfficePackage, { path }: WorkbookSheet): CellComment[] {
  const part = partsNamedBy(file, path).find((name) => /\/drawings\/drawing\d*\.xml$/.test(name));
  const drawings = part ? file.read(part).split(/<\/(?:\w+:)?\w+Anchor>/) : [];
  return drawings.flatMap((xml) => {
    const text = paragraphsOf(xml).join("\n");
    const [column, row] = ["col", "row"].map((name) => Number(firstXmlText(xml, name) ?? 0) + 1);
    return text ? { cell: referenceOf({ row: row!, column: column! }), text } : [];
  });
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
  return tags.map((tag, at) => {
    const id = tag.get("r:id") ?? tag.get("id");
    return {
      name: tag.get("name")?.slice(0, MAX_SHEET_NAME_CHARS) ?? `Sheet${at + 1}`,
      isHidden: /hidden/i.test(tag.get("state") ?? ""),
      path: id === "" ? NO_PART : (targets.get(id ?? "") ?? `xl/worksheets/sheet${at + 1}.xml`),
    };
  });
}

function worksheetXml(file: OfficePackage, sheet: WorkbookSheet, readPaths: Set<string>): string {
  const { name, path } = sheet;
  // Charts, and the dialogs and macros of old versions, have tabs of their own, but no table.
  if (path === NO_PART || /^xl\/(?:chart|dialog|macro)sheets\//.test(path)) return "";
  // Reading one worksheet for each of many names would multiply every cell.
  if (readPaths.has(path)) throw new Error(`Worksheet ${path} is named by more than one sheet.`);
  readPaths.add(path);
  const xml = path.startsWith("xl/worksheets/") && path.endsWith(".xml") ? file.read(path) : "";
  if (!xml) throw new Error(`Worksheet ${name} was not found in the file.`);
  return xml;
}
