// The texts that code gives the functions it calls. It rarely names a file in the call itself, so a variable
// stands for what the nearest assignment above gives it.
import { readPython } from "./code-strings.ts";
import { TEMPORARY_FILE } from "./values.ts";
import { UNKNOWN } from "./words.ts";

/** Only so much of a statement is read, or one long line of data would take seconds. */
const MOST_READ = 400;

/** A line, and those behind it in which its list or call goes on. */
const STATEMENT = /(?:[^\n;]|(?<=[([,]|=\s*\{)\n)+/g;

/** How a statement gives names a value. A function's parameters are only known at run time. */
const ASSIGNMENTS = [
  /^(?:.*?[:{])??\s*(?:(?:const|let|var)\s)?(?<names>[\w[{(][\w\s,[\]{}]*)(?::[^=:]*)?=(?![=>])(?<value>.*)/s,
  /\bfor\b[\s(]*(?:(?:const|let|var)\s)?(?<names>[\w[{(][\w\s,()[\]]*?)\s(?:in|of)\s(?<value>.*?)(?::|\)\s*[{\w]|$)/s,
  /^(?<value>.*)\bas\s+(?<names>\w+)/s,
  /^(?<value>.*?)\(?(?<names>\w+)(?:,\s*\w+)*\)?\s*=>/s,
  /\b(?<value>def|function)\b[^(]*\((?<names>[^)]+)/,
];

const VARIABLE = /(?<![.\w'])[A-Za-z_]\w*/g;

const ARGUMENTS = /^(?:[^()]|\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\))*/;
const ARGUMENT = /(?:[^(),[\]]|(?<=[\w)\]])\[[^[\]]*\]|\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\))+/g;
/** As in "check=True" and "{ recursive: true }". */
const OPTION = /^\s*(?:\w+\s*=|\{|$)/;

const MAKES_TEMPORARY = /\bmk[ds]?temp|TemporaryFile|TemporaryDirectory|\btempfile\.|\btmpdir\(/;

/** What is joined to a folder, or found in it, lies there. Of a path, "basename" leaves only the name. */
const JOINED =
  /(?<=\bjoin\([\w.']+),(?:[^()]|\([^()]*\))*|(?<=[\w']\)?)\s\/\s(?:[\w.]+|'\d+'|\([^()]*\))|(?<!\bglob|\bDir)\.r?glob\([^()]*\)|\bbasename\([^()]*\)/g;

const folderOf = (expression: string) =>
  MAKES_TEMPORARY.test(expression) ? "temporary" : expression.replace(JOINED, "");

/** Strings that are put together, or a word that stands for one. */
const TEXT =
  /'\d+'(?:[\s()]*\+[\s()]*'\d+')*|\b(?:temporary|executable|home(?:dir)?(?=\()|argv|environ|env|stdin|input|def|function)\b/g;
/** Any other word's is only known at run time. */
const TEXTS = new Map([
  ["temporary", TEMPORARY_FILE],
  ["executable", "python"],
  ["home", "~"],
  ["homedir", "~"],
]);

/**
 * Returns a function that finds calls in the code. It tells for each of their arguments, or for what
 * stands before the ".", the texts that it is made of.
 */
export function createCallReader(code: string): (calls: RegExp) => string[][][] {
  const { strings, outline } = readTemplates(code);
  const assignments = assignmentsIn(outline);
  const assigned = new Set(assignments.flatMap(({ names }) => names));

  function textsOf(expression: string, at: number, depth: number): string[] {
    let filled = folderOf(expression);
    for (const one of assignments) {
      if (one.index > at || !one.names.some((name) => filled.includes(name))) continue;
      // One in a deeper block may not have run.
      const value = (name: string) => (one.depth > depth ? `${name}, ${one.value}` : one.value);
      filled = filled.replace(VARIABLE, (name) => (one.names.includes(name) ? value(name) : name));
      if (filled.length > MOST_READ) return [UNKNOWN];
      if (!filled.match(VARIABLE)?.some((name) => assigned.has(name))) break;
    }
    const texts = (filled.match(TEXT) ?? []).map((text) =>
      text.startsWith("'")
        ? text.replace(/\D*(\d+)\D*/g, (_, number) => strings[number] ?? "")
        : (TEXTS.get(text) ?? UNKNOWN),
    );
    const named = texts.filter((text) => text && text !== "/");
    if (named.length === 0) return [UNKNOWN];
    // Joined to the home, as in "Path.home() / 'Documents'".
    const others = named.filter((text) => text !== "~");
    const isInHome = others.length > 0 && others.length < named.length;
    return isInHome ? others.flatMap((text) => [`~/${text}`, text]) : named;
  }

  return (calls) =>
    [...outline.matchAll(calls)].map(({ 0: call, index }) => {
      const end = index + call.length;
      const before = outline.slice(Math.max(0, index - MOST_READ), index);
      const line = before.split(/[\n;]/).at(-1) ?? "";
      const depth = line.search(/\S|$/);
      // What a file is renamed to is not taken away.
      if (call.startsWith(".")) return [textsOf(line.split(/:\s/).at(-1) ?? "", index, depth)];
      const args = ARGUMENTS.exec(outline.slice(end, end + MOST_READ))?.[0].match(ARGUMENT) ?? [];
      return args.filter((one) => !OPTION.test(one)).map((one) => textsOf(one, index, depth));
    });
}

/** Also takes templates apart, as f"rm {file}". A variable inside a word only completes a name. */
function readTemplates(code: string) {
  const { strings, outline } = readPython(code);
  const takenApart = outline.replace(/'(\d+)'/g, (literal, number) => {
    const parts = (strings[number] ?? "").split(/(?<![^\s"'])[$#]?\{(\w+)[^{}]*\}/);
    const joined = parts.map((part, at) => (at % 2 ? part : `'${strings.push(part) - 1}'`));
    return parts.length > 1 ? `(${joined.join(" + ")})` : literal;
  });
  return { strings, outline: takenApart };
}

/** The nearest to the end come first. */
function assignmentsIn(outline: string) {
  const statements = [...outline.matchAll(STATEMENT)].reverse();
  return statements.flatMap(({ 0: whole, index }) => {
    const statement = whole.slice(0, MOST_READ);
    if (/\bimport\b|\brequire\(/.test(statement)) return [];
    // What stands behind "if" may not run, as what is in a deeper block.
    const depth = /^\s*(?:(?:if|el)\w*\b.*)?/.exec(statement)?.[0].length ?? 0;
    return ASSIGNMENTS.flatMap((form) => {
      const { names, value = "" } = form.exec(statement)?.groups ?? {};
      return names
        ? { names: names.split(/\W+/).filter(Boolean), value: folderOf(value), index, depth }
        : [];
    });
  });
}
