// Where a recursive content search starts. Such a search prints what files hold without naming them.
import type { Step } from "./follow.ts";
import { isOption, peeled } from "./programs.ts";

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
export function searchStarts({ words, read, written, piped }: Step): string[] {
  const { program = "", rest = [] } = peeled(words) ?? {};
  const given = rest.filter((word) => !read.has(word) && !written.has(word));
  if (program === "findstr") return findstrStarts(given);
  const isGrep = GREP.test(program);
  const recurses = isGrep
    ? given.some((word) => GREP_RECURSES.test(word))
    : ALWAYS_RECURSIVE.test(program);
  // "rg --files" only lists names.
  if (!recurses || given.includes("--files")) return [];

  const values = isGrep || program === "rgrep" ? GREP_VALUES : OTHER_VALUES;
  const isValue = (at: number) =>
    [values, LONG_VALUES].some((option) => option.test(given[at - 1] ?? ""));
  const operands = given.filter((word, at) => !isOption(word) && !isValue(at));
  const paths = operands
    .slice(given.some((word) => GIVES_PATTERN.test(word)) ? 0 : 1)
    .filter((word) => !/^\d$/.test(word)); // the "2" of "2>"
  if (paths.length > 0) return paths;
  // Unlike grep, the others search their input when they are given one.
  return !isGrep && (piped || read.size > 0) ? [] : ["."];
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
