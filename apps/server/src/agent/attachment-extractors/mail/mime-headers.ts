// The values of MIME headers. A raw value has one character for each byte of the file.
import { isUtf8 } from "node:buffer";
import { replaceEach } from "../replace-each.ts";
import { decodeCharset, headerLine, listed } from "./mail-text.ts";

/** Far more than a header's 1,000 characters need; decoding millions of words would take long. */
const MAX_RAW_HEADER_CHARS = 64 * 1024;

/** An encoded word of RFC 2047, with the white space that parts it from a following one. */
const ENCODED_WORD = /=\?([^?]+)\?([bq])\?([^?]*)\?=(?:\s+(?==\?))?/gi;

export function headerText(raw: string | undefined): string | undefined {
  const bytes = Buffer.from(raw?.slice(0, MAX_RAW_HEADER_CHARS) ?? "", "latin1");
  const text = decodeText(bytes).replace(
    ENCODED_WORD,
    (_, charset: string, encoding: string, data: string) => {
      const isBase64 = encoding.toLowerCase() === "b";
      const bytes = isBase64 ? Buffer.from(data, "base64") : unescapeBytes(data.replace(/_/g, " "));
      return decodeText(bytes, charset);
    },
  );
  return headerLine(text.replace(/[\x00-\x1f\x7f]/g, " "));
}

export function addresses(raw: string | undefined): string[] {
  // A comma with an even number of double quotes after it lies outside them.
  const items = (headerText(raw) ?? "").split(/,(?=(?:[^"]*"[^"]*")*[^"]*$)/);
  return listed(items.map((item) => item.trim().replace(/^"([^"]*)"\s*</, "$1 <")).filter(Boolean));
}

/** The raw value of a header's parameter, in the extended form of RFC 2231 or the plain one. */
export function parameter(raw: string | undefined, name: string): string | undefined {
  if (!raw) return undefined;
  const extended = new RegExp(`;\\s*${name}\\*=[^';]*'[^';]*'([^;]+)`, "i").exec(raw)?.[1];
  if (extended) return percentDecoded(extended);
  // Not `\s`, which also matches the byte 0xA0 inside a UTF-8 character.
  const plain = new RegExp(`;\\s*${name} *= *(?:"([^"]*)"|([^; \\t]+))`, "i").exec(raw);
  return (plain?.[1] ?? plain?.[2]) || undefined;
}

/** Turns each "=" with two hexadecimal digits into its byte. */
export function unescapeBytes(text: string): Buffer {
  const raw = replaceEach(text, /=[\da-f]{2}/gi, (escaped) =>
    String.fromCharCode(Number.parseInt(escaped.slice(1), 16)),
  );
  return Buffer.from(raw, "latin1");
}

/** Scanners and old programs name no charset, and write that of Windows. */
export const decodeText = (
  bytes: Buffer,
  charset = isUtf8(bytes) ? "utf-8" : "windows-1252",
): string => decodeCharset(bytes, charset.trim().replace(/^"|"$/g, ""), "utf-8");

function percentDecoded(value: string): string {
  try {
    return Buffer.from(decodeURIComponent(value), "utf8").toString("latin1");
  } catch {
    return value; // Its escapes are not UTF-8, so it stays as written.
  }
}
