// Reads from a shell command which files it takes away and which it writes, with everything it hands to
// another shell.
import { isCode, readPython } from "./code-strings.ts";
import { asRun, type Follow, type Step } from "./follow.ts";
import { pathsInCode, RUNS_COMMAND } from "./named-paths.ts";
import {
  type Found,
  nothingFound,
  PACKERS,
  pathsIn,
  readRemovals,
  readWrites,
  SHELLS,
  takeAway,
} from "./program-changes.ts";
import { peeled, workFolder } from "./programs.ts";
import { withoutStoredTexts } from "./spellings.ts";
import { operandPath, type Reading } from "./values.ts";
import { literal } from "./words.ts";

const MAX_DEPTH = 4;

/** A call of one of the functions, with its first argument where that is plain text. */
const callOf = (...functions: RegExp[]) =>
  new RegExp(
    `(?:${functions.map(({ source }) => source).join("|")})\\(\\s*(?:"([^"\\n]*)"|'([^'\\n]*)')?`,
    "gi",
  );

const DOTNET_REMOVAL = callOf(/\[(?:System\.)?IO\.(?:File|Directory)\]::(?:Delete|Move)/);

/** Of Python, Node and others. */
const OTHER_REMOVAL = callOf(
  /\bos\.(?:remove|unlink|rmdir|removedirs|renames?|replace)/,
  /\bshutil\.(?:rmtree|move)/,
  /(?<![.\w])(?:remove|unlink|rmtree)/,
  /\.(?:unlink|rmdir)/,
  /\b(?:rm|unlink|rmdir|rename)Sync/,
  /\bpromises\.(?:rm|rename)/,
  /\bFile\.delete/,
);

/** Also inside quotes, where it may be meant for another shell. */
const REDIRECTION = />[>&|]?\s*("[^"]*"|'[^']*'|[^\s;&|<>()]+)/g;

/** Reads a command, followed in one of the two ways, with everything it hands to another shell. */
export function readCommand(command: string, reading: Reading, follow: Follow, found: Found): void {
  let last = reading;
  for (const step of follow(command, reading)) {
    readStep(step, follow, found);
    found.written.push(...pathsIn([...step.written], step.reading));
    last = { ...step.reading, folder: step.leadsTo ?? step.reading.folder };
  }
  const removals = [
    ...command.matchAll(DOTNET_REMOVAL),
    ...withoutStoredTexts(command).matchAll(OTHER_REMOVAL),
  ];
  for (const [, double, single] of removals) {
    takeAway(pathsIn([double ?? single ?? ""], last), found);
  }
  for (const [, target = ""] of command.matchAll(REDIRECTION)) {
    found.written.push(...pathsIn([target.replace(/^["']|["']$/g, "")], last));
  }
}

type Statement = Pick<Step, "words" | "reading" | "feeds">;

function readStep({ words, reading, feeds = "" }: Statement, follow: Follow, found: Found): void {
  const { program, rest } = peeled(words) ?? {};
  if (!program || !rest) return;
  const depth = reading.depth ?? 0;
  const start = words.length - rest.length;
  const here = { ...reading, folder: folderBefore(words.slice(0, start - 1), reading) };
  const readInner = (command: string) => {
    if (depth >= MAX_DEPTH) return;
    readCommand(literal(command), { ...here, depth: depth + 1 }, follow, found);
  };

  const isPrintedToShell = /^(?:echo|printf)$/.test(program) && SHELLS.has(feeds);
  if (program === "eval" || isPrintedToShell) readInner(rest.join(" "));
  for (const [index, word] of rest.entries()) {
    if (isCode(words, start + index)) {
      if (WRITES_FILE.test(word)) found.written.push(...pathsInCode(literal(word), here));
      const { strings } = readPython(literal(word));
      if (RUNS_PROGRAM.test(word)) [...strings, strings.join(" ")].forEach(readInner);
    }
    if (!/\s|\$\(|`/.test(word) || !isCommand(word, rest[index - 1] ?? program, program)) continue;
    const { placeholder } = found;
    readInner(word);
    // What a script tidies up at its end is mostly a temporary file of its own.
    if (program === "trap") found.placeholder = placeholder;
  }
  if (program === "find") readFind(rest, here, follow, found);
  // A script that is only written may well pack files; the text alone doesn't tell.
  else if (follow === asRun || !PACKERS.has(program)) readRemovals(program, rest, here, found);
  readWrites(program, rest, here, found);
}

/** In code: what runs another program. */
const RUNS_PROGRAM = /\b(?:system|popen|run|call|check_\w+|exec\w*|spawn\w*)\(/i;

/** In code: a file opened for more than reading, and what copies, saves or makes one. */
const WRITES_FILE = /["'`](?:r\+|[wax])[bt+]*["'`]|write|cop[iy]|save|dump|mkdir|touch|link|>/i;

/** The folder that a wrapper such as "env -C" has its program work in. */
function folderBefore(wrappers: readonly string[], reading: Reading) {
  const named = wrappers.map((word, at) => workFolder(word, wrappers[at - 1])).find(Boolean);
  return (named && operandPath(named, reading)) || reading.folder;
}

const isCommand = (word: string, before: string, program: string) =>
  /\$\(|`/.test(word) ||
  /^trap$/i.test(before) ||
  RUNS_COMMAND.test(before) ||
  /^-[a-z]*c$/i.test(before) ||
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
    readStep({ words, reading, feeds: undefined }, follow, run);
    found.gone.push(...run.gone);
    found.written.push(...run.written);
    if (run.gone.length > 0 || run.placeholder) found.gone.push(...starts);
    at += words.length;
  }
}
