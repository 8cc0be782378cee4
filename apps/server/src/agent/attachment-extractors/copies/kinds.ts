// The kinds of attached file that get a text copy.
import { extname } from "node:path";
import { MAX_OUTLOOK_MESSAGE_BYTES } from "../mail/mail-text.ts";
import { MAX_COMPRESSED_BYTES } from "../office/zip.ts";

export type CopyKind = "docx" | "xlsx" | "pptx" | "pdf" | "msg" | "eml";

const MIMES: ReadonlyMap<string, CopyKind> = new Map([
  ["application/vnd.openxmlformats-officedocument.wordprocessingml.document", "docx"],
  ["application/vnd.openxmlformats-officedocument.spreadsheetml.sheet", "xlsx"],
  ["application/vnd.openxmlformats-officedocument.presentationml.presentation", "pptx"],
  ["application/pdf", "pdf"],
  ["application/vnd.ms-outlook", "msg"],
  ["message/rfc822", "eml"],
]);

/** The largest file of each kind that is read. */
export const MAX_SOURCE_BYTES: Readonly<Record<CopyKind, number>> = {
  docx: MAX_COMPRESSED_BYTES,
  xlsx: MAX_COMPRESSED_BYTES,
  pptx: MAX_COMPRESSED_BYTES,
  pdf: 64 * 1024 * 1024,
  msg: MAX_OUTLOOK_MESSAGE_BYTES,
  eml: MAX_OUTLOOK_MESSAGE_BYTES,
};

/** With macros, as a template or as a slide show, a document has the same format. */
const EXTENSIONS: Readonly<Record<CopyKind, string[]>> = {
  docx: [".docx", ".docm", ".dotx", ".dotm"],
  xlsx: [".xlsx", ".xlsm", ".xltx", ".xltm"],
  pptx: [".pptx", ".pptm", ".ppsx", ".ppsm", ".potx", ".potm"],
  pdf: [".pdf"],
  msg: [".msg"],
  eml: [".eml"],
};

/** By the MIME type first, then by the extension; undefined for a file that gets no copy. */
export function kindOf(name: string, mime = ""): CopyKind | undefined {
  const extension = extname(name).toLowerCase();
  return MIMES.get(mime) ?? MIMES.values().find((kind) => EXTENSIONS[kind].includes(extension));
}
