// Makes the plain-text copy of an attached file, which the agent reads in place of its bytes, or
// reuses the one that is there. The Office and mail readers hold the calling thread while they work.
import { createRecent } from "@ombrelay/foundation/values/recent";
import { extractWorkbook } from "../excel/workbook.ts";
import { readEmlMessage } from "../mail/eml.ts";
import { readOutlookMessage } from "../mail/outlook.ts";
import { extractSlides } from "../office/slides.ts";
import { extractWordPages } from "../office/word.ts";
import { createPdfReader, type PdfReader } from "../pdf/pdf-reader.ts";
import { writeInPlace } from "../write-in-place.ts";
import { type ExcelLayout, excelLayout, sheetsIn } from "./excel-layout.ts";
import { type ExcelCopy, findExcelCopy, findTextCopy, type TextCopy } from "./find-copy.ts";
import { type CopyKind, MAX_SOURCE_BYTES } from "./kinds.ts";
import {
  excelCopyDirectoryFor,
  excelHeaderIn,
  makeFolderInInbox,
  textCopyPathFor,
} from "./places.ts";
import {
  copyText,
  hasPdfText,
  isTextCopy,
  type Layout,
  MAIL_BODY_CHARS,
  mailLayout,
  pdfLayout,
  slidesLayout,
  wordLayout,
} from "./text-layout.ts";
import { ScannedPdfError, type Unreadable, unreadable, unreadableBecause } from "./unreadable.ts";

const MAX_UNREADABLE_WORKBOOKS = 64;

/** `filename` is what the copy's first line shows; `directory` is a folder of an inbox. */
type Source = { bytes: Uint8Array; filename: string; directory: string };
type TextKind = Exclude<CopyKind, "xlsx">;

type NoCopy = { ok: false } & Unreadable;
export type TextCopyResult = ({ ok: true } & TextCopy) | NoCopy;
export type ExcelCopyResult = ({ ok: true } & ExcelCopy) | NoCopy;

export type TextCopies = ReturnType<typeof createTextCopies>;

/** Neither operation throws: every failure becomes one of the reasons in `unreadable.ts`. */
export function createTextCopies({ pdfReader = createPdfReader() } = {}) {
  const unreadableWorkbooks = createRecent<NoCopy>(MAX_UNREADABLE_WORKBOOKS);

  return {
    async ensureTextCopy(source: Source & { kind: TextKind }): Promise<TextCopyResult> {
      const { kind, bytes, filename, directory } = source;
      const path = textCopyPathFor(directory, bytes);
      const found = await findTextCopy(path);
      if (found) return { ok: true, ...found };
      let layout: Layout;
      try {
        layout = await readAsText(kind, bytes, pdfReader);
      } catch (error) {
        return { ok: false, ...unreadableBecause(error, bytes, kind) };
      }
      try {
        await makeFolderInInbox(directory, directory);
        await writeInPlace(path, copyText(filename, layout), isTextCopy);
        return { ok: true, path, pages: layout.pages, estimated: layout.estimated };
      } catch (error) {
        return notWritten(error, kind);
      }
    },

    async ensureExcelTextCopy({ bytes, filename, directory }: Source): Promise<ExcelCopyResult> {
      const folder = excelCopyDirectoryFor(directory, bytes);
      const path = excelHeaderIn(folder);
      const found = await findExcelCopy(path);
      if (found) return { ok: true, ...found };
      const known = unreadableWorkbooks.get(folder);
      if (known) return known;
      let layout: ExcelLayout;
      try {
        layout = excelLayout(readAsSheets(bytes), filename, folder);
      } catch (error) {
        const result: NoCopy = { ok: false, ...unreadableBecause(error, bytes, "xlsx") };
        return unreadableWorkbooks.set(folder, result);
      }
      try {
        await makeFolderInInbox(directory, folder);
        await Promise.all(layout.files.map((file) => writeInPlace(file.path, file.chunks)));
        // The header comes last: a folder without one is no copy, and is made again.
        await writeInPlace(path, layout.header, (found) => sheetsIn(found) !== undefined);
        return { ok: true, path, sheets: layout.sheets };
      } catch (error) {
        return notWritten(error, "xlsx");
      }
    },
  };
}

/** A workbook's copy or a plain one, whichever the kind gets. */
export const ensureCopyOfKind = (copies: TextCopies, kind: CopyKind, source: Source) =>
  kind === "xlsx" ? copies.ensureExcelTextCopy(source) : copies.ensureTextCopy({ ...source, kind });

async function readAsText(kind: TextKind, bytes: Uint8Array, pdf: PdfReader): Promise<Layout> {
  checkSize(kind, bytes);
  switch (kind) {
    case "docx":
      return wordLayout(extractWordPages(bytes));
    case "pptx":
      return slidesLayout(extractSlides(bytes));
    case "msg":
      return mailLayout(readOutlookMessage(bytes, MAIL_BODY_CHARS), "an Outlook email");
    case "eml":
      return mailLayout(readEmlMessage(bytes, MAIL_BODY_CHARS), "an email");
    case "pdf": {
      const extraction = await pdf.extractPdfText(bytes);
      if (!hasPdfText(extraction)) throw new ScannedPdfError();
      return pdfLayout(extraction);
    }
  }
}

function readAsSheets(bytes: Uint8Array) {
  checkSize("xlsx", bytes);
  const sheets = extractWorkbook(bytes);
  if (sheets.some(({ rows, comments }) => rows > 0 || comments.length > 0)) return sheets;
  throw new Error("The workbook has no extractable text.");
}

function checkSize(kind: CopyKind, bytes: Uint8Array): void {
  if (bytes.length > MAX_SOURCE_BYTES[kind]) throw new Error("The file exceeds the size limit.");
}

/** The reason says nothing of a full disk or a planted link, so the log has to. */
function notWritten(error: unknown, kind: CopyKind): NoCopy {
  console.error("[ombrelay-server] could not write a text copy:", error);
  return { ok: false, ...unreadable("damaged", kind) };
}
