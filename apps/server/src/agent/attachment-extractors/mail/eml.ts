// A mail message (.eml: RFC 5322 with MIME parts) as its headers, its attachments' names and its text.

import { bufferOf } from "@ombrelay/foundation/values/bytes";
import { replaceEach } from "../replace-each.ts";
import { htmlText } from "./html-text.ts";
import { cutBody, listed, MAX_OUTLOOK_MESSAGE_BYTES, type MailText, tidy } from "./mail-text.ts";
import { addresses, decodeText, headerText, parameter, unescapeBytes } from "./mime-headers.ts";

const MAX_PARTS = 200;
const MAX_DEPTH = 6;
const PLAIN = "text/plain";
const HTML = "text/html";
const LINK = /https?:\S+/g;

type Part = {
  /** The first raw value given under that name. */
  header(name: string): string | undefined;
  body: string;
};

type Text = { type: string; text: string };
type Content = { partsMet: number; texts: Text[]; attachments: string[] };

export function readEmlMessage(
  bytes: Uint8Array,
  maxBodyChars = Number.POSITIVE_INFINITY,
): MailText {
  if (bytes.length > MAX_OUTLOOK_MESSAGE_BYTES) {
    throw new Error("The email exceeds the size limit.");
  }
  // One character for each byte, until each part is decoded by its own charset.
  const text = bufferOf(bytes).toString("latin1");
  // Some programs save a byte-order mark or an empty line before the headers.
  const message = splitPart(text.replace(/^(?:\xef\xbb\xbf)?[\r\n]*/, ""));
  if (["from", "subject", "date"].every((name) => message.header(name) === undefined)) {
    throw new Error("Not an email message.");
  }
  const content: Content = { partsMet: 1, texts: [], attachments: [] };
  collect(message, 0, content);
  const body = tidy(content.texts.map(({ text }) => text).join("\n\n"));
  return {
    subject: headerText(message.header("subject")),
    from: addresses(message.header("from")).join(", ") || undefined,
    to: addresses(message.header("to")),
    cc: addresses(message.header("cc")),
    date: headerText(message.header("date")),
    attachments: listed(content.attachments),
    ...cutBody(body, maxBodyChars),
    textOnlyFormatted: false,
  };
}

/** A part that begins with an empty line has no headers. */
function splitPart(raw: string): Part {
  const gap = /(?:^|\r?\n)\r?\n/.exec(raw);
  const block = replaceEach(raw.slice(0, gap?.index), /\r?\n[ \t]+/g, " ");
  return {
    header: (name) =>
      new RegExp(`(?:^|\\n)[ \\t]*${name}[ \\t]*:([^\\n]*)`, "i")
        .exec(block)?.[1]
        ?.replace(/\r$/, ""),
    body: gap ? raw.slice(gap.index + gap[0].length) : "",
  };
}

function collect(part: Part, depth: number, content: Content): void {
  const contentType = part.header("content-type");
  const type = contentType?.split(";", 1)[0]?.trim().toLowerCase() || PLAIN;
  const boundary = type.startsWith("multipart/") ? parameter(contentType, "boundary") : undefined;
  if (boundary) {
    const before = content.texts.length;
    for (const piece of piecesOf(part.body, boundary)) {
      content.partsMet += 1;
      if (content.partsMet > MAX_PARTS) break;
      if (depth < MAX_DEPTH) collect(splitPart(piece), depth + 1, content);
    }
    if (type === "multipart/alternative") {
      content.texts.push(...oneForm(content.texts.splice(before)));
    }
    return;
  }
  const disposition = part.header("content-disposition") ?? "";
  const name = parameter(disposition, "filename") ?? parameter(contentType, "name");
  if (name || /^\s*attachment/i.test(disposition) || !type.startsWith("text/")) {
    const mail = type === "message/rfc822" ? splitPart(part.body) : undefined;
    content.attachments.push(headerText(name ?? mail?.header("subject")) ?? "attachment");
    return;
  }
  const text = decodeText(bodyBytes(part), parameter(contentType, "charset"));
  content.texts.push({ type, text: tidy(type === HTML ? htmlText(text) : text) });
}

/**
 * Of the forms in which a mail says the same, the plain one. Some mailers leave it blank, or only say there
 * that the mail is in HTML, which then says much more.
 */
function oneForm(texts: Text[]): Text[] {
  // Newsletters have links of several hundred characters.
  const lengthOf = (form: string) => {
    const said = texts.flatMap(({ type, text }) => (type === form ? text : []));
    return said.join("").replace(LINK, "").length;
  };
  const left = lengthOf(HTML) > 2 * lengthOf(PLAIN) ? PLAIN : HTML;
  return texts.filter(({ type }) => type !== left);
}

/** A delimiter is a whole line: an inner part's boundary may begin with the outer one. */
function* piecesOf(body: string, boundary: string): Generator<string> {
  const delimiter = `--${boundary.trimEnd()}`;
  let start: number | undefined;
  for (const found of body.matchAll(/(?<![^\n])--[^\n]*\n?/g)) {
    const line = found[0].trimEnd();
    if (line !== delimiter && line !== `${delimiter}--`) continue;
    if (start !== undefined) yield body.slice(start, found.index);
    if (line !== delimiter) return;
    start = found.index + found[0].length;
  }
  if (start !== undefined) yield body.slice(start);
}

function bodyBytes({ header, body }: Part): Buffer {
  const encoding = header("content-transfer-encoding")?.trim().toLowerCase();
  if (encoding === "base64")
    return Buffer.from(replaceEach(body, /[^A-Za-z\d+/=]+/g, ""), "base64");
  if (encoding === "quoted-printable") return unescapeBytes(replaceEach(body, /=\r?\n/g, ""));
  return Buffer.from(body, "latin1");
}
