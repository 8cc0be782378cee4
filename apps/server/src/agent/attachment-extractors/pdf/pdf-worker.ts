// The worker thread that reads one PDF. The library runs nowhere else, so it can always be stopped.
import { parentPort, workerData } from "node:worker_threads";
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { PDFDocumentProxy } from "unpdf/pdfjs";
import { clean, headerLine, listed } from "../mail/mail-text.ts";
import { createActualText } from "./actual-text.ts";
import type { PdfExtraction, PdfJob, PdfReply } from "./job.ts";
import { libraryFile } from "./library-files.ts";
import { readPageText } from "./page-text.ts";

/** A running header on a scan gives 10 to 40 characters a page, two sentences of prose some 160. */
const MIN_CHARS_PER_PAGE = 50;
/** What "[page N]" and the line feeds around it add to each page. */
const PAGE_MARK_CHARS = 10;
/** What a signature is called that only proves the time, and that no person gave. */
const TIME_STAMP = "ETSI.RFC3161";

parentPort?.postMessage(await replyTo(workerData));

async function replyTo(job: PdfJob): Promise<PdfReply> {
  let library: typeof import("unpdf/pdfjs");
  try {
    library = await import("unpdf/pdfjs");
  } catch (error) {
    return { failure: messageOf(error), engineUnavailable: true };
  }
  try {
    const cMapUrl = `${libraryFile("pdf-maps")}/`;
    const options = { useSystemFonts: false, disableFontFace: true, verbosity: 0, cMapUrl };
    // The document is released with this thread, which its host ends on the reply.
    const document = await library.getDocument({ data: job.bytes, ...options }).promise;
    return { extraction: await readPages(document, job) };
  } catch (error) {
    return { failure: messageOf(error), engineUnavailable: false };
  }
}

async function readPages(document: PDFDocumentProxy, job: PdfJob): Promise<PdfExtraction> {
  const { maxPages, maxChars } = job;
  const pageCount = document.numPages;
  if (pageCount > maxPages) {
    throw new Error(`PDF has ${pageCount} pages, above the ${maxPages} page limit.`);
  }
  const actualText = createActualText(document);
  const chunks: string[] = [];
  let count = 0;
  for (let number = 1; number <= pageCount; number++) {
    const page = await document.getPage(number);
    const chunk = `[page ${number}]\n${await readPageText(page, actualText)}`;
    count += chunk.length + 2;
    if (count > maxChars) {
      const limit = maxChars.toLocaleString("en-US");
      throw new Error(`The PDF's text is longer than ${limit} characters.`);
    }
    chunks.push(chunk);
  }
  const text = chunks.join("\n\n");
  const hasTextLayer =
    pageCount > 0 && text.length / pageCount - PAGE_MARK_CHARS >= MIN_CHARS_PER_PAGE;
  const signatures = await signaturesOf(document);
  return { pageCount, text, charCount: text.length, hasTextLayer, signatures };
}

type Signature = Record<"signerName" | "signingTime" | "subFilter", string | null>;

/** As in "Anna Berg (2026-03-04 10:22)". A page shows them as a picture, which is not read. */
async function signaturesOf(document: PDFDocumentProxy): Promise<string[]> {
  // A form that is damaged leaves the pages readable.
  const found = await document.getSignatures().catch(() => null);
  const signatures = ((found ?? []) as Signature[]).filter(
    ({ subFilter }) => subFilter !== TIME_STAMP,
  );
  const texts = signatures.map(({ signerName, signingTime }) => {
    const name = headerLine(clean(signerName ?? "")) ?? "somebody the file doesn't name";
    const [, ...time] = /^D:(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)/.exec(signingTime ?? "") ?? [];
    const [year, month, day, hour, minute] = time;
    return year ? `${name} (${year}-${month}-${day} ${hour}:${minute})` : name;
  });
  return listed(texts);
}
