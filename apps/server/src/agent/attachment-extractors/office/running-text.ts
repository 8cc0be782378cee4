// What the Word and PowerPoint readers share: the scan of running text, its limit and its errors.
import { decodeXmlEntities, upToLastTag } from "./xml.ts";

export const NO_TEXT_PARTS = "No supported Office XML text entries were found.";
export const NO_TEXT = "Office XML text entries contained no extractable text.";

const MAX_WORD_TEXT_CHARS = 4_000_000;

export function checkTextLength(length: number): void {
  if (length > MAX_WORD_TEXT_CHARS) {
    throw new Error("The text of the file exceeds the limit for a text copy.");
  }
}

/** A text element's text, or a tag that lays text out. A closing tag's name begins with "/". */
type TextEvent = { text: string } | { tag: string; attributes: string };

/**
 * What stands elsewhere in the file, too: text at the place it was moved from with tracked changes,
 * and a drawing's form for older programs.
 */
const REPEATED = /^\/?(?:moveFrom|Fallback)$/;

/** The text and the layout tags of a part, in document order and in one pass. */
export function* scanRunningText(xml: string): Generator<TextEvent> {
  const tagged = upToLastTag(xml);
  const tags =
    /<(\/?)(?:\w+:)?(t|p|br|cr|tab|tr|tc|fld|gridSpan|noBreakHyphen|lastRenderedPageBreak|pageBreakBefore|moveFrom|Fallback)\b(?!:)([^>]*)>/g;
  // Matched apart from its start tag, so that an unclosed element does not undo that tag's match.
  const content = /([^<]*)<\/(?:\w+:)?t>/y;
  let repeated = 0;
  for (const found of tagged.matchAll(tags)) {
    const [whole, slash, name, attributes = ""] = found;
    const tag = `${slash}${name}`;
    if (REPEATED.test(tag) && !attributes.endsWith("/")) {
      repeated = Math.max(0, repeated + (slash ? -1 : 1));
    }
    if (repeated > 0) continue;
    if (name !== "t") yield { tag, attributes };
    if (tag !== "t" || /^\S|\/$/.test(attributes)) continue;
    content.lastIndex = found.index + whole.length;
    const text = content.exec(tagged)?.[1];
    if (text) yield { text: decodeXmlEntities(text) };
  }
}
