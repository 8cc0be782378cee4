// Scans of Office XML that build no tree. The text comes from anyone, so every scan is linear: none
// goes back over text that it has searched in vain. Element names match under any namespace prefix.
import { replaceEach } from "../replace-each.ts";

/** An element: the raw text of its start tag's attributes, and its raw content. */
export type XmlSpan = { attributes: string; inner: string; offset: number };

const ENTITIES: Record<string, string> = { lt: "<", gt: ">", amp: "&", quot: '"', apos: "'" };
const REFERENCE = /&(?:#(\d+)|#[xX]([\da-fA-F]+)|(lt|gt|amp|quot|apos));/g;
// The lookbehind keeps a failed match from being tried again at every character of a name.
const ATTRIBUTE = /(?<![\w:.-])([\w:.-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g;

/** Throws a `RangeError` for a reference beyond the last Unicode character. */
export function decodeXmlEntities(text: string): string {
  if (!text.includes("&")) return text;
  return replaceEach(text, REFERENCE, (_, decimal, hex, name) =>
    name ? ENTITIES[name]! : String.fromCodePoint(Number(decimal ?? `0x${hex}`)),
  );
}

/** In this much of a text every "<" has a ">" after it, so a search for one cannot fail. */
export const upToLastTag = (xml: string): string => xml.slice(0, xml.lastIndexOf(">") + 1);

export function stripTags(xml: string, replacement: string): string {
  if (!xml.includes("<")) return xml;
  const tagged = upToLastTag(xml);
  return replaceEach(tagged, /<[^>]+>/g, replacement) + xml.slice(tagged.length);
}

export const collapseSpace = (text: string): string => replaceEach(text, /\s+/g, " ").trim();

/** All the text of a piece of XML, on one line. */
export const xmlText = (xml: string): string =>
  collapseSpace(decodeXmlEntities(stripTags(xml, " ")));

export function xmlAttributes(text: string): Map<string, string> {
  const attributes = new Map<string, string>();
  // Not `matchAll`, which copies the pattern at each call: this runs for every cell of a workbook.
  ATTRIBUTE.lastIndex = 0;
  for (let found = ATTRIBUTE.exec(text); found; found = ATTRIBUTE.exec(text)) {
    attributes.set(found[1]!, decodeXmlEntities(found[2] ?? found[3]!));
  }
  return attributes;
}

/** The elements of a name, one at a time. They do not nest, and an unclosed one ends the scan. */
export function* xmlBlockSpans(xml: string, name: string): Generator<XmlSpan> {
  for (let span = nextSpan(xml, name, 0); span; span = nextSpan(xml, name, span.end)) yield span;
}

export const firstXmlSpan = (xml: string, name: string): XmlSpan | undefined =>
  nextSpan(xml, name, 0);

export function firstXmlText(xml: string, name: string): string | undefined {
  const span = firstXmlSpan(xml, name);
  return span && decodeXmlEntities(stripTags(span.inner, "")).trim();
}

/** The start tags of a name wherever they stand, with the raw text of their attributes. */
export function* xmlStartTags(xml: string, name: string) {
  for (let tag = nextStartTag(xml, name, 0); tag; tag = nextStartTag(xml, name, tag.end)) yield tag;
}

export function* xmlStartTagAttributes(xml: string, name: string): Generator<Map<string, string>> {
  for (const tag of xmlStartTags(xml, name)) yield xmlAttributes(tag.attributes);
}

/** An attribute of the first start tag of a name. */
export const firstXmlAttribute = (xml: string, name: string, attribute: string) =>
  xmlAttributes(nextStartTag(xml, name, 0)?.attributes ?? "").get(attribute);

function nextSpan(xml: string, name: string, from: number) {
  const tag = nextStartTag(xml, name, from);
  if (!tag) return undefined;
  const { attributes, offset, end } = tag;
  if (attributes.endsWith("/")) {
    return { attributes: attributes.slice(0, -1), inner: "", offset, end };
  }
  for (let at = xml.indexOf(name, end); at >= 0; at = xml.indexOf(name, at + 1)) {
    const nameEnd = at + name.length;
    const closing = xml[nameEnd] === ">" ? tagOffset(xml, at, "</") : -1;
    if (closing < 0) continue;
    return { attributes, inner: xml.slice(end, closing), offset, end: nameEnd + 1 };
  }
  return undefined;
}

function nextStartTag(xml: string, name: string, from: number) {
  for (let at = xml.indexOf(name, from); at >= 0; at = xml.indexOf(name, at + 1)) {
    const offset = tagOffset(xml, at, "<");
    const nameEnd = at + name.length;
    if (offset < 0 || continuesName(xml.charAt(nameEnd))) continue;
    const last = xml.indexOf(">", nameEnd);
    return last < 0 ? undefined : { attributes: xml.slice(nameEnd, last), offset, end: last + 1 };
  }
  return undefined;
}

/** The two usual characters are ruled out first, since a pattern is slow for every cell. */
const continuesName = (next: string) => next !== " " && next !== ">" && /\w/.test(next);

/** Where the tag begins whose name stands at `nameAt`, or -1 when `opening` does not precede it. */
function tagOffset(xml: string, nameAt: number, opening: "<" | "</"): number {
  let at = nameAt;
  if (xml[at - 1] === ":") {
    at -= 1;
    while (/[\w.-]/.test(xml.charAt(at - 1))) at -= 1;
    if (!/[A-Za-z_]/.test(xml.charAt(at))) return -1;
  }
  const offset = at - opening.length;
  return offset >= 0 && xml.startsWith(opening, offset) ? offset : -1;
}
