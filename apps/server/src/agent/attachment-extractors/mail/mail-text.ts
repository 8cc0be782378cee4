// What the readers of Outlook and MIME mail both return, and the clean-up that both apply.
import { replaceEach } from "../replace-each.ts";

export const MAX_OUTLOOK_MESSAGE_BYTES = 32 * 1024 * 1024;
export const MAX_LISTED = 50;
const MAX_FIELD_CHARS = 1000;

export type MailText = {
  subject: string | undefined;
  from: string | undefined;
  to: string[];
  cc: string[];
  date: string | undefined;
  /** Only the names: an attached file is never opened. */
  attachments: string[];
  body: string;
  bodyCut: boolean;
  /** The message keeps its text only as compressed RTF, which is not read. */
  textOnlyFormatted: boolean;
};

export const cutBody = (body: string, maxChars: number): Pick<MailText, "body" | "bodyCut"> => ({
  body: body.slice(0, maxChars),
  bodyCut: body.length > maxChars,
});

/** Removes control characters other than tabs and line breaks. */
export const clean = (text: string): string =>
  replaceEach(text, /[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]+/g, "");

/** One line of a header's length; undefined when nothing is left. */
export const headerLine = (text: string): string | undefined =>
  replaceEach(text, /\s+/g, " ").trim().slice(0, MAX_FIELD_CHARS) || undefined;

export const listed = (items: string[]): string[] =>
  items.length > MAX_LISTED
    ? [...items.slice(0, MAX_LISTED), `and ${items.length - MAX_LISTED} more`]
    : items;

/** One newline style, no white space at the ends of lines, and at most one empty line in a row. */
export function tidy(text: string): string {
  let tidied = replaceEach(clean(text), /\r\n?/g, "\n");
  tidied = replaceEach(tidied, /\u00a0/g, " ");
  // The lookbehind keeps a long run of spaces from being searched again from each of them.
  tidied = replaceEach(tidied, /(?<![^\S\n])[^\S\n]+\n/g, "\n");
  return replaceEach(tidied, /\n\n\n+/g, "\n\n").trim();
}

/** Decodes by a label of the WHATWG Encoding Standard, or by `fallback` when it is not one. */
export function decodeCharset(bytes: Uint8Array, label: string, fallback: string): string {
  try {
    return new TextDecoder(label).decode(bytes);
  } catch {
    return new TextDecoder(fallback).decode(bytes);
  }
}
