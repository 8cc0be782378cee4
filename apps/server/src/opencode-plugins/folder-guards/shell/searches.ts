// Where a recursive content search starts. Such a search prints what files hold without naming them.
import { type Call, isOption } from "./programs.ts";

const GREP = /^(?:[efgz]?grep|ugrep)$/;
const ALWAYS_RECURSIVE = /^(?:rgrep|rg|ag|ack)$/;

const GREP_RECURSES =
  /^(?:-[A-Za-z\d]*[rR]|--(?:dereference-)?recursive$|(?:-d|--directories=)?recurse$)/;

// Options whose value is the next word.
const GREP_VALUES = /^-[A-Za-z]*[ABCDdefm]$/;
const OTHER_VALUES = /^-[A-Za-z]*[ABCEGMTdefgjmrt]$/;
const LONG_VALUES =
  /^--(?:regexp|file|include|exclude(?:-dir)?|directories|i?glob|type(?:-not)?|ignore|max-(?:count|depth)|(?:after-|before-)?context)$/;

const GIVES_PATTERN = /^(?:-[A-Za-z]*[ef]$|-[ef]|--(?:regexp|file)(?:=|$))/;

/** The words that name the folders searched, "." for the current one; none for any other command. */
export function searchStarts({ program, args }: Call, isFed: boolean): string[] {
  if (program === "findstr") return findstrStarts(args);
  const isGrep = GREP.test(program);
  const recurses = isGrep
    ? args.some((word) => GREP_RECURSES.test(word))
    : ALWAYS_RECURSIVE.test(program);
  // "rg --files" only lists names.
  if (!recurses || args.includes("--files")) return [];

  const values = isGrep || program === "rgrep" ? GREP_VALUES : OTHER_VALUES;
  const isValue = (at: number) =>
    [values, LONG_VALUES].some((option) => option.test(args[at - 1] ?? ""));
  const operands = args.filter((word, at) => !isOption(word) && !isValue(at));
  const paths = operands.slice(args.some((word) => GIVES_PATTERN.test(word)) ? 0 : 1);
  if (paths.length > 0) return paths;
  // Unlike grep, the others search their input when they are given one.
  return !isGrep && isFed ? [] : ["."];
}

/** With "/s", findstr looks for the last name of each operand in all folders below its parent. */
function findstrStarts(words: readonly string[]): string[] {
  const isSwitch = (word: string) => /^(?:-|\/\/?)[a-z]+(?::.*)?$/is.test(word);
  const switches = words.filter(isSwitch).map((word) => word.replace(/^[-/]+/, "").toLowerCase());
  if (!switches.some((name) => /^[a-z]*s[a-z]*$/.test(name))) return [];
  const operands = words.filter((word) => !isSwitch(word));
  const files = operands.slice(switches.some((name) => /^[cg]:/.test(name)) ? 0 : 1);
  return files.map((file) => file.replace(/[^\\/]*$/, "") || ".");
}
