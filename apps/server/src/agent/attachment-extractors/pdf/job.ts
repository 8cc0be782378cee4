// What passes between the PDF reader and its worker.
import { messageOf } from "@ombrelay/foundation/values/errors";

export type PdfJob = { bytes: Uint8Array; maxPages: number; maxChars: number };

export type PdfExtraction = {
  pageCount: number;
  /** For each page a line "[page N]" and its text, a line for each of the page's. */
  text: string;
  charCount: number;
  /** False for a scan, also for one that carries a page number or a watermark as text. */
  hasTextLayer: boolean;
  /** Who signed it digitally, and when, as the file itself says. */
  signatures: string[];
};

export type PdfReply =
  { extraction: PdfExtraction } | { failure: string; engineUnavailable: boolean };

/** The library or its worker would not start, which says nothing about the PDF. */
export class PdfEngineUnavailableError extends Error {
  override readonly name = "PdfEngineUnavailableError";
  readonly code = "pdf_engine_unavailable";

  constructor(cause: unknown) {
    super(`The PDF library failed to load: ${messageOf(cause)}`, { cause });
  }
}
