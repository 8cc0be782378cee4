// What the Word and PowerPoint readers share: the scan of running text, its limit and its errors.
import { raisedNumber, symbolOf, withSymbols } from "./characters.ts";
import { formulaText } from "./formulas.ts";
import { decodeXmlEntities, upToLastTag } from "./xml.ts";

export const NO_TEXT_PARTS = "No supported Office XML text entries were found.";
export const NO_TEXT = "Office XML text entries contained no extractable text.";

/**
 * A page or slide can be a scan or a picture of a table. Without a word about it, a reader would take it for
 * empty, and a Word file's next page would take its number.
 */
export const PICTURE = "[picture]";

const MAX_WORD_TEXT_CHARS = 4_000_000;

export function checkTextLength(length: number): void {
  if (length > MAX_WORD_TEXT_CHARS) {
    throw new Error("The text of the file exceeds the limit for a text copy.");
  }
}

/** A text element's text, or a tag that lays text out. A closing tag's name begins with "/". */
type TextEvent = { text: string } | { tag: string; attributes: string };

/**
 * What isn't read: what tracked changes delete, text at the place it was moved from, the format before a
 * change, a drawing's form for older programs, and how a Japanese word is pronounced.
 */
const SKIPPED = /^\/?(?:del|moveFrom|[rp]PrChange|Fallback|rt)$/;

/** How a run of text is shown, by its own properties and its styles. Each can be switched off again. */
type RunFormat = { strike?: boolean; dstrike?: boolean; vanish?: boolean; raised?: boolean };
type Styles = ReadonlyMap<string | undefined, { format: RunFormat }>;

/** A value may hold a ">", but no "<": a quote without its end is searched for only up to there. */
const TAG =
  /<(\/?)(?:\w+:)?(t|p|r|[pr]Style|rPr|vertAlign|d?strike|vanish|br|cr|p?tab|sym|pic|imagedata|tr|tc|fld|oMath|gridSpan|noBreakHyphen|lastRenderedPageBreak|pageBreakBefore|(?:footnote|endnote|comment)Reference|del|moveFrom|[rp]PrChange|Fallback|rt)\b(?!:)([^<>"']*(?:(?:"[^"<]*"|'[^'<]*')[^<>"']*)*)>/g;

/** The text and the layout tags of a part, in document order and in one pass. */
export function* scanRunningText(xml: string, styles: Styles = new Map()): Generator<TextEvent> {
  const tagged = upToLastTag(xml);
  // Matched apart from its start tag, so that an unclosed element does not undo that tag's match.
  const content = /([^<]*)<\/(?:\w+:)?t>/y;
  let skipped = 0;
  let formulaEnd = 0;
  let paragraph: RunFormat = {};
  let run: RunFormat = {};
  let isMarked = false;
  /** Text that was struck through by hand stands between two marks, as in "Pay ~~99~~ 79". */
  const strikeMark = ({ strike = false, dstrike = false }: RunFormat) => {
    const isStruck = strike || dstrike;
    const mark = isStruck === isMarked ? "" : "~~";
    isMarked = isStruck;
    return mark;
  };
  for (const found of tagged.matchAll(TAG)) {
    if (found.index < formulaEnd) continue;
    const [whole, slash, name = "", attributes = ""] = found;
    const tag = `${slash}${name}`;
    const isEmpty = attributes.endsWith("/");
    if (SKIPPED.test(tag) && !isEmpty) skipped = Math.max(0, skipped + (slash ? -1 : 1));
    if (skipped > 0) continue;
    const start = found.index + whole.length;
    if (name === "r") {
      run = { ...paragraph };
    } else if (tag === "pStyle") {
      paragraph = styles.get(valueIn(attributes))?.format ?? {};
    } else if (tag === "rStyle") {
      Object.assign(run, styles.get(valueIn(attributes))?.format);
    } else if (name === "sym") {
      yield { text: symbolIn(attributes) };
    } else if (name === "oMath") {
      if (slash || isEmpty) continue;
      const end = tagged.indexOf("oMath>", start);
      formulaEnd = end < 0 ? tagged.length : end;
      const formula = tagged.slice(start, formulaEnd);
      // Word marks a page's beginning inside the first thing on it.
      const pageMark = "lastRenderedPageBreak";
      if (formula.includes(pageMark)) yield { tag: pageMark, attributes: "" };
      yield { text: strikeMark(formatIn(formula)) + formulaText(formula) };
    } else if (name === "t") {
      if (slash || isEmpty || run.vanish || /^\S/.test(attributes)) continue;
      content.lastIndex = start;
      const text = decodeXmlEntities(content.exec(tagged)?.[1] ?? "");
      if (text) yield { text: strikeMark(run) + (run.raised ? raisedNumber : withSymbols)(text) };
    } else if (!applyFormat(run, tag, attributes)) {
      if (name === "p") {
        paragraph = {};
        if (isMarked) yield { text: strikeMark({}) };
      }
      yield { tag, attributes };
    }
  }
  if (isMarked) yield { text: strikeMark({}) };
}

/** What the properties in a style or a formula say. */
export function formatIn(xml: string): RunFormat {
  const format: RunFormat = {};
  for (const [, slash, name, attributes = ""] of xml.matchAll(TAG)) {
    applyFormat(format, `${slash}${name}`, attributes);
  }
  return format;
}

/** Returns false for a tag that is no such property. */
function applyFormat(format: RunFormat, tag: string, attributes: string): boolean {
  if (tag === "strike" || tag === "dstrike" || tag === "vanish") {
    format[tag] = !/^(?:0|false|off)$/.test(valueIn(attributes));
  } else if (tag === "vertAlign") {
    format.raised = valueIn(attributes) === "superscript";
  } else if (tag === "rPr") {
    // PowerPoint's are attributes.
    if (/\bbaseline="[1-9]/.test(attributes)) format.raised = true;
    if (/\bstrike="(?:sng|dbl)Strike"/.test(attributes)) format.strike = true;
  } else return false;
  return true;
}

export const valueIn = (attributes: string): string =>
  decodeXmlEntities(/\bval=(["'])(.*?)\1/.exec(attributes)?.[2] ?? "");

/** As in `w:font="Wingdings" w:char="F0FE"`. */
function symbolIn(attributes: string): string {
  const [, font = ""] = /\bfont="([^"]*)"/.exec(attributes) ?? [];
  const [, code = ""] = /\bchar="(?:F0|00)?([\dA-F]{2})"/i.exec(attributes) ?? [];
  return symbolOf(font, code);
}
