// What the code does that a command gives an interpreter: what it takes away, writes and runs.
import { stringsIn } from "./code-strings.ts";
import { createCallReader } from "./code-values.ts";
import { piecesOf } from "./named-paths.ts";
import { SHELLS } from "./programs.ts";
import { lastName } from "./values.ts";
import { UNKNOWN } from "./words.ts";

/**
 * The calls that take a file away: their first argument, or what stands before the ".". Some names mean
 * a file only in code that also holds `beside`.
 */
const REMOVALS: { call: RegExp; beside?: RegExp }[] = [
  {
    call: /(?:\b(?:os|shutil|fs\w*|promises|[Ff]ile|FileUtils|Dir|Deno|send2trash)|require\('\d+'\))\.(?:send2trash|remove|unlink|rm|rename|replace|move|mv|delete)\w*/,
  },
  {
    // R renames the columns of a table by "new = old".
    call: /(?<![.\w$]|\bdef |\bfunction )(?:remove|unlink|rmtree|rename(?!\([^{}>]*=[^>])|rmdir|rmSync|send2trash)(?:Sync)?/,
  },
  { call: /(?<![.\w$]|\bdef |\bfunction )(?:move|rm)/, beside: /\b(?:shutil|fs|File::Copy)\b/ },
  { call: /\b(?:delete|move)/, beside: /\bFinder\b/ },
  { call: /\.(?:unlink|rmdir)/ },
  {
    // Tables, their columns, texts and dates have these too, and mostly give them other arguments.
    call: /(?<!\bdf\d*(?:\.\w+|\[[^[\]]*\])*|\.(?:sum|mean|count|size|value_counts|nunique|max|min|agg)\([^()]*\)\s*|\['\d+'\](?=\.replace|\.rename\('))\.(?:rename|replace)(?=\((?!\s*(?:\{|lambda\b|str\.))(?:[^(),=]|\([^()]*\))+\))/,
    beside: /\bPath\b/,
  },
];

/** A call's opening. Perl and Ruby need no parenthesis. */
const OPENING = /\s*(?:\(|\s(?=['$@<]|(?:glob|for|POSIX)\b))/;

const FOLDER_CHANGE = /\bchdir\s*\(|\bcwd\s*[:=]/g;

const RUNS_PROGRAM =
  /\b(?:subprocess|child_process|popen|spawn\w*)\b|(?<!\.)\b(?:system|exec\w*)\s*["'(]|\bos\.(?:system|exec)/i;

const RUNS_NAMED =
  /(?<!\bdef |\bfunction )\b(?:run|call|check_(?:call|output)|get(?:status)?output|create_subprocess_\w+|system|popen|exec(?!ut)\w*|spawn\w*)\s*\(/gi;

/** Opens a file for writing, or copies, saves or creates one. */
const WRITES_FILE =
  /["'`](?:r\+|[wax])[bt+]*["'`]|write|cop[iy]|save|dump|mkdir|touch|link|\bto_|>/i;

/** What the code does, by the strings that name it. */
export function readProgram(code: string) {
  const strings = stringsIn(code);
  const givenTo = createCallReader(code);
  const calls = REMOVALS.flatMap(({ call, beside }) => (beside?.test(code) === false ? [] : call));
  const names = calls.map(({ source }) => source).join("|");
  const removals = givenTo(new RegExp(`(?:${names})${OPENING.source}`, "g"));
  const files = removals.flatMap(([file = [UNKNOWN]]) => file);
  const removed = files.includes(UNKNOWN) ? [UNKNOWN, ...piecesOf(code, false)] : files;
  return {
    paths: strings,
    /** Undefined when it takes nothing away. */
    removed: removals.length > 0 ? removed : undefined,
    written: WRITES_FILE.test(code) ? strings : [],
    /** The folders that it changes to. */
    folders: givenTo(FOLDER_CHANGE).flatMap(([folder = []]) => folder),
    commands: RUNS_PROGRAM.test(code) ? commandsIn(givenTo(RUNS_NAMED), strings) : [],
  };
}

/** What it may run: any of its strings, unless each call that runs a program names it. */
function commandsIn(calls: readonly string[][][], strings: readonly string[]): string[] {
  const isNamed = ([program = UNKNOWN, ...args]: readonly string[]) =>
    program !== UNKNOWN && !(SHELLS.has(lastName(program)) && args.includes(UNKNOWN));
  return calls.length > 0 && calls.every((words) => isNamed(words.flat()))
    ? calls.map((words) => words.flat().join(" "))
    : [strings.join(" "), ...strings];
}
