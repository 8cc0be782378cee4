// A Word file's body as pages, with its headers, footers, notes and comments apart.
import { groupedCount } from "@ombrelay/foundation/values/amounts";
import { cutAt } from "@ombrelay/foundation/values/cut";
import { drawingLines } from "./drawings.ts";
import { withFormFields } from "./form-fields.ts";
import { createLines } from "./lines.ts";
import { createNoteMarks, type NoteMarks } from "./note-marks.ts";
import { type OfficePackage, openOfficePackage, titleOf } from "./package.ts";
import {
  checkTextLength,
  NO_TEXT,
  NO_TEXT_PARTS,
  PICTURE,
  scanRunningText,
} from "./running-text.ts";
import { readWordStyles, stylesUsedIn, type WordStyles } from "./word-styles.ts";

export const ESTIMATED_PAGE_CHARS = 3000;
/** A longer average page means that the file marks only a few of its page breaks. */
const MAX_TRUSTED_PAGE_CHARS = 6000;
const MAX_NOTES_CHARS = 1_000_000;

/** Word on the web numbers this part, as in "word/document2.xml". */
export const WORD_BODY_PART = /^word\/document\d*\.xml$/;
export const WORD_NOTES_PART = /^word\/(?:header\d+|footer\d+|footnotes|endnotes|comments)\.xml$/;

const REMARKS = [
  {
    element: /<(?:\w+:)?(?:delText|ins)\b/,
    remark:
      "Tracked changes are shown as accepted: the text that they insert reads like any other, and the text that they delete is left out.",
  },
  {
    // A paragraph's mark can be hidden, too, so that its text runs on into the next paragraph.
    element: /<(?:\w+:)?vanish\b(?![^<>]*val="(?:0|false)")/,
    remark: "Text that is formatted as hidden, if there is any, is left out.",
  },
  {
    element: /<(?:\w+:)?numPr\b/,
    remark:
      "Numbers and bullets that Word itself puts before paragraphs, such as a clause's number, are left out.",
  },
];

export type WordPages = {
  title: string | undefined;
  pages: string[];
  notes: string;
  /** What the file shows otherwise than the text does. */
  remarks: string[];
  /** Whether the pages were cut here by length, and are not the file's own. */
  estimated: boolean;
};

export function extractWordPages(bytes: Uint8Array): WordPages {
  const file = openOfficePackage(bytes);
  const bodyPart = file.names.find((name) => WORD_BODY_PART.test(name));
  if (!bodyPart) throw new Error(NO_TEXT_PARTS);
  const styles = readWordStyles(file.read("word/styles.xml"));
  const xml = file.read(bodyPart);
  const marks = createNoteMarks();
  const { pages, marked } = scanParagraphs(xml, marks, styles);
  const paragraphs = pages.flat();
  const total = paragraphs.reduce((sum, paragraph) => sum + paragraph.length + 1, 0);
  checkTextLength(total);
  const notes = notesOf(file, marks, styles);
  if (!notes && paragraphs.every((text) => !text.replaceAll(PICTURE, "").trim())) {
    throw new Error(NO_TEXT);
  }
  const described = [xml, ...Array.from(stylesUsedIn(xml, styles), (style) => style.xml)];
  const estimated = !marked || total / pages.length > MAX_TRUSTED_PAGE_CHARS;
  return {
    pages: (estimated ? cutIntoPages(paragraphs) : pages).map((page) => page.join("\n")),
    notes,
    title: titleOf(file),
    remarks: REMARKS.filter(({ element }) => described.some((one) => element.test(one))).map(
      ({ remark }) => remark,
    ),
    estimated,
  };
}

/** The paragraphs of each page by the file's own marks, and whether a mark closed any page. */
function scanParagraphs(xml: string, marks: NoteMarks, styles: WordStyles) {
  const pages: string[][] = [];
  const lines = createLines();
  let text = "";
  const endParagraph = () => {
    const paragraph = text.replace(/(?<![ \t])[ \t]+\n/g, "\n").trim();
    lines.add(paragraph);
    text = "";
  };
  for (const event of scanRunningText(withFormFields(xml), styles)) {
    if ("text" in event) text += event.text;
    else if (isPageMark(event.tag, event.attributes)) {
      endParagraph();
      // Word writes a rendered mark after each explicit break, which must not make an empty page.
      const page = lines.take();
      if (page.length > 0) pages.push(page);
    } else if (event.tag === "p" || event.tag === "/p") endParagraph();
    else if (event.tag === "tab" || event.tag === "ptab") text += "\t";
    else if (event.tag === "noBreakHyphen") text += "-";
    else if (event.tag === "pic" || event.tag === "imagedata") text += PICTURE;
    else if (event.tag === "br" || event.tag === "cr") text += "\n";
    else {
      text += marks.at(event.tag, event.attributes);
      lines.pass(event.tag, event.attributes);
    }
  }
  endParagraph();
  const marked = pages.length > 0;
  const last = lines.take();
  return { pages: last.length > 0 ? [...pages, last] : pages, marked };
}

function isPageMark(tag: string, attributes: string): boolean {
  if (tag === "br") return attributes.includes('w:type="page"');
  if (tag === "pageBreakBefore") return !/w:val="(?:0|false)"/.test(attributes);
  return tag === "lastRenderedPageBreak";
}

/** A page ends with the paragraph that fills it; no paragraph is split. */
function cutIntoPages(paragraphs: string[]): string[][] {
  const pages: string[][] = [[]];
  let fill = 0;
  for (const paragraph of paragraphs) {
    if (fill >= ESTIMATED_PAGE_CHARS) {
      pages.push([]);
      fill = 0;
    }
    pages.at(-1)!.push(paragraph);
    fill += paragraph.length + 1;
  }
  return pages;
}

/**
 * One comment, note, header, footer, chart or diagram a line. A header that is repeated for even pages
 * counts once.
 */
function notesOf(file: OfficePackage, marks: NoteMarks, styles: WordStyles): string {
  const lineOf = (xml: string) => {
    const before = marks.before(xml);
    const text = scanParagraphs(xml, marks, styles).pages.flat().join(" ");
    const line = text.replaceAll(PICTURE, "").replace(/\s+/g, " ").trim();
    return line && before !== undefined ? before + line : "";
  };
  const parts = file.names
    .filter((name) => WORD_NOTES_PART.test(name))
    .map((name) => {
      const notes = file.read(name).split(/<\/(?:\w+:)?(?:comment|footnote|endnote)>/);
      return notes.map(lineOf).filter(Boolean).join("\n");
    });
  const drawings = file.names.flatMap((name) => drawingLines(file, name));
  const text = [...new Set([...parts, ...drawings].filter(Boolean))].join("\n");
  if (text.length <= MAX_NOTES_CHARS) return text;
  return `${cutAt(text, MAX_NOTES_CHARS)}\n(These notes were cut at ${groupedCount(MAX_NOTES_CHARS)} characters.)`;
}
