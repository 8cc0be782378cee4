// What the code does that a command gives an interpreter: what it takes away, writes and runs. It is
// read statement by statement, and a variable stands for the texts that it was last given.
import { hasWildcards } from "../shell-wildcards.ts";
import { statementsOf, stringsIn } from "./code-strings.ts";
import { SHELLS } from "./programs.ts";
import { lastName, TEMPORARY_FILE } from "./values.ts";
import { UNKNOWN } from "./words.ts";

/** The calls that take a file away, each with the word before it, as in "os .remove". */
const REMOVALS = [
  / \.?(?:unlink|rmdir|rmtree|rm_r?f|remove_tree|removedirs|send2trash|rmSync)/,
  /^[.']?(?:os|shutil|fs.*|promises|file|fileutils|dir|deno) \.(?:re(?:move|name|place)|move|mv|rm|del)/i,
  / (?:remove|move|rm|renameSync)$|^to delete$/,
];

const RUNS =
  /^\.?(?:run|call|check_(?:call|output)|get(?:status)?output|create_subprocess_\w+|system|popen|exec(?!ut)\w*|spawn\w*)$/i;
const RUNS_PROGRAM = /\b(?:subprocess|child_process|popen|spawn\w*|os\.(?:system|exec\w*))\b/i;
/** Functions that need no module. Texts often hold these words, so only a call counts. */
const RUNS_ITSELF = /^(?:system|exec(?!ut)\w*)$/i;

/** Opens a file for writing, or copies, saves or creates one. */
const WRITES_FILE =
  /["'`](?:r\+|[wax])[bt+]*["'`]|write|cop[iy]|save|dump|mkdir|touch|link|\bto_|>/i;

/** What opens a file for writing: the mode, or JavaScript's own function for it. */
const WRITE_MODE = /^'(?:r\+|[wax])[bt+]*$|^\.?createWriteStream$/;
/** Methods that write the file that they are given first, or the one that they belong to. */
const SAVES =
  /^\.(?:save|to_(?!date|num|time)|im(?:write|save)|write_)\w*$|^\.?(?:write|append)File/;
const SAVES_ITSELF =
  /^\.(?:write_(?:text|bytes)\b|save\w*$|open (?:mode : )?'(?:r\+|[wax])[bt+]*$)/;

/** Words that stand for a text. What is read from a file has nothing to do with the file's name. */
const KNOWN: [word: RegExp, text: string][] = [
  [/^\.?(?:mk[ds]?temp|tempnam|tmpdir|gettempdir|Temporary|NamedTemp)/, TEMPORARY_FILE],
  [/^\.home(?:dir)?$/, "~"],
  [/^\.executable$/, "python"],
  [/^\.?(?:open|read(?!dir|lines?$)\w*|loads?|input|argv|env\w*|groupby)$|^[$@]|^\.\[/, UNKNOWN],
];

/** What the code does, by the strings that name it. */
export function readProgram(code: string) {
  const variables = new Map<string, { texts: string[]; indent: number }[]>();
  const removed: string[] = [];
  const folders: string[] = [];
  const runs: string[][] = [];
  /** The words of all that a variable is given, or a function ("save 0" is its first argument), or that one returns. */
  const given = new Map<string, string[]>();
  /** The words that name the files it writes. */
  const saved = new Set<string>();
  let runsProgram = RUNS_PROGRAM.test(code);
  /** That of the present statement, and the function that began last. */
  let indent = 0;
  let functionName = "";

  for (const { words, indent: ownIndent } of statementsOf(code)) {
    indent = ownIndent;
    if (/^(?:def|function)$/.test(words[0] ?? "")) functionName = words[1] ?? "";
    readAssignments(words);
    readCalls(words);
  }

  function readAssignments(words: string[]) {
    // From the right: "x for y in z" uses the value of y.
    for (const [at, word] of [...words.entries()].reverse()) {
      const [before, behind] = [words.slice(0, at), words.slice(at + 1)];
      const isLoop = before.findLast((one) => /^(?:for|in|of|if)$/.test(one)) === "for";
      if (before.includes("import") || behind[0] === "require") continue;
      if (word === "as") assign(behind.slice(0, 1), before);
      else if (word === "def" || word === "function") {
        const names = behind.filter((_, index) => /^[(,]$/.test(behind[index - 1] ?? ""));
        assign(names, []);
        for (const [index, name] of names.entries()) {
          give(name, [...before, `${behind[0]} ${index}`]);
        }
      } else if (word === "=>") {
        // As in "files.forEach((file) => …)".
        const start = before.at(-1) === ")" ? before.lastIndexOf("(") : at - 1;
        for (const name of before.slice(start)) give(name, before.slice(0, start));
      } else if (word === "return") give(functionName, behind);
      else if (/^(?:\+=|\.(?:append|extend|push))$/.test(word)) give(before.at(-1), behind);
      else if (word === "=" || (isLoop && /^(?:in|of)$/.test(word))) {
        // The last of "self.folder", and all of "a, b".
        assign(
          before.filter((_, index) => /^[[=]$/.test(before[index + 1] ?? "=")),
          behind,
        );
      }
    }
  }

  function assign(names: string[], value: string[]) {
    const all = textsOf(value);
    for (const [at, name] of names.entries()) {
      give(name, value);
      const texts = all.length === names.length ? all.slice(at, at + 1) : all;
      const former = indent > 0 ? (variables.get(name) ?? []).slice(-5) : [];
      variables.set(name, [...former, { texts, indent }]);
    }
  }

  function give(name = "", words: string[]) {
    const all = given.get(name) ?? [];
    all.push(...words);
    if (/\w/.test(name)) given.set(name, all);
  }

  /** What a variable holds. An assignment in a deeper block may not have run. */
  function heldBy(name: string): string[] | undefined {
    const all = variables.get(name);
    const nearest = all?.findLastIndex((one) => one.indent <= indent) ?? 0;
    return all?.slice(Math.max(0, nearest)).flatMap(({ texts }) => texts);
  }

  /**
   * The texts that an expression stands for, one for each item of a list. A path begins with its
   * folder, so the first word that is known tells where it lies.
   */
  function textsOf(expression: string[]): string[] {
    const texts: string[] = [];
    let isFound = false;
    for (const word of expression) {
      const string = word.startsWith("'") ? filled(word.slice(1)) : undefined;
      if (string && texts.at(-1) === "~") texts.splice(-1, 1, `~/${string}`);
      if (word === "[") isFound = false;
      // Something behind "%s/a" and "{}/a" begins them.
      if (isFound || /^'(?:%s|\{\d*\})./.test(word)) continue;
      const known = string ?? KNOWN.find(([name]) => name.test(word))?.[1];
      const found = heldBy(word) ?? (known === undefined ? [] : [known]);
      texts.push(...found);
      isFound = found.length > 0;
    }
    return texts.length > 0 ? texts : [UNKNOWN];
  }

  /** The string with its variables filled in. One inside a word only completes a name. */
  function filled(text: string): string {
    const variable = /(?<![^\s"'])(?:[$#]?\{(\w+)[^{}]*\}|(\$\w+))/g;
    return text.replace(variable, (_, name, own) => heldBy(name ?? own)?.[0] ?? own ?? UNKNOWN);
  }

  function readCalls(words: string[]) {
    for (const [at, call] of words.entries()) {
      const [last = "", next = ""] = [words[at - 1], words[at + 1]];
      // Perl and Ruby need no parentheses.
      const isCall = /^(?:[('$].*|glob|for|POSIX|<)$/s.test(next) || call === "cwd";
      if (!/^\.?\w/.test(call) || !isCall || last === "def") continue;
      const args = words.slice(/^[(:]/.test(next) ? at + 2 : at + 1);
      const start = Math.max(words.lastIndexOf(":", at), words.lastIndexOf("=", at)) + 1;
      const owner = words.slice(start, at);
      const path = textsOf(owner);
      const isAlone = args[0] === ")" || args[1] === ":";
      const file = isAlone ? path : textsOf(args.slice(0, args.indexOf(",") >>> 0));
      // Tables have "rename", too, with options or with a "{", which begins a statement.
      const isTable = args.length === 0 || args.includes(":");
      const isText = call === ".replace" && (args.includes(",") || path.includes(UNKNOWN));
      // As in "os.remove" and "require('fs').rm".
      const name = `${last === ")" ? words[at - 2] : last} ${call}`;
      if (REMOVALS.some((one) => one.test(name)) || (call === "rename" && !isTable)) {
        removed.push(...file);
      } else if (/^\.re(?:name|place)$/.test(call) && !isTable && !isText) {
        if (!path.includes(UNKNOWN) || file.includes(UNKNOWN)) removed.push(...path);
      }
      if (/chdir$|^cwd$/.test(call)) folders.push(...file);
      if (RUNS.test(call)) runs.push(textsOf(args));
      readSaving(call, owner, argumentsOf(args));
      runsProgram ||= RUNS_ITSELF.test(call);
    }
  }

  function readSaving(call: string, owner: string[], args: string[][]) {
    for (const [at, words] of args.entries()) give(`${call} ${at}`, words);
    const [first = [], ...others] = args;
    give(`${first[0]} 0`, others.flat()); // as in "map(save, files)"
    const opens = others.some((words) => WRITE_MODE.test(words.at(-1) ?? ""));
    // "tree.write(x)" writes the file x, but an open file or archive only writes x into itself.
    const own = given.get(owner.at(-1) ?? "");
    const isTree = call === ".write" && own?.every((word) => !WRITE_MODE.test(word));
    const isOwn = SAVES_ITSELF.test([call, ...first.slice(0, 3)].join(" "));
    const file = isOwn ? owner : opens || isTree || SAVES.test(call) ? first : [];
    for (const word of file) saved.add(word);
  }

  for (const word of saved) for (const one of given.get(word) ?? []) saved.add(one);
  const strings = stringsIn(code);
  // What a wildcard finds may be gigabytes that are only read, and "*" may be a mere text.
  const mayBeWritten = (text: string) => !hasWildcards(text) || saved.has(`'${text}`);
  return {
    paths: strings,
    /** Undefined when it takes nothing away. */
    removed: removed.length > 0 ? removed : undefined,
    written: WRITES_FILE.test(code) ? strings.filter(mayBeWritten) : [],
    /** The folders that it changes to. */
    folders,
    commands: runsProgram ? commandsIn(runs, strings) : [],
  };
}

/** The words of each argument, from those behind the opening parenthesis. */
function argumentsOf(words: readonly string[]): string[][] {
  const found: string[][] = [[]];
  let depth = 0;
  for (const word of words) {
    depth += word === "(" ? 1 : word === ")" ? -1 : 0;
    if (depth < 0) break;
    if (word === "," && depth === 0) found.push([]);
    else found.at(-1)?.push(word);
  }
  return found;
}

/** What it may run: any of its strings, unless each call that runs a program names it. */
function commandsIn(calls: readonly string[][], strings: readonly string[]): string[] {
  const isNamed = ([program = UNKNOWN, ...args]: readonly string[]) =>
    program !== UNKNOWN && !(SHELLS.has(lastName(program)) && args.includes(UNKNOWN));
  return calls.length > 0 && calls.every(isNamed)
    ? calls.map((words) => words.join(" "))
    : [strings.join(" "), ...strings];
}
