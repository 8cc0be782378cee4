// Which paths a shell command reaches without naming them plainly: from a folder it has changed to,
// through its own variables, or inside a word, as in "if=/x", "a:/x" and "print(open('../x'))".
import { isCode, readPython } from "./code-strings.ts";
import { asRun, type Step } from "./follow.ts";
import { isPath, MAX_DEPTH, optionValue, RUNS_COMMAND, WINDOWS_SWITCH } from "./named-paths.ts";
import { isOperand, peeled, workFolder } from "./programs.ts";
import { searchStarts } from "./searches.ts";
import { placeAsWritten, type Reading, textOf } from "./values.ts";
import { literal } from "./words.ts";

type Reached = {
  paths: string[];
  /** The paths that bare words would name. Most of them are not paths at all. */
  names: string[];
  /** Where recursive content searches start. */
  searched: string[];
};

export function reachedPaths(command: string, reading: Reading): Reached {
  const { depth = 0 } = reading;
  const found: Reached = { paths: [], names: [], searched: [] };
  for (const step of asRun(command, reading)) {
    const { words, program, isText } = wordsOf(step);
    let here = step.reading;
    for (const [at, word] of words.entries()) {
      if (here.windows && WINDOWS_SWITCH.test(word)) continue;
      const before = words[at - 1] ?? "";
      const isSaid = isText(at);
      const inner = isSaid ? substitutionIn(word) : commandIn(word, before, program);
      const isRead = inner !== "" && depth < MAX_DEPTH;
      if (isRead) {
        const { paths, names, searched } = reachedPaths(literal(inner), {
          ...here,
          depth: depth + 1,
        });
        found.paths.push(...paths);
        found.names.push(...names);
        found.searched.push(...searched);
      }
      if (isSaid) continue;
      const texts = isCode(words, at) ? readPython(literal(word)).strings : [optionValue(word)];
      for (const text of isRead ? texts : [...texts, ...piecesOf(word, here)]) {
        const plain = textOf(text, here);
        if (isPath(plain, here.windows)) found.paths.push(placeAsWritten(plain, here));
        else if (plain && at > 0) found.names.push(placeAsWritten(plain, here));
      }
      // The program resolves its remaining arguments from that folder.
      const folder = workFolder(word, before);
      if (folder) here = { ...here, folder: placeAsWritten(textOf(folder, here), here) };
    }
    found.searched.push(
      ...searchStarts(step).map((word) => placeAsWritten(textOf(word, here), here)),
    );
    if (step.leadsTo) found.paths.push(step.leadsTo);
  }
  return found;
}

/** The paths in a word that is more than one path. */
function piecesOf(word: string, { windows }: Reading): string[] {
  const pieces = word.match(windows ? /(?:\b[A-Z]:)?[^\s"'()=,:@]+/gi : /[^\s"'()=,:@]+/g) ?? [];
  return pieces.flatMap((piece) => {
    if (!/[\\/]/.test(piece)) return [];
    // As in "r../x", which tells an editor to read "../x".
    const joined = /\w(\.\.[\\/].*)/s.exec(piece)?.[1];
    return [...(piece === word ? [] : [piece]), ...(joined ? [joined] : [])];
  });
}

const PRINTS = /^(?:echo|printf|write-(?:host|output))$/;
const SEARCHES = /^(?:[ef]?grep|rg|ag|findstr|select-string|sls)$/;
const NOTES = /^(?:git|gh|glab|hg|svn)$/;
const MESSAGE = /^(?:-[a-z]*m|--(?:message|title|body|notes))$/;
const TESTS_NAME = /^-i?(?:name|path|wholename|regex)$/;

/**
 * The step's words, and which are mere text: printed, a commit message, a search pattern or a
 * replacement.
 */
function wordsOf({ words, written, feeds }: Step) {
  const { program = "", rest = [] } = peeled(words) ?? {};
  const start = words.length - rest.length;
  const sought = SEARCHES.test(program) ? start + rest.findIndex(isOperand) : -1;
  const isText = (at: number) => {
    const [before = "", word = ""] = [words[at - 1], words[at]];
    if (at < start) return /^\w+=.*\s/s.test(word); // a variable is read where it is used
    if (PRINTS.test(program)) return feeds === undefined && !written.has(word);
    if (NOTES.test(program)) return MESSAGE.test(before) || MESSAGE.test(word.replace(/=.*/s, ""));
    return at === sought || TESTS_NAME.test(before) || isReplacement(word);
  };
  return { words, program, isText };
}

/** As in "s,../x,./x,g". */
function isReplacement(word: string) {
  const [, mark = "", rest = ""] = /^[\d,$]*s([^\w\s\\])(.*)$/s.exec(word) ?? [];
  const parts = rest.split(mark);
  return parts.length > 2 && /^\w*$/.test(parts.at(-1) ?? "");
}

/** Programs that run commands on another computer or in a container. */
const WORKS_ELSEWHERE = /^(?:ssh|docker|podman|kubectl)$/;

/** The word if it is a command or may contain one, else "". */
function commandIn(word: string, before: string, program: string) {
  if (WORKS_ELSEWHERE.test(program) || before === "-C") return "";
  const isCommand = RUNS_COMMAND.test(before) || /^-[a-z]*c$/.test(before);
  return isCommand || /[<>|;&`]|\$\(/.test(word) ? word : "";
}

/** The command substitution in a text, which the shell runs before the program gets the text. */
const substitutionIn = (word: string) => /(?:\$\(|`).*/s.exec(word)?.[0] ?? "";
