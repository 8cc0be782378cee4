// Turns a page's HTML into the text that a member would read on it. One pass without a tree, which
// stops at the cap, so a long page costs no more than its beginning. It runs no script and reads no
// style, and it is no sanitiser: its result is data for the model.
import { cutToBytes } from "@ombrelay/foundation/values/cut";
import { decodeHtmlEntities } from "../html-entities.ts";
import { after, afterNestedElement, afterRawElement, readTag, startsTag } from "./html-tags.ts";
import { createElements } from "./text-elements.ts";
import { createTextWriter } from "./text-writer.ts";

const RAW_SKIPPED: ReadonlySet<string> = new Set(
  "script style title textarea noscript template iframe noembed noframes xmp".split(" "),
);
const NESTED_SKIPPED: ReadonlySet<string> = new Set(
  "svg canvas object select audio video datalist".split(" "),
);

/** Text without any tag is taken in steps of about this length, so that the cap can stop it. */
const TEXT_STEP = 16_384;

const keepsAttributes = (name: string) => name === "a" || name === "img";

export function htmlToText(html: string, { maxBytes = Number.POSITIVE_INFINITY } = {}) {
  const writer = createTextWriter();
  const elements = createElements(writer);

  /** Each of the two returns the position after what it has read. */
  function readText(start: number): number {
    const end = textEnd(html, start);
    const text = html.slice(start, end);
    writer.add(text.includes("&") ? decodeHtmlEntities(text) : text);
    return end;
  }

  function readMarkup(start: number): number {
    if (startsTag(html, start)) {
      const tag = readTag(html, start, keepsAttributes);
      const hasContent = !tag.closing && !tag.selfClosing;
      if (hasContent && RAW_SKIPPED.has(tag.name)) return afterRawElement(html, tag);
      if (hasContent && NESTED_SKIPPED.has(tag.name)) return afterNestedElement(html, tag);
      elements.handle(tag);
      return tag.end;
    }
    if (html.startsWith("<!--", start)) return after(html, "-->", start + 4);
    if (html[start + 1] === "!" || html[start + 1] === "?") return after(html, ">", start + 2);
    writer.add("<");
    return start + 1;
  }

  let at = 0;
  while (at < html.length && writer.bytes <= maxBytes) {
    at = html[at] === "<" ? readMarkup(at) : readText(at);
  }
  elements.finish();
  const text = writer.text().trimEnd();
  if (Buffer.byteLength(text) > maxBytes)
    return { text: cutToBytes(text, maxBytes).trimEnd(), truncated: true };
  // Whitespace that passed the cap may have been dropped since, but the rest of the page is unread.
  return { text, truncated: at < html.length };
}

/** At the next "<" or, in a long text, before a space, where a cut changes nothing. */
function textEnd(html: string, start: number): number {
  const step = html.slice(start, start + TEXT_STEP);
  const tag = step.indexOf("<");
  if (tag !== -1) return start + tag;
  const stop = /[ <]|$/g;
  stop.lastIndex = start + step.length;
  return stop.exec(html)!.index;
}
