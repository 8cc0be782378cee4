import { isUtf8 } from "node:buffer";
import { analyse } from "chardet";
import { looksLikeText } from "./zip-listing.ts";

/**
 * A text in another encoding, as the agent's tools can read it: they take every file for UTF-8, and
 * Windows programs still write others. Undefined for UTF-8 and for what is no text.
 */
export function textInUtf8(bytes: Buffer): Buffer | undefined {
  const encoding = otherEncodingOf(bytes);
  if (!encoding) return undefined;
  try {
    // Any file may begin like UTF-16. A text in another encoding may have a broken letter.
    const fatal = encoding.startsWith("utf-16");
    const text = Buffer.from(decodeIn(encoding, bytes, { fatal }));
    return looksLikeText(text) ? text : undefined;
  } catch {
    return undefined;
  }
}

const SAMPLE_BYTES = 256 * 1024;

/** Undefined for UTF-8, for UTF-8 with a broken character in it, and for what is no text. */
export function otherEncodingOf(bytes: Buffer): string | undefined {
  const marked = { fffe: "utf-16le", feff: "utf-16be" }[bytes.toString("hex", 0, 2)];
  if (marked || isUtf8(bytes) || !looksLikeText(bytes)) return marked;
  // A large file would take seconds as a whole, and its first letters outside ASCII tell enough.
  const first = bytes.toString("latin1").search(/[\x80-\xff]/);
  const sample = bytes.subarray(Math.max(0, first - 1), first + SAMPLE_BYTES);
  // UTF-8 with a broken character in it still has whole ones.
  const text = sample.toString();
  const whole = text.replaceAll("\ufffd", "");
  const brokenOnes = text.length - whole.length;
  if (brokenOnes <= Buffer.byteLength(whole) - whole.length) return undefined;
  if (isShiftJis(bytes)) return "shift_jis";
  const european = europeanEncodingOf(sample.toString("latin1"));
  const foreign = foreignEncodingOf(sample);
  return foreign && (foreign.isCertain || !SURE.includes(european)) ? foreign.name : european;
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

/** Bytes that are a letter inside a word in one encoding, and a sign or a capital in the others. */
const INSIDE_WORDS = new Map([
  // Without "ì", which ends words, and is the Czech "ě" in Windows-1250.
  ["windows-1252", /[A-Za-z][\xdf-\xeb\xed-\xff][a-z]|[A-Z][\xc0-\xde][A-Z]/g],
  [
    DOS,
    // Old programs for bookkeeping often write capitals alone.
    /[A-Za-z][\x81\x82\x84\x86\x91\x94\x9b\xa2\xa4][a-z]|[A-Z][\x8f\x99\x9a\x9d][A-Z]/g,
  ],
  ["macintosh", /[A-Za-z][\x8a\x8c\x8e\x9a\x9f\xbe\xbf][a-z]/g],
  // The letters that it shares with Windows-1252 count for both, and the Polish "ł", "ą" and "ż" for it alone.
  ["windows-1250", /[A-Za-z][\xdf-\xff\xb3\xb9\xbf][a-z]|[A-Z][\xc0-\xde][A-Z]/g],
  // Greek and Russian words, by a capital and the small letters after it. Only Russian has the last one, an "а".
  ["windows-1253", /[\xc1-\xd9][\xe1-\xfe]{3}/g],
  ["windows-1251", /[\xc0-\xd9][\xe0-\xff]{3}|[\xe1-\xff]\xe0[\xe1-\xff]/g],
  ["koi8-r", /[\xe0-\xfe][\xc0-\xdf]{3}/g],
  // The second letter is no "а", which is a blank in Windows-1252, and often follows a "€".
  ["ibm866", /[\x80-\x9f][\xa1-\xaf\xe0-\xef][\xa0-\xaf\xe0-\xef]{2}/g],
]);

/** One "ì" inside a name, or the "³" of a formula, doesn't make a Western text Polish. */
const CLEARLY_MORE = 1.1;

function europeanEncodingOf(text: string): string {
  let [best, most] = ["windows-1252", 0];
  for (const [encoding, letters] of INSIDE_WORDS) {
    const count = text.match(letters)?.length ?? 0;
    if (count > most * CLEARLY_MORE) [best, most] = [encoding, count];
  }
  return best;
}

/** The detector doesn't know the DOS ones, and takes the others for their rare ISO relatives. */
const SURE = [DOS, "ibm866", "windows-1250", "windows-1253"];
/** By how many percent. Western texts reach twenty when they are as short as a sentence. */
const CLEARLY_FOREIGN = 25;
const FEWEST_LETTERS = 4;
/** Reached by Chinese, Japanese and Korean, whose bytes can look like Polish or German words. */
const CERTAIN = 80;
/** No word of a Polish or German text has so many letters outside ASCII in a row. */
const ROW_OF_LETTERS = /[\x80-\xff]{5}/;

/** The encoding of a text whose language is clearly no Western one. */
function foreignEncodingOf(bytes: Buffer): { name: string; isCertain: boolean } | undefined {
  const text = bytes.toString("latin1");
  const letters = text.match(/[\x80-\xff]/g) ?? [];
  if (letters.length < FEWEST_LETTERS) return undefined;
  // The standard decoder has no ISO-2022-KR, and Unicode has been ruled out.
  const guesses = analyse(bytes).filter(({ name }) => !/^(?:UTF|ISO-2022)/.test(name));
  const western = guesses.find(({ name }) => /^(?:windows-1252|ISO-8859-1)$/.test(name));
  const [best] = guesses;
  if (!best || best.confidence - (western?.confidence ?? 0) < CLEARLY_FOREIGN) return undefined;
  const isCertain = best.confidence >= CERTAIN && ROW_OF_LETTERS.test(text);
  return { name: best.name.toLowerCase(), isCertain };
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
