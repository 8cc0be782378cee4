// A PowerPoint file's slides in the order they are shown, each with its speaker notes.
import { posix } from "node:path";
import {
  compareEntryName,
  type OfficePackage,
  openOfficePackage,
  relationshipTargets,
  titleOf,
} from "./package.ts";
import { checkTextLength, NO_TEXT, NO_TEXT_PARTS, scanRunningText } from "./running-text.ts";
import { xmlStartTagAttributes } from "./xml.ts";

export const SLIDE_PART = /^ppt\/slides\/slide\d+\.xml$/;

export type SlideText = { text: string; notes: string };
export type SlideDeck = { title: string | undefined; slides: SlideText[] };

export function extractSlides(bytes: Uint8Array): SlideDeck {
  const file = openOfficePackage(bytes);
  const order = slideOrder(file);
  if (order.length === 0) throw new Error(NO_TEXT_PARTS);
  // A file can name one part any number of times, so each is read once.
  const linesOf = oncePerPart((path) => slideLines(file.read(path)));
  const slideAt = oncePerPart((path): SlideText => {
    const text = linesOf(path);
    const notesPath = notesPartOf(file, path);
    return { text, notes: notesPath ? linesOf(notesPath) : "" };
  });
  let total = 0;
  const slides = order.map((path) => {
    const slide = slideAt(path);
    total += slide.text.length + slide.notes.length;
    checkTextLength(total);
    return slide;
  });
  if (total === 0) throw new Error(NO_TEXT);
  return { title: titleOf(file), slides };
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

/** Found through the slide's relationships: the numbers in the two file names need not agree. */
function notesPartOf(file: OfficePackage, slidePath: string): string | undefined {
  const { dir, base } = posix.parse(slidePath);
  const targets = relationshipTargets(file.read(posix.join(dir, "_rels", `${base}.rels`)), dir);
  return targets
    .values()
    .find((path) => /^ppt\/notesSlides\/[^/]+\.xml$/.test(path) && file.has(path));
}

/** The text of a slide or of its notes, one paragraph a line. */
function slideLines(xml: string): string {
  const lines: string[] = [];
  let line = "";
  for (const event of scanRunningText(xml)) {
    if ("text" in event) line += event.text;
    else if (event.tag === "br") line += "\n";
    else if (event.tag === "/p") {
      lines.push(line.trim());
      line = "";
    }
  }
  return [...lines, line.trim()].filter(Boolean).join("\n");
}

function oncePerPart<Value>(read: (path: string) => Value): (path: string) => Value {
  const known = new Map<string, Value>();
  return (path) => {
    if (!known.has(path)) known.set(path, read(path));
    return known.get(path) as Value;
  };
}
