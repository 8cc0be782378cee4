// A short extract of a Word or PowerPoint file, part by part in the order of the parts' names.
import { compareEntryName, openOfficePackage } from "./package.ts";
import { NO_TEXT, NO_TEXT_PARTS } from "./running-text.ts";
import { SLIDE_PART } from "./slides.ts";
import { WORD_BODY_PART, WORD_NOTES_PART } from "./word.ts";
import { xmlText } from "./xml.ts";

const MAX_EXTRACTED_TEXT_CHARS = 24_000;

/**
 * Reads parts in name order until the budget is spent, so a long early part can leave no room for
 * later ones.
 */
export function extractOfficeText(kind: "docx" | "pptx" | "xlsx", bytes: Uint8Array): string {
  if (kind === "xlsx") {
    throw new Error("An Excel file is read as sheets, with extractWorkbook, not as text.");
  }
  const file = openOfficePackage(bytes);
  const names = file.names.filter((name) => relevantXmlEntry(kind, name)).sort(compareEntryName);
  if (names.length === 0) throw new Error(NO_TEXT_PARTS);
  const pieces: string[] = [];
  // Counts the parts' text but not their headings or the blank lines between them. The joined
  // pieces can therefore pass the limit, and the last slice cuts them back: a part that uses all
  // 24,000 loses as many characters at its end as its heading takes.
  let budget = MAX_EXTRACTED_TEXT_CHARS;
  for (const name of names) {
    if (budget <= 0) break;
    const text = xmlText(file.read(name)).slice(0, budget);
    if (text) pieces.push(`[${name}]\n${text}`);
    budget -= text.length;
  }
  if (pieces.length === 0) throw new Error(NO_TEXT);
  return pieces.join("\n\n").slice(0, MAX_EXTRACTED_TEXT_CHARS);
}

const relevantXmlEntry = (kind: "docx" | "pptx", name: string): boolean =>
  kind === "docx"
    ? WORD_BODY_PART.test(name) || WORD_NOTES_PART.test(name)
    : SLIDE_PART.test(name) || /^ppt\/notesSlides\/notesSlide\d+\.xml$/.test(name);
