// What a Word file's own styles say of text. A comparison of two versions often has a style for what was
// deleted, and strikes it through nowhere else.
import { xmlAttributes, xmlBlockSpans } from "./xml.ts";

const FORMATS = /<w:(d?strike|vanish|numPr)\b(?![^<>]*val="(?:0|false)")/g;

/** Returns what puts the tags that matter here in the place of each reference to a style with them. */
export function createWordStyles(styles: string): (xml: string) => string {
  const formats = new Map<string | undefined, string>();
  for (const { attributes, inner } of xmlBlockSpans(styles, "style")) {
    // Short, since a file can name one style a hundred thousand times.
    const tags = new Set(Array.from(inner.matchAll(FORMATS), ([, name]) => `<w:${name}/>`));
    const id = xmlAttributes(attributes).get("w:styleId");
    if (tags.size > 0) formats.set(id, [...tags].join(""));
  }
  if (formats.size === 0) return (xml) => xml;
  return (xml) =>
    xml.replace(/<w:[pr]Style w:val="([^"]*)"\/>/g, (tag, id) => formats.get(id) ?? tag);
}
