// What the code does that a command gives an interpreter. Code rarely names the path in the call itself,
// so for what it deletes or moves away, variables are followed back to the strings they are made of.
import { readPython, stringsIn, withoutProse } from "./code-strings.ts";
import { piecesOf } from "./named-paths.ts";
import { SHELLS } from "./programs.ts";
import { lastName, TEMPORARY_FILE } from "./values.ts";
import { UNKNOWN } from "./words.ts";

/** A call's opening. Perl and Ruby need no parenthesis. */
const CALL = /\s*(?:\(|\s(?=["'$@<]|(?:glob|for|POSIX)\b))/;

/**
 * Leaves out a table's functions of the same names, as in "df.index.rename('Day')" and
 * "sales.groupby('day').sum().rename('Sum')".
 */
const onPath = ({ source }: RegExp) =>
  new RegExp(
    String.raw`(?=\.re)(?<!\bdf\d*(?:\.\w+|\[[^[\]]*\])*|\[["'][^[\]]*\](?=\.replace|\.rename\(["'])|\b(?:sum|mean|count|size|value_counts|nunique|max|min|agg)\([^()]*\)\s*)${source}`,
  );

/**
 * The functions that take a file away: their first argument, or what stands before the ".". Some names
 * mean a file only in code that also holds `beside`.
 */
const REMOVALS: { name: RegExp; beside?: RegExp }[] = [
  {
    name: /\b(?:os|shutil|fs\w*|promises|File|FileUtils|Dir|Deno|send2trash)\b["')]*\.(?:send2trash|remove|unlink|rm|rename|replace|move|mv|delete)\w*/,
  },
  {
    // R renames the columns of a table by "new = old".
    name: /(?<![.\w$]|\bdef |\bfunction )(?:remove|unlink|rmtree|rename(?!\((?:[^(){}>]|\([^()]*\))*=(?!>))|rmdir|rmSync|send2trash)(?:Sync)?/,
  },
  { name: /(?<![.\w$]|\bdef |\bfunction )(?:move|rm)/, beside: /\b(?:shutil|fs|File::Copy)\b/ },
  { name: /\b(?:delete|move)/, beside: /\bFinder\b/ },
  { name: /\.(?:unlink|rmdir)/ },
  { name: /\bfile\.(?:remove|rename)/ }, // in R
  // Tables, texts and dates give these other arguments.
  {
    name: onPath(/\.rename(?=\((?!\s*(?:\w+\s*=|\{|lambda\b|str\.)))/),
    beside: /\bPath\b/,
  },
  {
    name: onPath(
      /\.replace(?=\((?!\s*(?:\w+\s*=|\{))(?:[^(),'"]|'[^'\n]*'|"[^"\n]*"|\([^()]*\)){1,200}\))/,
    ),
    beside: /\bPath\b/,
  },
];

const FOLDER_CHANGE = /\bchdir\s*\(|\bcwd\s*[:=]/g;

const RUNS_PROGRAM =
  /\b(?:subprocess|child_process|popen|spawn\w*)\b|(?<!\.)\b(?:system|exec\w*)\s*["'(]|\bos\.(?:system|exec)/i;

/** Such a call of Python's or JavaScript's, up to the program's name where the code gives one. */
const RUNS_NAMED =
  /(?<!\bdef |\bfunction )\b(?:run|call|check_(?:call|output)|get(?:status)?output|create_subprocess_\w+|system|popen|exec(?!ut)\w*|spawn\w*)\s*\(\s*(?:\[\s*)?(?<name>[rf]?["'`]|sys\.executable\b)?/gi;

/** Opens a file for writing, or copies, saves or creates one. */
const WRITES_FILE =
  /["'`](?:r\+|[wax])[bt+]*["'`]|write|cop[iy]|save|dump|mkdir|touch|link|\bto_|>/i;

/** What the code does, by the strings that name it. */
export function readProgram(code: string) {
  const strings = stringsIn(code);
  const removed = removedInCode(code);
  return {
    paths: strings,
    /** Undefined when it takes nothing away. */
    removed: removed?.length === 0 ? [UNKNOWN, ...piecesOf(code, false)] : removed,
    written: WRITES_FILE.test(code) ? strings : [],
    /** The folders that it changes to. */
    folders: stringsGivenTo(FOLDER_CHANGE, code) ?? [],
    commands: RUNS_PROGRAM.test(code) ? commandsIn(code, strings) : [],
  };
}

/** What it may run: any of its strings, unless each call that runs a program names it. */
function commandsIn(code: string, strings: readonly string[]): string[] {
  const any = [strings.join(" "), ...strings];
  if (!/\b(?:subprocess|child_process|os\.system)\b/.test(code)) return any;
  const variables = variablesIn(code);
  const outline = withoutProse(code);
  const commands: string[] = [];
  for (const { 0: call, index, groups } of outline.matchAll(RUNS_NAMED)) {
    const start = index + call.indexOf("(");
    const args = ARGUMENTS.exec(outline.slice(start, start + MOST_READ))?.[0];
    if (!groups?.["name"] || !args) return any;
    // In their order, since "mv" takes away all but the last, and each with the "(" or "," before it.
    const given = [...args.slice(1, -1).matchAll(EACH_ARGUMENT)].map(
      ({ 0: { length }, index: at }) => originOf(code.slice(start + at, start + at + 1 + length)),
    );
    const texts = given.flatMap((origin) => textsBehind([origin], variables).texts);
    const { isOpen } = textsBehind(given, variables);
    // A list or text of several lines isn't followed, nor is a folder's content.
    const isUnclear = (name: string) =>
      variables.has(name) &&
      textsBehind([{ strings: [], names: [name] }], variables).texts.length === 0;
    if (isOpen || given.some(({ names }) => names.some(isUnclear))) {
      if (texts.some((text) => SHELLS.has(lastName(text)))) return any;
      commands.push([texts[0], UNKNOWN].join(" "));
    }
    // One with a blank may be a command by itself, as behind "sh -c".
    commands.push(texts.join(" "), ...texts.filter((text) => /\s/.test(text)));
  }
  return commands.length > 0 ? commands : any;
}

/** None when it is only known at run time. */
function removedInCode(code: string): string[] | undefined {
  const names = REMOVALS.flatMap(({ name, beside }) => (beside?.test(code) === false ? [] : name));
  const calls = new RegExp(`(?:${names.map(({ source }) => source).join("|")})${CALL.source}`, "g");
  return stringsGivenTo(calls, code);
}

const ARGUMENT = /^(?:"[^"\n]*"|'[^'\n]*'|[^(),'"]|\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\))*/;
const EACH_ARGUMENT = new RegExp(`${ARGUMENT.source.slice(1, -1)}+`, "g");

const ARGUMENTS = /^\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\)/;

/** Only so much of a statement is read, or one long line of data would take seconds. */
const MOST_READ = 400;

function stringsGivenTo(functions: RegExp, code: string): string[] | undefined {
  const given = [...withoutProse(code).matchAll(functions)].map(({ 0: name, index }) => {
    // What a file is renamed to is not taken away.
    if (!name.startsWith(".")) {
      const end = index + name.length;
      return ARGUMENT.exec(code.slice(end, end + MOST_READ))?.[0] ?? "";
    }
    const before = code.slice(Math.max(0, index - MOST_READ), index);
    return before.slice(Math.max(before.lastIndexOf("\n"), before.lastIndexOf(";")) + 1);
  });
  return given.length > 0 ? stringsBehind(given.map(originOf), variablesIn(code)) : undefined;
}

/** What an expression is made of. */
type Origin = { strings: string[]; names: string[] };

const MAKES_TEMPORARY = /\bmk[ds]?temp|TemporaryFile|TemporaryDirectory|\btempfile\.|\btmpdir\(/;
const HOME = /\bhome(?:dir)?\(\)/;
/** Gives a copy the name of the file it was made from, which lies elsewhere. */
const BARE_NAME = /\bbasename\([^()]*\)|(?<=\/ )[\w.]+\.(?:name|stem)\b/g;

function originOf(expression: string): Origin {
  if (MAKES_TEMPORARY.test(expression)) return { strings: [TEMPORARY_FILE], names: [] };
  const { strings, rest } = readPython(expression.replace(BARE_NAME, ""));
  const filledIn = strings.flatMap((text) => text.match(/(?<=\{)\w+/g) ?? []);
  return {
    // A string that begins with a variable is judged by that variable, and "/" only joins others.
    strings: [
      ...strings.filter((text) => !/^(?:\/?$|\$?\{)/.test(text)),
      ...(HOME.test(rest) ? ["~"] : []),
    ],
    names: [...(rest.match(/[A-Za-z_]\w*/g) ?? []), ...filledIn],
  };
}

/** How a statement gives names a value: the names, and what the value is made of. */
const BINDINGS = [
  /^(?:.*?[:{(])??\s*(?:(?:const|let|var)\s)?(?<names>[\w[{(][\w\s,[\]{}]*)(?::[^=:]*)?=(?![=>])(?<value>.*)/s,
  /\bfor\b[\s(]*(?:(?:const|let|var)\s)?(?<names>[\w[{(][\w\s,()[\]]*)\s(?:in|of)\s(?<value>.*)/s,
  /^(?<value>.*)\bas\s+(?<names>\w+)/s,
  /\b(?<names>\w+)\)?\s*=>/,
  /\b(?:def|function)\b[^(]*\((?<names>[^)]+)/,
];

/** Whatever comes from one of these, a function's parameters among them, is only known at run time. */
const RUN_TIME = ["argv", "environ", "env", "stdin", "input", "def", "function"];

function variablesIn(code: string): Map<string, Origin[]> {
  const variables = new Map<string, Origin[]>();
  for (const whole of code.split(/[\n;]/)) {
    const statement = whole.slice(0, MOST_READ);
    if (/\bimport\b|\brequire\(/.test(statement)) continue;
    for (const binding of BINDINGS) {
      const { names, value = statement } = binding.exec(statement)?.groups ?? {};
      if (!names) continue;
      const origin = originOf(value);
      for (const name of names.match(/\w+/g) ?? []) {
        const origins = variables.get(name) ?? [];
        variables.set(name, origins);
        origins.push(origin);
      }
    }
  }
  return variables;
}

/** The strings that the expressions are made of, and whether they also depend on the run. */
function textsBehind(given: readonly Origin[], variables: Map<string, Origin[]>) {
  const strings = new Set(given.flatMap((origin) => origin.strings));
  const names = new Set(given.flatMap((origin) => origin.names));
  for (const name of names) {
    for (const behind of variables.get(name) ?? []) {
      for (const text of behind.strings) strings.add(text);
      for (const other of behind.names) names.add(other);
    }
  }
  return { texts: [...strings], isOpen: RUN_TIME.some((name) => names.has(name)) };
}

function stringsBehind(given: readonly Origin[], variables: Map<string, Origin[]>): string[] {
  const { texts, isOpen } = textsBehind(given, variables);
  if (isOpen) return [];
  const strings = new Set(texts);
  // Joined to the home, as in "Path.home() / 'Documents'".
  const isInHome = strings.size > 1 && strings.delete("~");
  return [...strings].flatMap((text) => (isInHome ? [`~/${text}`, text] : [text]));
}
