// What a mail program shows of an HTML body. Each pattern stops at the next angle bracket, so none
// searches the same text twice.
import { replaceEach } from "../replace-each.ts";

const ENTITIES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    nbsp: " ",
    amp: "&",
    lt: "<",
    gt: ">",
    quot: '"',
    apos: "'",
    auml: "ä",
    Auml: "Ä",
    ouml: "ö",
    Ouml: "Ö",
    aring: "å",
    Aring: "Å",
    uuml: "ü",
    Uuml: "Ü",
    aelig: "æ",
    AElig: "Æ",
    oslash: "ø",
    Oslash: "Ø",
    eacute: "é",
    Eacute: "É",
    egrave: "è",
    agrave: "à",
    euro: "€",
    ndash: "–",
    mdash: "—",
    hellip: "…",
    lsquo: "‘",
    rsquo: "’",
    ldquo: "“",
    rdquo: "”",
    copy: "©",
  }),
);

const LINE_BREAK = /<(?:br|\/(?:p|div|tr|li|h[1-6]|table))\b[^<>]*>/gi;
/** Without a gap, the numbers of neighbouring cells would read as one. */
const CELL_END = /<\/t[dh]\b[^<>]*>/gi;
const TAG = /<[^<>]*>/g;
const REFERENCE = /&(?:#x([\da-f]{1,6})|#(\d{1,7})|([a-z]{2,6}));/gi;

export function htmlText(html: string): string {
  const shown = ["head", "style", "script"].reduce(dropBlocks, html);
  const laidOut = replaceEach(replaceEach(shown, LINE_BREAK, "\n"), CELL_END, "\t");
  const text = replaceEach(laidOut, TAG, "");
  return replaceEach(text, REFERENCE, decodeReference);
}

/** An unclosed block runs to the end: nothing after it is text that a reader would see. */
const dropBlocks = (html: string, tagName: string): string =>
  replaceEach(html, new RegExp(`<${tagName}\\b.*?(?:</${tagName}\\s*>|$)`, "gis"), "");

function decodeReference(written: string, hex?: string, decimal?: string, name?: string): string {
  if (name) return ENTITIES.get(name) ?? written;
  const code = Number(decimal ?? `0x${hex}`);
  return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : written;
}
