// Documents for tests: a few that LibreOffice saved, and makers of minimal ones.
import { readFileSync } from "node:fs";
import { mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { makeZip } from "@ombrelay/foundation/zip/testing/make-zip";

type Fixture = "lease.docx" | "lease.pdf" | "season.pptx" | "harvest.xlsx";

export const fixturePath = (name: Fixture): string => join(import.meta.dirname, "fixtures", name);

export const fixture = (name: Fixture): Buffer => readFileSync(fixturePath(name));

/** The "chat-attachments" folder, not made yet, of an inbox that is removed after the test. */
export async function attachmentsFolder(t: TestContext): Promise<string> {
  const inbox = await realpath(await mkdtemp(join(tmpdir(), "inbox-")));
  t.after(() => rm(inbox, { recursive: true, force: true }));
  return join(inbox, "chat-attachments");
}

export const makeOfficeFile = (parts: Record<string, string>): Buffer =>
  makeZip(Object.entries(parts).map(([name, data]) => ({ name, data })));

/** A workbook with one sheet for each piece of worksheet XML; `parts` adds or replaces parts. */
export const makeWorkbook = (sheets: string[], parts: Record<string, string> = {}): Buffer =>
  makeOfficeFile({
    "xl/workbook.xml": "<sheet/>".repeat(sheets.length),
    ...Object.fromEntries(sheets.map((xml, at) => [`xl/worksheets/sheet${at + 1}.xml`, xml])),
    ...parts,
  });

/** Text for a page of `makePdf`, in a Japanese font that the PDF doesn't embed. */
export const inJapanese = (text: string): string =>
  `) Tj /F2 10 Tf <${Buffer.from(text, "utf16le").swap16().toString("hex")}> Tj /F1 10 Tf (`;

/** Text for a page of `makePdf` that only the "ActualText" of its one glyph tells. */
export const asActualText = (text: string): string =>
  `) Tj /Span << /ActualText (${text}) >> BDC (${inJapanese("\0")}) Tj EMC (`;

const JAPANESE_FONT = `<< /Type /Font /Subtype /Type0 /BaseFont /Mincho /Encoding /UniJIS-UTF16-H
  /DescendantFonts [<< /Type /Font /Subtype /CIDFontType0 /BaseFont /Mincho
  /CIDSystemInfo << /Registry (Adobe) /Ordering (Japan1) /Supplement 6 >> >>] >>`;

/** In this font "A" to "C" are the first Hebrew letters. */
const HEBREW_FONT = `<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica
  /Encoding << /Differences [65 /afii57664 /afii57665 /afii57666] >> >>`;

/** As TeX and others make them: each letter is a drawing, here an empty one. */
const FONT_WITHOUT_ASCENT = `<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [0.001 0 0 0.001 0 0]
  /FirstChar 52 /LastChar 78 /Widths [${"700 ".repeat(27)}] /CharProcs << >> /Resources << >>
  /Encoding << /Differences [52 /four /five 78 /N] >> >>`;

/** What reports draw after "Page 1 of" once they know it. A page's content places it with "/Total Do". */
const TOTAL = "BT /F1 10 Tf (9) Tj ET";

/** A PDF with one short line of ASCII text on each page. Every page gets the annotations. */
export function makePdf(pages: string[], annotations: string[] = [], form = ""): Buffer {
  const kids = pages.map((_, at) => `${4 + 2 * at} 0 R`).join(" ");
  const objects = [
    `<< /Type /Catalog /Pages 2 0 R /AcroForm << ${form} >> >>`,
    `<< /Type /Pages /Kids [${kids}] /Count ${pages.length} /MediaBox [0 0 2000 800] >>`,
    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    ...pages.flatMap((text, at) => {
      const content = `BT /F1 10 Tf 10 700 Td (${text}) Tj ET`;
      return [
        `<< /Type /Page /Parent 2 0 R /Resources << /Font << /F1 3 0 R /F2 ${JAPANESE_FONT} /F3 ${HEBREW_FONT} /F4 << /Type /Font /Subtype /Type1 /BaseFont /ZapfDingbats >> /F5 ${FONT_WITHOUT_ASCENT} >> /XObject << /Total ${4 + 2 * pages.length} 0 R >> >> /Contents ${5 + 2 * at} 0 R /Annots [${annotations.join(" ")}] >>`,
        `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
      ];
    }),
    `<< /Subtype /Form /BBox [0 0 99 99] /Resources << /Font << /F1 3 0 R >> >> /Length ${TOTAL.length} >>\nstream\n${TOTAL}\nendstream`,
  ];
  const body = objects.map((object, at) => `${at + 1} 0 obj\n${object}\nendobj\n`).join("");
  return Buffer.from(`%PDF-1.4\n${body}trailer\n<< /Root 1 0 R >>\n%%EOF\n`);
}
