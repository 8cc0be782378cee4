// Finds what code deletes or moves away. It rarely names the path in the call itself, so variables
// are followed back to the strings they are made of.
import { readPython } from "./code-strings.ts";
import { TEMPORARY_FILE } from "./values.ts";

const anyOf = (...functions: RegExp[]) =>
  new RegExp(`(?:${functions.map(({ source }) => source).join("|")})\\(`, "gi");

/**
 * The functions of Python, Node and other languages. They remove their first argument, or what stands
 * before the ".".
 */
const REMOVAL = anyOf(
  /\bos\.(?:remove|unlink|rmdir|removedirs|renames?|replace)/,
  /\bshutil\.(?:rmtree|move)/,
  /(?<![.\w]|\bdef |\bfunction )(?:remove|unlink|rmtree)/,
  /\b(?:rm|unlink|rmdir|rename)Sync/,
  /\b(?:fs\w*|promises)["')]*\.(?:rm|unlink|rmdir|rename)/,
  /\bFile(?:Utils)?\.(?:delete|rm\w*|mv)/,
  /\.(?:unlink|rmdir)/,
  // A table's columns are renamed too, but never to a path.
  /(?<=\bPath\([^()\n]{0,200}\))\.(?:rename|replace)/,
  /\.rename(?=\((?!\s*(?:\w+\s*=|["'{]))[^\n]{0,200}(?:\.with_|\.parent\b| \/ ))/,
);

const FOLDER_CHANGE = anyOf(/\bchdir/);

/** What each removal call may take away; nothing for one whose path is only known at run time. */
export const removedInCode = (code: string): string[][] => givenTo(REMOVAL, code);

/** The folders that the code changes to. */
export const foldersInCode = (code: string): string[] => givenTo(FOLDER_CHANGE, code).flat();

const ARGUMENT = /^(?:"[^"\n]*"|'[^'\n]*'|[^(),'"]|\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\))*/;

/** Only so much of a statement is read, or one long line of data would take seconds. */
const MOST_READ = 1_000;

function givenTo(functions: RegExp, code: string): string[][] {
  const calls = [...code.matchAll(functions)];
  const variables = calls.length > 0 ? variablesIn(code) : new Map<string, Origin[]>();
  return calls.map(({ 0: name, index }) => {
    const start = Math.max(code.lastIndexOf("\n", index), code.lastIndexOf(";", index)) + 1;
    const end = index + name.length;
    const before = name.startsWith(".")
      ? code.slice(Math.max(start, index - MOST_READ), index)
      : "";
    // What a file is renamed to is not taken away.
    const argument = name.startsWith(".re")
      ? ""
      : ARGUMENT.exec(code.slice(end, end + MOST_READ))?.[0];
    return stringsBehind(originOf(`${before} ${argument}`), variables);
  });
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
    // A string that begins with a variable is judged by that variable.
    strings: [
      ...strings.filter((text) => !/^(?:$|\$?\{)/.test(text)),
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

function stringsBehind(origin: Origin, variables: Map<string, Origin[]>): string[] {
  const strings = new Set(origin.strings);
  const names = new Set(origin.names);
  for (const name of names) {
    for (const behind of variables.get(name) ?? []) {
      for (const text of behind.strings) strings.add(text);
      for (const other of behind.names) names.add(other);
    }
  }
  if (RUN_TIME.some((name) => names.has(name))) return [];
  // Joined to the home, as in "Path.home() / 'Documents'".
  const isInHome = strings.size > 1 && strings.delete("~");
  return [...strings].flatMap((text) => (isInHome ? [`~/${text}`, text] : [text]));
}
