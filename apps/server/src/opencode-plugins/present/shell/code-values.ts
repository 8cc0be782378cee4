// The texts that code gives the functions it calls. It rarely names a file in the call itself, so a
// variable stands for what the nearest assignment above gives it.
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

const ARGUMENTS = /^(?:[^()]|\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\))*/;
const ARGUMENT = /(?:[^(),[\]]|(?<=[\w)\]])\[[^[\]]*\]|\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\))+/g;
/** As in "check=True" and "{ recursive: true }". */
const OPTION = /^\s*(?:\w+\s*=|\{|$)/;

const MAKES_TEMPORARY = /\bmk[ds]?temp|TemporaryFile|TemporaryDirectory|\btempfile\.|\btmpdir\(/;

/** What is joined to a folder or found in it lies there, and "basename" leaves only a name. */
const JOINED =
  /(?<=\bjoin\([\w.']+),(?:[^()]|\([^()]*\))*|(?<=[\w']\)?)\s\/\s(?:[\w.]+|'\d+'|\([^()]*\))|(?<!\bglob|\bDir)\.r?glob\([^()]*\)|\bbasename\([^()]*\)/g;

const folderOf = (expression: string) =>
  MAKES_TEMPORARY.test(expression) ? "TEMPORARY_FILE" : expression.replace(JOINED, "");

/** Strings that are put together, or a word that stands for one. */
const TEXT =
  /'\d+'(?:[\s()]*\+[\s()]*'\d+')*|\b(?:home(?=(?:dir)?\()|(?:TEMPORARY_FILE|executable|argv|environ|env|stdin|input|def|function)\b)/g;
/** The others are only known at run time. */
const KNOWN: Record<string, string> = { TEMPORARY_FILE, executable: "python", home: "~" };

/** As in f"rm {file}". A variable inside a word only completes a name. */
const TEMPLATE = /(?<![^\s"'])[$#]?\{(\w+)[^{}]*\}/;

/**
 * Returns a function that finds calls in the code. It tells for each of their arguments, or for what
 * stands before the ".", the texts that it is made of.
 */
export function createCallReader(code: string): (calls: RegExp) => string[][][] {
  const { strings, outline: whole } = readPython(code);
  const outline = whole.replace(/'(\d+)'/g, (literal, number) => {
    const parts = (strings[number] ?? "").split(TEMPLATE);
    const joined = parts.map((part, at) => (at % 2 ? part : `'${strings.push(part) - 1}'`));
    return parts.length > 1 ? `(${joined.join(" + ")})` : literal;
  });
  const assignments = assignmentsIn(outline);
  const textOf = (part: string) =>
    part.startsWith("'")
      ? part.replace(/\D*(\d+)\D*/g, (_, number) => strings[number] ?? "")
      : (KNOWN[part] ?? UNKNOWN);

  function textsOf(expression: string, at: number, depth: number): string[] {
    let filled = folderOf(expression);
    for (const { names, value, index, depth: ownDepth } of assignments) {
      if (index > at || filled.search(names) < 0) continue;
      // One in a deeper block may not have run.
      filled = filled.replace(names, (name) => (ownDepth > depth ? `${name}, ${value}` : value));
      if (filled.length > MOST_READ) return [UNKNOWN];
    }
    const texts = (filled.match(TEXT) ?? []).map(textOf).filter((text) => !/^\/?$/.test(text));
    // Joined to the home, as in "Path.home() / 'Documents'".
    const isInHome = texts.length > 1 && texts.includes("~");
    if (isInHome) return texts.flatMap((text) => (text === "~" ? [] : [`~/${text}`, text]));
    return texts.length > 0 ? texts : [UNKNOWN];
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

/** The nearest to the end come first. */
function assignmentsIn(outline: string) {
  const statements = [...outline.matchAll(STATEMENT)].reverse();
  return statements.flatMap(({ 0: whole, index }) => {
    const statement = whole.slice(0, MOST_READ);
    if (/\bimport\b|\brequire\(/.test(statement)) return [];
    // What stands behind "if" may not run, as what is in a deeper block.
    const depth = /^\s*(?:(?:if|el)\w*\b.*)?/.exec(statement)?.[0].length ?? 0;
    return ASSIGNMENTS.flatMap((form) => {
      const found = form.exec(statement)?.groups;
      const all = found?.["names"]?.match(/\w+/g)?.join("|");
      if (!all) return [];
      const names = new RegExp(`(?<![.\\w'])(?:${all})\\b`, "g");
      return { names, value: folderOf(found?.["value"] ?? ""), index, depth };
    });
  });
}
