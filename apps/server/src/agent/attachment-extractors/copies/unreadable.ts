// Why a file has no text copy: a code for programs, and words for the member and the model.
import { bufferOf } from "@ombrelay/foundation/values/bytes";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { looksLikeText } from "@ombrelay/foundation/values/text-in-utf8";
import { PdfEngineUnavailableError } from "../pdf/job.ts";
import type { CopyKind } from "./kinds.ts";

const REASONS = {
  password_protected: "password protected",
  too_large: "too large to convert",
  no_text: "no text in it",
  scanned: "contains no text (probably scanned images)",
  unavailable: "this computer cannot read it just now",
};

const KIND_WORDS: Record<CopyKind, string> = {
  docx: "a Word file",
  xlsx: "an Excel file",
  pptx: "a PowerPoint file",
  pdf: "a PDF",
  msg: "an Outlook message",
  eml: "an email",
};

/** For the agent, which may else give the whole file up. */
const ADVICE: Partial<Record<UnreadableCode, string>> = {
  too_large: "Read what you need of it with a script instead",
  scanned:
    "Its pages can only be looked at as images. Make these with a program that this computer has, or ask the member to attach screenshots of them",
};

/** These words are the contract with the readers' error messages. */
const TOO_LARGE =
  /exceeds|inflates past|too large|ZIP64|entry count|above the|longer than|used more than/i;

export type UnreadableCode = keyof typeof REASONS | "damaged";
export type Unreadable = { code: UnreadableCode; reason: string };

export class ScannedPdfError extends Error {
  constructor() {
    super("The PDF has no text layer.");
  }
}

export const unreadable = (code: UnreadableCode, kind: CopyKind): Unreadable => ({
  code,
  reason: code === "damaged" ? `damaged, or not ${KIND_WORDS[kind]}` : REASONS[code],
});

/** What the agent is told. Like the reason, it takes a full stop behind it. */
export const reasonWithAdvice = ({ code, reason }: Unreadable): string =>
  ADVICE[code] ? `${reason}. ${ADVICE[code]}` : reason;

export const unreadableBecause = (error: unknown, bytes: Uint8Array, kind: CopyKind): Unreadable =>
  unreadable(codeOf(error, bytes, kind), kind);

/** Whether it is no mail but plain text: many message definitions end in ".msg" too. */
export const isTextNamedLikeMail = (code: UnreadableCode, bytes: Buffer, kind: CopyKind): boolean =>
  code === "damaged" && (kind === "msg" || kind === "eml") && looksLikeText(bytes);

function codeOf(error: unknown, bytes: Uint8Array, kind: CopyKind): UnreadableCode {
  if (error instanceof PdfEngineUnavailableError) return "unavailable";
  if (error instanceof ScannedPdfError) return "scanned";
  // A new document that the Windows Explorer made is empty until it is first saved.
  if (bytes.length === 0) return "no_text";
  const message = messageOf(error);
  if (hasPassword(message, bytes, kind)) return "password_protected";
  if (TOO_LARGE.test(message)) return "too_large";
  return /no extractable text/i.test(message) ? "no_text" : "damaged";
}

function hasPassword(message: string, bytes: Uint8Array, kind: CopyKind): boolean {
  if (kind !== "docx" && kind !== "xlsx" && kind !== "pptx") return /password/i.test(message);
  // An Office file with a password is not a zip, but a Compound File around the encrypted zip.
  return bufferOf(bytes).toString("hex", 0, 4) === "d0cf11e0" || /encrypt/i.test(message);
}
