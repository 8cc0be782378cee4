// What a Word file's own styles say of text. A comparison of two versions often has a style for what was
// deleted, and strikes it through nowhere else.
import { xmlAttributes, xmlBlockSpans } from "./xml.ts";

/** Returns what puts the tags that matter here in the place of each reference to a style with them. */
export function createWordStyles(styles: string): (xml: string) => string {
  const formats = new Map<string | undefined, string>();
  for (const { attributes, inner } of xmlBlockSpans(styles, "style")) {
    const format = inner.match(/<w:(?:d?strike|vanish|numPr)\b[^>]*>/g);
    if (format) formats.set(xmlAttributes(attributes).get("w:styleId"), format.join(""));
  }
  if (formats.size === 0) return (xml) => xml;
  return (xml) =>
    xml.replace(/<w:[pr]Style w:val="([^"]*)"\/>/g, (tag, id) => formats.get(id) ?? tag);
}
