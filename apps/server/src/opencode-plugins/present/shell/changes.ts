// Finds the files that a shell command deletes or moves and those it writes, including in commands
// that it passes to another shell.

import { foldersInCode, removedInCode } from "./code-removals.ts";
import { codeOnInput, isCode, isCodeOption, isInterpreter, readPython } from "./code-strings.ts";
import { asRun, type Follow, type Step } from "./follow.ts";
import { pathsInCode, RUNS_COMMAND } from "./named-paths.ts";
import {
  type Found,
  nothingFound,
  PACKERS,
  pathsIn,
  readRemovals,
  readWrites,
  recordGone,
  SHELLS,
} from "./program-changes.ts";
import { peeled, programOf, workFolder } from "./programs.ts";
import { withoutStoredTexts } from "./spellings.ts";
import { operandPath, type Reading } from "./values.ts";
import { literal } from "./words.ts";

const MAX_DEPTH = 4;

/** A call that deletes or moves a file, with its first argument where that is plain text. */
const DOTNET_REMOVAL =
  /\[(?:System\.)?IO\.(?:File|Directory)\]::(?:Delete|Move)\(\s*(?:"([^"\n]*)"|'([^'\n]*)')?/gi;

/** Also inside quotes, where it may be meant for another shell. */
const REDIRECTION = />[>&|]?\s*("[^"]*"|'[^']*'|[^\s;&|<>()]+)/g;

/**
 * Reads a command in one of the two ways of follow.ts, including commands passed to another shell.
 */
export function readCommand(command: string, reading: Reading, follow: Follow, found: Found): void {
  let last = reading;
  for (const step of follow(command, reading)) {
    readStep(step, follow, found);
    found.written.push(...pathsIn([...step.written], step.reading));
    last = { ...step.reading, folder: step.leadsTo ?? step.reading.folder };
  }
  for (const [, double, single] of command.matchAll(DOTNET_REMOVAL)) {
    recordGone(pathsIn([double ?? single ?? ""], last), found);
  }
  for (const code of codeOnInput(withoutStoredTexts(command))) readCode(code, last, found);
  for (const [, target = ""] of command.matchAll(REDIRECTION)) {
    found.written.push(...pathsIn([target.replace(/^["']|["']$/g, "")], last));
  }
}

/** For code that an interpreter is given. In any other text, such as a search's, a call is only words. */
function readCode(code: string, reading: Reading, found: Found): void {
  const folders = [reading.folder, ...pathsIn(foldersInCode(code), reading)];
  const resolve = (texts: string[]) =>
    folders.flatMap((folder) => pathsIn(texts, { ...reading, folder }));
  for (const removed of removedInCode(code)) recordGone(resolve(removed), found);
  if (WRITES_FILE.test(code)) found.written.push(...resolve(readPython(code).strings));
}

type Statement = Pick<Step, "words" | "reading"> &
  Partial<Pick<Step, "feeds" | "read" | "written">>;

function readStep(statement: Statement, follow: Follow, found: Found): void {
  const { words, reading, feeds = "" } = statement;
  const { program, rest } = peeled(words) ?? {};
  if (!program || !rest) return;
  const depth = reading.depth ?? 0;
  const start = words.length - rest.length;
  const here = { ...reading, folder: folderBefore(words.slice(0, start - 1), reading) };
  const readInner = (command: string) => {
    if (depth >= MAX_DEPTH) return;
    readCommand(literal(command), { ...here, depth: depth + 1 }, follow, found);
  };

  const prints = /^(?:echo|printf)$/.test(program);
  if (program === "eval" || (prints && SHELLS.has(feeds))) {
    readInner(withoutRedirections(rest, statement).join(" "));
  }
  // PowerShell's here-string, @'…'@, is printed without any program.
  if ((prints || words[0]?.startsWith("@")) && isInterpreter(feeds))
    readCode(literal(words.join(" ")), here, found);
  const firstShell = words.findIndex((word) => SHELLS.has(programOf(word)) || word === "su");
  for (const [index, word] of rest.entries()) {
    const before = rest[index - 1] ?? program;
    if (isCode(words, start + index) || (isInterpreter(program) && isCodeOption(before))) {
      readCode(literal(word), here, found);
    }
    if (isCode(words, start + index)) {
      if (WRITES_FILE.test(word)) found.written.push(...pathsInCode(literal(word), here));
      const { strings } = readPython(literal(word));
      if (RUNS_PROGRAM.test(word)) [...strings, strings.join(" ")].forEach(readInner);
    }
    const followsShell = firstShell >= 0 && firstShell < start + index;
    if (!/\s|\$\(|`/.test(word) || !isCommand(word, before, program, followsShell)) continue;
    readInner(word);
  }
  const handedOn = rest.slice(commandStart(program, rest));
  if (handedOn.length < rest.length) readStep({ words: handedOn, reading: here }, follow, found);
  if (program === "find") readFind(rest, here, follow, found);
  else if (!PACKERS.has(program)) readRemovals(program, rest, here, found);
  // Read as text, the line may belong to a script that is only being saved.
  else if (follow === asRun)
    readRemovals(program, withoutRedirections(rest, statement), here, found);
  readWrites(program, rest, here, found);
}

/** Where a command begins that the program is given word by word, as in "cmd /c del x"; else 0. */
function commandStart(program: string, rest: readonly string[]) {
  if (program === "for") return rest.indexOf("do") + 1; // in cmd the loop is one statement
  if (!/^(?:cmd|powershell|pwsh)$/.test(program)) return 0;
  return rest.findIndex((word) => RUNS_COMMAND.test(word)) + 1;
}

/** Without the files of "<" and ">", the "2" of "2>", and the "-" that stands for a pipe. */
const withoutRedirections = (words: readonly string[], { read, written }: Statement) =>
  words.filter((word) => !read?.has(word) && !written?.has(word) && !/^[\d-]$/.test(word));

/** Matches code that runs another program. */
const RUNS_PROGRAM = /\b(?:system|popen|run|call|check_\w+|exec\w*|spawn\w*)\(/i;

/** Matches code that opens a file for writing, or copies, saves or creates one. */
const WRITES_FILE = /["'`](?:r\+|[wax])[bt+]*["'`]|write|cop[iy]|save|dump|mkdir|touch|link|>/i;

/** The folder that a wrapper such as "env -C" has its program work in. */
function folderBefore(wrappers: readonly string[], reading: Reading) {
  const named = wrappers.map((word, at) => workFolder(word, wrappers[at - 1])).find(Boolean);
  return (named && operandPath(named, reading)) || reading.folder;
}

/** "-c" introduces a command only for a shell: to grep, for one, it means "count". */
const isCommand = (word: string, before: string, program: string, followsShell: boolean) =>
  /\$\(|`/.test(word) ||
  /^trap$/i.test(before) ||
  (followsShell && (RUNS_COMMAND.test(before) || /^-[a-z]*c$/i.test(before))) ||
  SHELLS.has(program);

function readFind(rest: string[], reading: Reading, follow: Follow, found: Found): void {
  const end = rest.findIndex((word) => /^(?:-.*|\(|!)$/s.test(word));
  const given = pathsIn(end < 0 ? rest : rest.slice(0, end), reading);
  const starts = given.length > 0 ? given : [reading.folder];
  if (rest.includes("-delete")) found.gone.push(...starts);
  for (let at = 0; at < rest.length; at += 1) {
    if (!/^-(?:exec|ok)(?:dir)?$/.test(rest[at] ?? "")) continue;
    const stop = rest.findIndex((word, index) => index > at && (word === ";" || word === "+"));
    const words = rest.slice(at + 1, stop < 0 ? rest.length : stop);
    const run = nothingFound();
    readStep({ words, reading }, follow, run);
    found.gone.push(...run.gone);
    found.written.push(...run.written);
    if (run.gone.length > 0 || run.placeholder) found.gone.push(...starts);
    at += words.length;
  }
}
