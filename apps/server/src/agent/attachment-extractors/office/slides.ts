// A PowerPoint file's slides in the order they are shown, each with its speaker notes.
import { drawingLines, paragraphsOf } from "./drawings.ts";
import { createLines } from "./lines.ts";
import {
  compareEntryName,
  type OfficePackage,
  openOfficePackage,
  partsNamedBy,
  relationshipTargets,
  titleOf,
} from "./package.ts";
import {
  checkTextLength,
  NO_TEXT,
  NO_TEXT_PARTS,
  PICTURE,
  scanRunningText,
} from "./running-text.ts";
import { firstXmlAttribute, firstXmlText, xmlBlockSpans, xmlStartTagAttributes } from "./xml.ts";

export const SLIDE_PART = /^ppt\/slides\/slide\d+\.xml$/;

export type SlideText = { text: string; notes: string };
export type SlideDeck = { title: string | undefined; slides: SlideText[] };

export function extractSlides(bytes: Uint8Array): SlideDeck {
  const file = openOfficePackage(bytes);
  const order = slideOrder(file);
  if (order.length === 0 && !file.has("ppt/presentation.xml")) throw new Error(NO_TEXT_PARTS);
  // A file can name one part any number of times, so each is read once.
  const linesOf = oncePerPart((path) => slideLines(file.read(path)));
  const notesOf = oncePerPart((path) => slideLines(file.read(path), { isNotesPage: true }));
  const slideAt = oncePerPart((path): SlideText => {
    const named = partsNamedBy(file, path);
    const drawings = named.flatMap((part) => drawingLines(file, part));
    const notes = named.find((part) => /^ppt\/notesSlides\/[^/]+\.xml$/.test(part));
    const comments = named.flatMap((part) => commentLines(file, part));
    const isHidden = firstXmlAttribute(file.read(path), "sld", "show") === "0";
    const hidden = isHidden ? "(This slide is hidden in the show.)" : "";
    const text = [hidden, linesOf(path), ...drawings, ...comments].filter(Boolean).join("\n");
    return { text, notes: notes ? notesOf(notes) : "" };
  });
  let total = 0;
  const slides = order.map((path) => {
    const slide = slideAt(path);
    total += slide.text.length + slide.notes.length;
    checkTextLength(total);
    return slide;
  });
  if (slides.every(({ text, notes }) => !notes && (!text || text === PICTURE))) {
    throw new Error(NO_TEXT);
  }
  return { title: titleOf(file), slides };
}

/** Newer files lay a comment and its replies out like text on a slide. */
function commentLines(file: OfficePackage, part: string): string[] {
  if (!part.startsWith("ppt/comments/")) return [];
  return Array.from(xmlBlockSpans(file.read(part), "cm"), ({ inner }) => {
    return `[comment] ${firstXmlText(inner, "text") ?? paragraphsOf(inner).join("; ")}`;
  });
}

/** The presentation's own order; without one, the slide parts by their numbers. */
function slideOrder(file: OfficePackage): string[] {
  const targets = relationshipTargets(file.read("ppt/_rels/presentation.xml.rels"), "ppt");
  const listed = [...xmlStartTagAttributes(file.read("ppt/presentation.xml"), "sldId")]
    .map((slide) => targets.get(slide.get("r:id") ?? "") ?? "")
    .filter((path) => path.endsWith(".xml") && file.has(path));
  if (listed.length > 0) return listed;
  return file.names.filter((name) => SLIDE_PART.test(name)).sort(compareEntryName);
}

/** A notes page shows the slide's number, also where nobody wrote a note. */
function slideLines(xml: string, { isNotesPage = false } = {}): string {
  const lines = createLines();
  let paragraph = "";
  let isNumber = false;
  let picture = "";
  for (const event of scanRunningText(xml)) {
    if ("text" in event) paragraph += isNumber ? "" : event.text;
    else if (event.tag === "fld") isNumber = isNotesPage && event.attributes.includes("slidenum");
    else if (event.tag === "/fld") isNumber = false;
    else if (event.tag === "br") paragraph += "\n";
    else if (event.tag === "pic") picture = PICTURE;
    else if (event.tag === "/p") {
      lines.add(paragraph.trim());
      paragraph = "";
    } else lines.pass(event.tag, event.attributes);
  }
  lines.add(paragraph.trim());
  // Once, since a slide may have a dozen icons.
  return [...lines.take(), ...(picture && !isNotesPage ? [picture] : [])].join("\n");
}

function oncePerPart<Value>(read: (path: string) => Value): (path: string) => Value {
  const known = new Map<string, Value>();
  return (path) => {
    if (!known.has(path)) known.set(path, read(path));
    return known.get(path) as Value;
  };
}
