import { isUtf8 } from "node:buffer";
import { looksLikeText } from "./zip-listing.ts";

/**
 * A text in another encoding, as the agent's tools can read it: they take every file for UTF-8, and
 * Windows programs still write others. Undefined for UTF-8 and for what is no text.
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

/** Undefined for UTF-8, for UTF-8 with a broken character in it, and for what is no text. */
export function otherEncodingOf(bytes: Buffer): string | undefined {
  const marked = { fffe: "utf-16le", feff: "utf-16be" }[bytes.toString("hex", 0, 2)];
  if (marked || isUtf8(bytes) || !looksLikeText(bytes)) return marked;
  // UTF-8 with a broken character in it still has whole ones.
  const text = bytes.toString();
  const whole = text.replaceAll("\ufffd", "");
  const brokenOnes = text.length - whole.length;
  if (brokenOnes <= Buffer.byteLength(whole) - whole.length) return undefined;
  return isShiftJis(bytes) ? "shift_jis" : "windows-1252";
}

/** Most texts in Windows-1252 are invalid as Shift-JIS, and the others hold no kana. */
function isShiftJis(bytes: Buffer): boolean {
  try {
    const text = new TextDecoder("shift_jis", { fatal: true }).decode(bytes);
    return /[\u3041-\u30fe]/.test(text);
  } catch {
    return false;
  }
}
