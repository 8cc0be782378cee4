// What cell styles do to their cells: show a number as a date, add something to it, or strike it through.

import { firstXmlSpan, xmlBlockSpans, xmlStartTagAttributes } from "../office/xml.ts";
import { replaceEach } from "../replace-each.ts";

export type DurationFormat = {
  shows: "duration";
  hourDigits: number;
  minutes: boolean;
  seconds: boolean;
};
export type DateFormat = { shows: "date" | "time" } | DurationFormat;
/** `code` adds a currency, a unit, a percent sign or leading zeros, as in "0.00 €", or shows thousands. */
export type CellFormat = DateFormat | { shows: "number"; code: string };

/** Of the formats that a style names by number alone (ECMA-376 §18.8.30), those that matter here. */
const BUILTIN_NUMBER_FORMATS: ReadonlyMap<string, string> = new Map([
  ["9", "0%"],
  ["10", "0.00%"],
  ["14", "mm-dd-yy"],
  ["15", "d-mmm-yy"],
  ["16", "d-mmm"],
  ["17", "mmm-yy"],
  ["18", "h:mm AM/PM"],
  ["19", "h:mm:ss AM/PM"],
  ["20", "h:mm"],
  ["21", "h:mm:ss"],
  ["22", "m/d/yy h:mm"],
  ["32", "h:mm"],
  ["33", "h:mm:ss"],
  ["45", "mm:ss"],
  ["46", "[h]:mm:ss"],
  ["47", "mmss.0"],
]);

const BRACKETED = /\[[^[\]]*\]/g;
const ELAPSED_UNIT = /\[(h+|m+|s+)\]/i;
/** A file may write a million h's, which every cell would then be padded to. */
const MAX_HOUR_DIGITS = 4;

/** The format of each cell style by its index. Each format code is read once. */
export function parseCellFormats(stylesXml: string): (CellFormat | undefined)[] {
  const formats = new Map<string, CellFormat | undefined>();
  // The formats of tables and conditions follow the cells', and Excel numbers them in another way.
  const [ofCells = ""] = stylesXml.split(/<(?:\w+:)?dxfs\b/, 1);
  for (const custom of xmlStartTagAttributes(ofCells, "numFmt")) {
    const id = custom.get("numFmtId");
    const code = custom.get("formatCode");
    if (id && code) formats.set(id, cellFormatOf(code));
  }
  const styles = xmlStartTagAttributes(firstXmlSpan(stylesXml, "cellXfs")?.inner ?? "", "xf");
  return Array.from(styles, (style) => {
    const id = style.get("numFmtId") ?? "0";
    if (!formats.has(id)) formats.set(id, cellFormatOf(builtinNumberFormat(id)));
    return formats.get(id);
  });
}

export function parseStruckStyles(stylesXml: string): Set<number> {
  const fonts = Array.from(
    xmlBlockSpans(firstXmlSpan(stylesXml, "fonts")?.inner ?? "", "font"),
    ({ inner }) => /<(?:\w+:)?strike(?! val="(?:0|false)")\b/.test(inner),
  );
  const styles = xmlStartTagAttributes(firstXmlSpan(stylesXml, "cellXfs")?.inner ?? "", "xf");
  const struck = Array.from(styles, (style) => fonts[Number(style.get("fontId"))]);
  return new Set(struck.flatMap((isStruck, at) => (isStruck ? [at] : [])));
}

function builtinNumberFormat(id: string): string {
  const number = Number(id);
  // Each East Asian edition writes these dates in its own way.
  const isLocalDate = (number >= 27 && number <= 36) || (number >= 50 && number <= 58);
  return BUILTIN_NUMBER_FORMATS.get(id) ?? (isLocalDate ? "yyyy-mm-dd" : "");
}

export function cellFormatOf(format: string): CellFormat | undefined {
  const codes = formatCodes(format);
  if (!/[dmyhs]/i.test(codes)) return numberFormatOf(format, codes);
  const unit = ELAPSED_UNIT.exec(codes)?.[1];
  if (!unit) {
    // An "m" is a minute beside an hour or a second, and a month anywhere else.
    const isTime = !/[dy]|mmm/i.test(codes) && /[hs]/i.test(codes);
    return { shows: isTime ? "time" : "date" };
  }
  const countsHours = /^h/i.test(unit);
  const shown = replaceEach(codes, BRACKETED, "");
  // Elapsed minutes or seconds get all three units, so that 36:00 never means 36 minutes.
  const seconds = !countsHours || /s/i.test(shown);
  return {
    shows: "duration",
    hourDigits: countsHours ? Math.min(unit.length, MAX_HOUR_DIGITS) : 1,
    minutes: seconds || /m/i.test(shown),
    seconds,
  };
}

/** Each comma that ends a format's digits divides the number by 1,000, as in "#,##0,". */
const SHOWS_THOUSANDS = /[\d#?],+(?![\d#?,])/;
/** A file may hold megabytes there, and the code goes into the copy's header. */
const MAX_CODE_CHARS = 200;

/** Undefined for a format that shows only the number's digits and separators. */
function numberFormatOf(format: string, codes: string): CellFormat | undefined {
  const code = format
    .slice(0, MAX_CODE_CHARS)
    .replace(/\[\$([^\]-]*)[^\]]*\]|[_*].|\\(.)/gs, (found, currency = "", escaped = " ") =>
      found.startsWith("[") ? currency : escaped,
    )
    .replace(/\s+/g, " ")
    .trim();
  const addsText = /[^\s\d#?.,;:()/E+@-]/i.test(code.replace(/\[[^\]]*\]|general|"/gi, ""));
  const isShown = addsText || code.startsWith("00") || SHOWS_THOUSANDS.test(codes);
  return isShown ? { shows: "number", code } : undefined;
}

/** A format without its literal text, padding, colours, conditions and locale marks. */
function formatCodes(format: string): string {
  const codes = replaceEach(format, /"[^"]*"|[\\_*]./gs, "");
  return replaceEach(codes, BRACKETED, (section) => (ELAPSED_UNIT.test(section) ? section : ""));
}
