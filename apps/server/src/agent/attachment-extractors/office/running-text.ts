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
const RAISED = /\bval="superscript"|\bbaseline="[1-9]/;
const STRUCK = /\bstrike="(?:sng|dbl)Strike"/;
const SWITCHED_OFF = /\bval="(?:0|false)"/;
const STRUCK_FORMULA = /<(?:\w+:)?d?strike\b(?![^<>]*val="(?:0|false)")/;

/** The text and the layout tags of a part, in document order and in one pass. */
export function* scanRunningText(xml: string): Generator<TextEvent> {
  const tagged = upToLastTag(xml);
  const tags =
    /<(\/?)(?:\w+:)?(t|p|r|rPr|vertAlign|d?strike|vanish|br|cr|p?tab|sym|pic|imagedata|tr|tc|fld|oMath|gridSpan|noBreakHyphen|lastRenderedPageBreak|pageBreakBefore|(?:footnote|endnote|comment)Reference|del|moveFrom|[rp]PrChange|Fallback|rt)\b(?!:)([^>]*)>/g;
  // Matched apart from its start tag, so that an unclosed element does not undo that tag's match.
  const content = /([^<]*)<\/(?:\w+:)?t>/y;
  let skipped = 0;
  let formulaEnd = 0;
  let isRaised = false;
  let isStruck = false;
  let isHidden = false;
  let isMarked = false;
  /** Text that was struck through by hand stands between two marks, as in "Pay ~~99~~ 79". */
  const strikeMark = (isNow: boolean) => {
    const mark = isNow === isMarked ? "" : "~~";
    isMarked = isNow;
    return mark;
  };
  for (const found of tagged.matchAll(tags)) {
    if (found.index < formulaEnd) continue;
    const [whole, slash, name, attributes = ""] = found;
    const tag = `${slash}${name}`;
    if (SKIPPED.test(tag) && !attributes.endsWith("/")) {
      skipped = Math.max(0, skipped + (slash ? -1 : 1));
    }
    if (skipped > 0) continue;
    if (name === "r") {
      isRaised = isStruck = isHidden = false;
    } else if (name === "rPr" || name === "vertAlign") {
      isRaised ||= RAISED.test(attributes);
      isStruck ||= STRUCK.test(attributes);
    } else if (name === "strike" || name === "dstrike") {
      // The first of the two can take back what the text's style says.
      isStruck = !SWITCHED_OFF.test(attributes) || (name === "dstrike" && isStruck);
    } else if (name === "vanish") {
      isHidden = !SWITCHED_OFF.test(attributes);
    } else if (name === "sym") {
      yield { text: symbolIn(attributes) };
    } else if (name === "oMath") {
      if (slash || attributes.endsWith("/")) continue;
      const start = found.index + whole.length;
      const end = tagged.indexOf("oMath>", start);
      formulaEnd = end < 0 ? tagged.length : end;
      const formula = tagged.slice(start, formulaEnd);
      // Word marks a page's beginning inside the first thing on it.
      const pageMark = "lastRenderedPageBreak";
      if (formula.includes(pageMark)) yield { tag: pageMark, attributes: "" };
      yield { text: strikeMark(STRUCK_FORMULA.test(formula)) + formulaText(formula) };
    } else if (name !== "t") {
      if (name === "p" && isMarked) yield { text: strikeMark(false) };
      yield { tag, attributes };
    }
    if (tag !== "t" || isHidden || /^\S|\/$/.test(attributes)) continue;
    content.lastIndex = found.index + whole.length;
    const text = decodeXmlEntities(content.exec(tagged)?.[1] ?? "");
    if (text)
      yield { text: strikeMark(isStruck) + (isRaised ? raisedNumber(text) : withSymbols(text)) };
  }
  if (isMarked) yield { text: strikeMark(false) };
}

/** As in `w:font="Wingdings" w:char="F0FE"`. */
function symbolIn(attributes: string): string {
  const [, font = ""] = /\bfont="([^"]*)"/.exec(attributes) ?? [];
  const [, code = ""] = /\bchar="(?:F0|00)?([\dA-F]{2})"/i.exec(attributes) ?? [];
  return symbolOf(font, code);
}
