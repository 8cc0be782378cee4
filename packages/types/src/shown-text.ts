// How a text that isn't the member's own is shown where they decide something. The server, the plugins
// and the window's page go by it: a file's name or a command must not look like another one.

/**
 * Characters that are invisible or look blank, or turn the direction of what follows. Some scripts and
 * emoji need a few of them between their signs, or behind one to choose its form: those are `joiner`.
 */
const HIDDEN =
  /(?<joiner>(?<=[^\p{ASCII}\p{Cf}\s])[\u200c\u200d](?=[^\p{ASCII}\p{Cf}\s])|(?<=[^\p{ASCII}\p{Default_Ignorable_Code_Point}\s]|[\d#*])\p{Variation_Selector})|(?![\n\t])[\p{Cc}\p{Cf}\p{Co}\p{Default_Ignorable_Code_Point}\u2800]/gu;
/** Lines between two others that show nothing. */
const BLANK_LINES = /\n[\s\p{Cc}\p{Cf}\p{Co}\p{Default_Ignorable_Code_Point}\u2800]*\n/gu;

const MOST_BLANK_LINES = 2;
const MOST_BLANKS = 40;

/** Hidden characters stand as escapes, and long gaps as their length. */
export function shownText(text: string): string {
  const folded = text.replace(BLANK_LINES, (gap) => {
    const count = gap.split("\n").length - 2;
    return count > MOST_BLANK_LINES ? `\n[${count} blank lines]\n` : gap;
  });
  return folded
    .replace(HIDDEN, (sign, joiner) => joiner ?? `\\u{${sign.codePointAt(0)?.toString(16)}}`)
    .replace(/[^\S\n]+/g, (gap) => (gap.length > MOST_BLANKS ? ` [${gap.length} blanks] ` : gap));
}

/** The same for a name, which has one line. */
export const shownName = (name: string): string =>
  shownText(name).replaceAll("\n", "\\n").replaceAll("\t", "\\t");

/** A command's words, in quotation marks where it wouldn't show what belongs to each. */
export const shownCommand = (words: readonly string[]): string =>
  words
    .map((word) => (/^[\w./:=@+-]+$/.test(word) ? word : shownText(JSON.stringify(word))))
    .join(" ");
