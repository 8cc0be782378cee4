// The text that a cell shows. No formula is computed, and only date and time formats are applied.
import { scanRunningText } from "../office/running-text.ts";
import {
  collapseSpace,
  decodeXmlEntities,
  firstXmlText,
  stripTags,
  xmlBlockSpans,
  xmlStartTags,
  xmlText,
} from "../office/xml.ts";
import { replaceEach } from "../replace-each.ts";
import type { CellFormat } from "./cell-styles.ts";
import { dateOfSerial } from "./serial-dates.ts";

/** Excel shows no more, but stores 19.99 as "19.989999999999998". An id from another program is whole. */
const SHOWN_DIGITS = 15;
const FRACTION = /[.e]/i;

/** What all the sheets of a workbook look their values up in. */
export type WorkbookTables = {
  sharedStrings: string[];
  formats: (CellFormat | undefined)[];
  /** The cell styles that strike their text through. */
  struckStyles: ReadonlySet<number>;
  date1904: boolean;
  /** Written by a program that calculates no formulas: it saves none of their values, or 0 for each. */
  calculatesOnLoad: boolean;
};

/** A cell's `r`, `s` and `t`. */
export type CellAttributes = Record<"reference" | "style" | "type", string | undefined>;

export const parseSharedStrings = (xml: string): string[] =>
  Array.from(xmlBlockSpans(xml, "si"), (item) => sharedStringText(item.inner));

/** The text of a string's runs on one line. */
export function sharedStringText(item: string): string {
  // How Japanese words are pronounced stands after them, and no cell shows it.
  const xml = item.slice(0, xmlStartTags(item, "rPh").next().value?.offset);
  let text = "";
  if (xml.includes('"superscript"') || xml.includes("strike")) {
    for (const event of scanRunningText(xml)) text += "text" in event ? event.text : "";
  } else {
    // Faster, and a workbook may have a million of them.
    for (const run of xmlBlockSpans(xml, "t")) text += decodeXmlEntities(stripTags(run.inner, ""));
  }
  return collapseSpace(unescaped(text)) || xmlText(xml);
}

/**
 * Excel writes a character that XML can't hold by its code: a Windows line end begins with "_x000D_". Some
 * databases fill their texts up with NULs, and a file that holds one isn't read as text.
 */
const unescaped = (text: string): string =>
  text.includes("_x")
    ? replaceEach(text, /_x([\dA-F]{4})_/gi, (_, code) =>
        code === "0000" ? "" : String.fromCharCode(Number(`0x${code}`)),
      )
    : text;

/** Empty for a cell that shows nothing. */
export function displayedCellValue(
  attributes: CellAttributes,
  content: string,
  tables: WorkbookTables,
  format: CellFormat | undefined,
): string {
  const type = attributes.type || "n";
  if (type === "inlineStr") return sharedStringText(content);
  const raw = firstXmlText(content, "v");
  if (raw === undefined) return "";
  if (type === "s") return tables.sharedStrings[Number.parseInt(raw, 10)] ?? "";
  if (type === "b") return raw === "1" ? "TRUE" : "FALSE";
  if (type === "str") return unescaped(raw);
  return type === "n" ? shownNumber(raw, tables.date1904, format) : raw;
}

export function shownNumber(
  raw: string,
  date1904: boolean,
  format: CellFormat | undefined,
): string {
  const number = Number(raw);
  if (raw === "" || !Number.isFinite(number)) return raw;
  if (!format || format.shows === "number") {
    const isLongFraction = raw.length > SHOWN_DIGITS && FRACTION.test(raw);
    return isLongFraction ? String(Number(number.toPrecision(SHOWN_DIGITS))) : raw;
  }
  return dateOfSerial(number, date1904, format) ?? raw;
}
