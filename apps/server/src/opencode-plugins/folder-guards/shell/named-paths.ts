// The paths that a word of a command may name.
import { optionOf } from "./programs.ts";
import { BEGINS_AS_PATH, LONGEST_PATH, PATH_START } from "./values.ts";

/** An option's value. Any other word is returned as it is. */
export const optionValue = (word: string): string =>
  word.startsWith("-") ? optionOf(word).value : word;

/** Whether the text is a path for certain: a bare name may be anything. */
export const isPath = (text: string, windows: boolean): boolean =>
  /[\\/]|^\.\.?$|^[A-Za-z]:/.test(text) && !(windows && GIT_BASH_DEVICE.test(text));

const GIT_BASH_DEVICE = /^\/dev\/(?:null|std(?:in|out|err)|tty|zero|u?random|fd\/\d+)$/;

const ADDRESS = /\b[a-z][a-z\d+.-]{0,15}:\/\/?[^\s"'`]*/gi;

/** The text without addresses, which name nothing on this computer; a file's gives its path. */
export const withoutAddresses = (text: string): string =>
  text.includes(":/") ? text.replace(ADDRESS, pathOfAddress) : text;

function pathOfAddress(address: string) {
  if (!/^file:/i.test(address)) return address.includes("://") ? "" : address;
  try {
    return decodeURIComponent(new URL(address).pathname);
  } catch {
    return address;
  }
}

// A comma in braces is a choice of the shell's, as in "{a,b}".
const CUTS = /[=@:]|,(?![^{}]{0,100}\})/;
const CUTS_ON_WINDOWS = /[=@]|(?<!\b[A-Z]):|,(?![^{}]{0,100}\})/i;

/** In a text, a path with a blank stands in quotes. */
const WORDS = new RegExp(
  `(?<=")${PATH_START}[^"\\n]*(?=")|(?<=')${PATH_START}[^'\\n]*(?=')|[^\\s"'\`()[\\];|&<>]+`,
  "g",
);

/**
 * The paths inside a text that names nothing itself, as in "if=/x", "/a:/b" and "print(open('../x'))".
 * What begins as a path is never cut at a blank.
 */
export function piecesOf(text: string, windows: boolean): string[] {
  const parts = text.split(windows ? CUTS_ON_WINDOWS : CUTS);
  return parts.flatMap((part) => {
    const trimmed = part.trim();
    if (BEGINS_AS_PATH.test(trimmed) && trimmed.length <= LONGEST_PATH) return [trimmed];
    const words = part.match(WORDS) ?? [];
    return words.flatMap((word) => {
      if (word.length > LONGEST_PATH || !/[\\/]/.test(word)) return [];
      // As in "r../x", which tells an editor to read "../x".
      return [/(?<![\\/.])\.\.[\\/].*/s.exec(word)?.[0] ?? word];
    });
  });
}
