// Splits a shell command into statements and words, by its text alone. It imitates no particular
// shell: whatever ends a word in any of them ends it here.
import { unescapePython } from "./code-strings.ts";

export type Stage = {
  /** Without their quotes; never an empty word. */
  words: string[];
  /** Whether a "|" feeds it from the statement before. */
  piped: boolean;
  /** Whether "&&" follows it, so that the next statement runs only if this one succeeded. */
  mustSucceed: boolean;
  /** The indexes in `words` of the input given with "<" or "<( )". */
  input: number[];
  /** The indexes in `words` of the files that ">" writes. */
  output: Set<number>;
  /** The subshell that its last word is in. */
  shell: Subshell;
};

/** A pair of parentheses. Changes of state inside it end with it. */
export type Subshell = { around?: Subshell };

// An escaped "$" or "~" is neither a variable nor the home folder. Until a word has been examined,
// these two characters from Unicode's private area stand in their place.
const ESCAPED_DOLLAR = "\uE000";
const ESCAPED_TILDE = "\uE001";

/** The word with its escaped "$" and "~" restored. */
export const literal = (word: string): string =>
  word.replaceAll(ESCAPED_DOLLAR, "$").replaceAll(ESCAPED_TILDE, "~");

/**
 * Git Bash reads "\ " as a space inside a word; Windows' own shells read a path ending in a
 * backslash.
 */
export function stages(command: string, windows: boolean, escapedSpaces = false): Stage[] {
  const found: Stage[] = [];
  let shell: Subshell = {};
  const emptyStage = (): Stage => ({
    words: [],
    piped: false,
    mustSucceed: false,
    input: [],
    output: new Set(),
    shell,
  });
  let stage = emptyStage();
  let word = "";
  /** What closes the open quote; "" outside quotes. */
  let quote = "";
  /** Where in the word the open $'…' quote began, whose escapes are decoded. */
  let codedFrom = -1;
  let isEscaped = false;
  let parentheses = 0;
  /** The number of parentheses at which the open "<( )" closes. */
  let substitution: number | undefined;
  let isInput = false;
  let isOutput = false;

  const endWord = () => {
    if (!word) return;
    if (isInput || substitution !== undefined) stage.input.push(stage.words.length);
    if (isOutput) stage.output.add(stage.words.length);
    stage.words.push(word);
    stage.shell = shell;
    word = "";
    isInput = false;
    isOutput = false;
  };
  const endStatement = () => {
    endWord();
    if (stage.words.length > 0) found.push(stage);
    stage = emptyStage();
    isInput = false;
    isOutput = false;
    substitution = undefined;
  };

  for (let at = 0; at < command.length; at += 1) {
    const c = command.charAt(at);
    const before = command.charAt(at - 1);
    const next = command.charAt(at + 1);
    if (isEscaped) {
      isEscaped = false;
      if (codedFrom >= 0 || (quote && !'"\\$`\n'.includes(c))) word += "\\";
      if (c === "$") word += ESCAPED_DOLLAR;
      else if (c === "~" && !quote) word += ESCAPED_TILDE;
      else if (c !== "\n") word += c;
    } else if (c === "\\" && startsEscape(next)) {
      isEscaped = true;
    } else if (quote) {
      if (c !== quote) word += c;
      else {
        quote = "";
        if (codedFrom >= 0) word = word.slice(0, codedFrom) + unescapePython(word.slice(codedFrom));
        codedFrom = -1;
      }
    } else if (c === "'" || c === '"') {
      quote = c;
    } else if (c === "$" && (next === "'" || next === '"')) {
      // The "$" belongs to the quote, not to the word.
      if (next === "'" && !windows) codedFrom = word.length;
    } else if (/[^\S\n]/.test(c)) {
      endWord();
    } else if (";&|\n".includes(c)) {
      stage.mustSucceed = c === "&" && next === "&";
      endStatement();
      stage.piped = c === "|" && before !== "|" && next !== "|";
    } else if (c === ")" && parentheses === 0) {
      endStatement(); // behind a pattern of "case"
    } else if ("<>()".includes(c)) {
      endWord();
      if (c === "<" && next === "(") substitution = parentheses + 1;
      else if (c === "<")
        isInput = next !== "<" && before !== "<"; // "<<" brings text, not a file
      else if (c === ">") isOutput = true;
      else if (c === "(") {
        parentheses += 1;
        shell = { around: shell };
      } else if (c === ")") {
        if (substitution === parentheses) substitution = undefined;
        parentheses -= 1;
        shell = shell.around ?? shell;
      }
    } else {
      word += c;
    }
  }
  if (isEscaped) word += "\\";
  endStatement();
  return found;

  function startsEscape(next: string) {
    if (windows) return escapedSpaces && !quote && next === " ";
    return quote !== "'" || codedFrom >= 0;
  }
}
