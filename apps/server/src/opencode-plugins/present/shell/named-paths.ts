// Finds the paths that a shell command names, from its text alone and without disk access. A path
// that the command computes while it runs can't be found.
import { isCode, readPython } from "./code-strings.ts";
import { asText } from "./follow.ts";
import { SHORT_OPTION_PATH } from "./programs.ts";
import { placeOf, type Reading, textOf } from "./values.ts";
import { literal } from "./words.ts";

/** Commands within commands are read to this depth. */
export const MAX_DEPTH = 3;

/** A shell's switch whose next word is a whole command. */
export const RUNS_COMMAND = /^(?:-c|\/\/?[ck]|-command)$/i;

/** Git Bash would take "/s" for a drive, but it is far more often a switch. */
export const WINDOWS_SWITCH = /^\/\/?[A-Za-z?]$/;

/** Programs whose "-C" names a folder, and no command. */
const TAKES_FOLDER = /^(?:.*[\\/])?(?:git|tar|make)(?:\.exe)?$/is;

/** Every path the command names, from the folder in which its statement runs, in the order found. */
export function shellPaths(command: string, reading: Reading, escapedSpaces = false): string[] {
  const { windows, depth = 0 } = reading;
  const found: string[] = [];
  for (const { words, reading: here, leadsTo } of asText(command, reading, escapedSpaces)) {
    for (const [at, word] of words.entries()) {
      if (windows && WINDOWS_SWITCH.test(word)) continue;
      if (isCode(words, at)) {
        found.push(...pathsInCode(literal(word), here));
        continue;
      }
      const isFolder = words[at - 1] === "-C" && TAKES_FOLDER.test(words[0] ?? "");
      const isCommand = RUNS_COMMAND.test(words[at - 1] ?? "") || /[<>|;&]/.test(word);
      if (isCommand && !isFolder && depth < MAX_DEPTH) {
        found.push(...shellPaths(literal(word), { ...here, depth: depth + 1 }));
      }
      found.push(...placesNamed(word, here));
    }
    if (leadsTo) found.push(leadsTo);
  }
  // Git Bash and Windows' own shells split such a command differently, and either may run it.
  if (windows && !escapedSpaces && command.includes("\\ ")) {
    found.push(...shellPaths(command, reading, true));
  }
  return found;
}

/** The paths in code: its strings may be paths or commands, and what is left may name one too. */
export function pathsInCode(code: string, reading: Reading): string[] {
  const { depth = 0 } = reading;
  const deeper = { ...reading, depth: depth + 1 };
  const { strings, rest } = readPython(code);
  const found = strings.flatMap((text) => [
    ...placesNamed(text, reading),
    ...(depth < MAX_DEPTH && READS_AS_COMMAND.test(text) ? shellPaths(text, deeper) : []),
  ]);
  if (depth < MAX_DEPTH) found.push(...shellPaths(rest.replace(DIVISION, " "), deeper));
  return found;
}

/** A ">" inside a word is more likely the end of a tag than a redirection. */
const READS_AS_COMMAND = /[;|&`]|\$\(|(?:^|\s)\d?>/;

const DIVISION = /(?<=^|[\s(])\/\/?=?(?=$|[\s)])/g;

function placesNamed(word: string, reading: Reading): string[] {
  const text = textOf(optionValue(word), reading);
  return isPath(text, reading.windows) ? [placeOf(text, reading)] : [];
}

/** An option's value. Any other word is returned as it is. */
export function optionValue(word: string): string {
  if (!word.startsWith("-")) return word;
  if (SHORT_OPTION_PATH.test(word)) return word.slice(2);
  const at = word.search(/[:=]/);
  return at < 0 ? "" : word.slice(at + 1);
}

/** Whether the text is a path for certain: a bare name may be anything. */
export const isPath = (text: string, windows: boolean): boolean =>
  /[\\/]|^\.\.?$|^[A-Za-z]:/.test(text) && !(windows && GIT_BASH_DEVICE.test(text));

const GIT_BASH_DEVICE = /^\/dev\/(?:null|std(?:in|out|err)|tty|zero|u?random|fd\/\d+)$/;
