import { isUtf8 } from "node:buffer";

/**
 * A text in another encoding, as the agent's tools can read it: they take every file for UTF-8, and
 * Windows programs still write others. Undefined for UTF-8 and for what is no text.
 */
export function textInUtf8(bytes: Buffer): Buffer | undefined {
  const encoding = otherEncodingOf(bytes);
  if (!encoding) return undefined;
  try {
    // Any file may begin like UTF-16.
    const text = Buffer.from(decodeIn(encoding, bytes, { fatal: true }));
    return looksLikeText(text) ? text : undefined;
  } catch {
    return undefined;
  }
}

/**
 * What the member wrote, in whatever encoding. Taken for UTF-8, its letters would be lost with the next
 * save, which writes UTF-8.
 */
export const ownText = (bytes: Buffer): string => (textInUtf8(bytes) ?? bytes).toString();

const SNIFF_BYTES = 8192;

export function looksLikeText(data: Buffer): boolean {
  const head = data.subarray(0, SNIFF_BYTES);
  if (head.includes(0)) return false;
  const controls = head.filter((byte) => byte < 9 || (byte > 13 && byte < 32));
  return controls.length <= 0.3 * head.length;
}

const SAMPLE_BYTES = 256 * 1024;

/** Undefined for UTF-8, for UTF-8 with a broken character in it, and for what is no text. */
export function otherEncodingOf(bytes: Buffer): string | undefined {
  const marked = { fffe: "utf-16le", feff: "utf-16be" }[bytes.toString("hex", 0, 2)];
  if (marked || isUtf8(bytes) || !looksLikeText(bytes)) return marked;
  // A large file's first letters outside ASCII tell enough.
  const first = bytes.toString("latin1").search(/[\x80-\xff]/);
  const sample = bytes.subarray(Math.max(0, first - 1), first + SAMPLE_BYTES);
  // UTF-8 with a broken character in it still has whole ones.
  const text = sample.toString();
  const whole = text.replaceAll("\ufffd", "");
  const brokenOnes = text.length - whole.length;
  if (brokenOnes <= Buffer.byteLength(whole) - whole.length) return undefined;
  return encodingByLetters(sample.toString("latin1"));
}

/** `encoding` is one that `otherEncodingOf` returned, or UTF-8. */
export function decodeIn(encoding: string, bytes: Buffer, options?: { fatal: boolean }): string {
  if (encoding !== DOS) return new TextDecoder(encoding, options).decode(bytes);
  // Much faster than `Uint16Array.from`, and an attached file may have a hundred megabytes.
  const codes = new Uint16Array(bytes.length);
  for (let at = 0; at < bytes.length; at++) codes[at] = DOS_CODES[bytes[at]!]!;
  return Buffer.from(codes.buffer).toString("utf16le");
}

/** Many programs for bookkeeping still write it, and no standard decoder knows it. */
const DOS = "cp850";
const DOS_CHARACTERS =
  "ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00ad±‗¾¶§÷¸°¨·¹³²■\u00a0";

const DOS_CODES = Uint16Array.from({ length: 256 }, (_, byte) =>
  byte < 0x80 ? byte : DOS_CHARACTERS.charCodeAt(byte - 0x80),
);

/** Letters inside words. In the other encodings, most of these bytes are a sign there or a capital. */
const INSIDE_WORDS = {
  "windows-1252": /[A-Za-z][\x9a\x9c\x9e\xdf-\xff][a-z]|[A-Z][\x8a\x8e\xc0-\xde][A-Z]/g,
  macintosh: /[A-Za-z][\x87-\x90\x98-\x9f\xbe\xbf][a-z]/g,
  // Old programs for bookkeeping often write capitals alone.
  [DOS]: /[A-Za-z][\x81-\x84\x86-\x8d\x94\x9b\xa1-\xa4][a-z]|[A-Z][\x8e-\x90\x99\x9a\x9d][A-Z]/g,
};

/** The usual one comes first, and stays where no other has more such letters. */
function encodingByLetters(text: string): string {
  let [best, most] = ["", -1];
  for (const [encoding, letters] of Object.entries(INSIDE_WORDS)) {
    const count = text.match(letters)?.length ?? 0;
    if (count > most) [best, most] = [encoding, count];
  }
  return best;
}
