import { isUtf8 } from "node:buffer";
import { looksLikeText } from "./zip-listing.ts";

/**
 * A text in another encoding, as the agent's tools can read it: they take every file for UTF-8, and
 * Windows programs still write UTF-16 and Windows-1252. Undefined for UTF-8 and for what is no text.
 */
export function textInUtf8(bytes: Buffer): Buffer | undefined {
  const encoding = otherEncodingOf(bytes);
  if (!encoding) return undefined;
  try {
    const text = Buffer.from(new TextDecoder(encoding, { fatal: true }).decode(bytes));
    return looksLikeText(text) ? text : undefined;
  } catch {
    return undefined;
  }
}

function otherEncodingOf(bytes: Buffer): string | undefined {
  const marked = { fffe: "utf-16le", feff: "utf-16be" }[bytes.toString("hex", 0, 2)];
  if (marked || isUtf8(bytes) || !looksLikeText(bytes)) return marked;
  // UTF-8 with a broken character in it still has whole ones.
  const text = bytes.toString();
  const whole = text.replaceAll("\ufffd", "");
  const brokenOnes = text.length - whole.length;
  return brokenOnes > Buffer.byteLength(whole) - whole.length ? "windows-1252" : undefined;
}
