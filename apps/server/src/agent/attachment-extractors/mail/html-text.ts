// What a mail program shows of an HTML body. Each pattern stops at the next angle bracket, so none
// searches the same text twice.
import { decodeHTML } from "entities/decode";
import { replaceEach } from "../replace-each.ts";

const LINE_BREAK = /<(?:br|\/(?:p|div|tr|li|d[dt]|h[1-6]|table|blockquote))\b[^<>]*>/gi;
/** Without a gap, the numbers of neighbouring cells would read as one. */
const CELL_END = /<\/t[dh]\b[^<>]*>/gi;
/** Ten to the power of six must not become 106, nor a price that was struck through count. */
const RAISED = /<sup\b[^<>]*>/gi;
const STRUCK = /<\/?(?:s|del|strike)\b[^<>]*>/gi;
/**
 * An unclosed one runs to the end: nothing after it is text that a reader would see. In mails written as XML, an
 * empty one may end with its own tag.
 */
const NEVER_SHOWN =
  /<!--(?:-?>|.*?(?:--!?>|$))|<(title|style|script|xml)\b(?![^<>]*\/>).*?(?:<\/\1\b[^<>]*>|$)/gis;
/** What begins after a text ends it: some mails have a first line without tags, and older ones leave end tags out. */
const UNENDED =
  /(?<=[^\s>]|<\/(?:a|b|em|font|i|ol|small|span|strong|u|ul)>)<(t[dh]|tr|li|d[dt]|p|div|h[1-6]|table|blockquote)\b[^<>]*>/gi;
const TAG = /<[^<>]*>/g;

export function htmlText(html: string): string {
  const shown = replaceEach(html, NEVER_SHOWN, "");
  const ended = replaceEach(shown, UNENDED, (_, next = "") =>
    /^t[dh]$/i.test(next) ? "\t" : "\n",
  );
  const laidOut = replaceEach(replaceEach(ended, LINE_BREAK, "\n"), CELL_END, "\t");
  const marked = replaceEach(replaceEach(laidOut, RAISED, "^"), STRUCK, "~~");
  return decodeHTML(replaceEach(marked, TAG, ""));
}
