// The one reading of a shell command, as its shell would run it: statement by statement, with the
// folders it changes to, its variables and the commands inside it. It can't know what a program
// computes while it runs.
import { hasWildcards } from "../wildcards.ts";
import { startsOf, takenAway, written } from "./changes.ts";
import { readProgram } from "./code.ts";
import { isCode, isInterpreter, stringsIn } from "./code-strings.ts";
import { isPath, optionValue, piecesOf, withoutAddresses } from "./named-paths.ts";
import { ASSIGNMENT, type Call, callOf, isOperand, isOption, named, SHELLS } from "./programs.ts";
import { searchStarts } from "./searches.ts";
import { textsOf } from "./texts.ts";
import {
  createVariables,
  LONGEST_PATH,
  lastName,
  patternOf,
  placeOf,
  type Shell,
  TEMPORARY_FILE,
} from "./values.ts";
import { type Dialect, literal, parseCommand, type Statement, UNKNOWN } from "./words.ts";

/** What a command reaches, as full paths. */
export type Reach = {
  /** The paths it names for certain. */
  paths: Set<string>;
  /** The paths that bare words would name. Most of them are no paths at all. */
  names: Set<string>;
  /** Words that are either a path or hold several: the path, and those that count if it names nothing. */
  either: Map<string, string[]>;
  /** Where its recursive content searches start. */
  searched: Set<string>;
  /** What it deletes, moves or renames: all that it names, when that can't be told. */
  gone: Set<string>;
  /** What it may write. */
  written: Set<string>;
};

/** A command that keeps entering subfolders is only followed up to this length. */
const LONGEST_FOLDER = 500;

/** Commands within commands are read to this depth. */
const MOST_DEPTH = 3;

/** Whether a folder doesn't exist, so that the shell stays where it is. */
type IsMissing = (folder: string) => boolean;

export function readCommand(
  command: string,
  shell: Shell,
  isMissing: IsMissing = () => false,
): Reach {
  const reach: Reach = {
    paths: new Set(),
    names: new Set(),
    either: new Map(),
    searched: new Set(),
    gone: new Set(),
    written: new Set(),
  };
  const { windows } = shell;
  // Git Bash and Windows' own shells split such a command differently, and either may run it.
  for (const gitBash of windows && /\\ |`/.test(command) ? [false, true] : [false]) {
    createReader(reach, shell, { windows, gitBash }, isMissing)(command);
  }
  return reach;
}

/** The state of a shell. Those of commands in parentheses are copies. */
type Scope = { folder: string; before?: string; depth: number };

/** What a statement prints, where that is known, and its own words. */
type Printed = { texts: string[]; words: string[] };

/** What a program is given besides its words. */
type Given = {
  /** What it reads on its input, where that is known. */
  texts: string[];
  /** The words of the program that is piped into it. */
  piped: string[];
  isFed: boolean;
  mustSucceed: boolean;
};

const NOTHING: Given = { texts: [], piped: [], isFed: false, mustSucceed: false };

const CHANGES_FOLDER = named("cd chdir pushd popd set-location sl");
const MOVES_SHELL = named("command builtin eval");
const READS_VARIABLE = named("read mapfile readarray");
/** Their commands run on another computer or in a container. */
const WORKS_ELSEWHERE = named("ssh docker podman kubectl");
const LISTS = named("ls dir du stat");
const FINDS = new Map([
  ["find", /^-(?:exec|ok)(?:dir)?$/],
  ["fd", /^(?:-x|-X|--exec(?:-batch)?)$/],
]);

/** What programs print, from their operands and their input. */
const PRINTED = new Map<string, (operands: string[], input: string[]) => string[]>([
  ["echo", (operands) => [operands.join(" ")]],
  ["printf", ([format = "", ...values]) => [format.replace(/%[sq]/g, () => values.join(" "))]],
  ["cat", (operands, input) => (operands.length > 0 ? [] : input)],
  ["tee", (_, input) => input],
  ["pwd", () => ["$PWD"]],
  ["mktemp", () => [TEMPORARY_FILE]],
  ["dirname", ([path = ""]) => [`${path}/..`]],
  [
    "basename",
    ([path = ""]) => [lastName(path).replace(/^\$(\w+)$/, (_, name) => `\${${name}##*/}`)],
  ],
  ["realpath", ([path = ""]) => [path]],
]);

/** Most words are one of these, and need no closer look. */
const PLAIN_PATH = /^(?!\/proc\b)(?:\.{0,2}\/)*[\w-]+(?:[./][\w-]+)*$/;

/** An option that names the folder a program works in, with or without the name joined to it. */
const WORKS_IN = /^(?:-C|--(?:chdir|cwd|directory|git-dir|work-tree)(?:=|$))/;

function createReader(reach: Reach, shell: Shell, dialect: Dialect, isMissing: IsMissing) {
  const { windows } = dialect;
  const { valuesOf, set, allValues } = createVariables(shell);
  /** The texts of the files that the command writes. */
  const files = new Map<string, string>();
  /** What the command may have made before it enters it: all that it named. */
  const mayExist = new Set<string>();
  let isAnythingGone = false;
  /** How much may still be read. Only a command that keeps running its own texts needs so much. */
  let unread = 0;

  const placesOf = (word: string, folder: string) =>
    valuesOf(word, folder).map((text) => placeOf(text, folder, windows));
  const add = (paths: Set<string>, found: readonly string[]) => {
    for (const path of found) paths.add(path);
  };

  function mayRead({ length }: string, { folder }: Scope): boolean {
    unread -= length;
    if (unread < 0) takeAway([], folder);
    return unread >= 0;
  }

  function readText(command: string, scope: Scope) {
    if (scope.depth <= MOST_DEPTH && mayRead(command, scope)) {
      readAll(parseCommand(literal(command), dialect), scope);
    }
  }

  function readAll(statements: readonly Statement[], scope: Scope): Printed {
    let printed: Printed = { texts: [], words: [] };
    for (const statement of statements) printed = readStatement(statement, scope, printed);
    return printed;
  }

  function readStatement(statement: Statement, scope: Scope, printed: Printed): Printed {
    const { folder } = scope;
    const { commands, isPiped, mustSucceed } = statement;
    const outputs = commands.map((inner) => readAll(inner, { ...scope }).texts);
    const filled = (words: readonly string[]) =>
      outputs.length === 0 ? [...words] : words.map((word) => withOutputs(word, outputs));
    const words = filled(statement.words);
    const writes = filled(statement.written);
    const reads = filled(statement.read);
    const text = filled(statement.input === undefined ? [] : [statement.input]);
    const { texts: known, words: piped } = isPiped ? printed : { texts: [], words: [] };

    for (const word of [...writes, ...reads]) name(word, folder);
    for (const word of writes) write(word, folder);
    // A variable used as the program may hold its arguments too.
    if (/^\$/.test(words[0] ?? "") && words[1] !== "=") {
      words.splice(0, 1, ...(valuesOf(words[0] ?? "", folder)[0] ?? "").split(/\s+/));
    }
    setVariables(words, folder);
    const isFed = isPiped || reads.length > 0;
    const texts = readWords(words, scope, {
      texts: [...text, ...known],
      piped,
      isFed,
      mustSucceed,
    });
    for (const file of writes.flatMap((word) => placesOf(word, folder))) {
      files.set(file, texts.join("\n"));
    }
    return { texts, words };
  }

  function setVariables(words: readonly string[], folder: string) {
    const setAll = (variable = "", values: readonly string[]) =>
      set(
        variable,
        values.flatMap((value) => valuesOf(value, folder)),
      );
    const [first = "", second] = words;
    const from = words.indexOf("in") + 1;
    if (from > 0 && /^(?:for|foreach|select)$/i.test(first)) {
      const end = words.indexOf("do", from); // in cmd the loop is one statement
      setAll(words[from - 2], words.slice(from, end < 0 ? undefined : end));
    }
    if (second === "=") setAll(first, words.slice(2));
    for (const word of words) {
      const [, variable, value = ""] = ASSIGNMENT.exec(word) ?? [];
      if (variable) setAll(variable, [value]);
    }
  }

  /** Reads the words of a single command. Returns what it prints, where that is known. */
  function readWords(words: readonly string[], scope: Scope, given: Given): string[] {
    const body = words[0] === "for" ? words.indexOf("do") + 1 : 0;
    for (const word of words.slice(0, body)) name(word, scope.folder);
    const call = callOf(words.slice(body));
    if (!call) return [];
    const { program, word, args, wrappers } = call;
    const { texts: input, piped } = given;
    const isKnown = input.length > 0;
    const deeper = { ...scope, depth: scope.depth + 1 };
    const folder = nameWords(call, scope);

    // One word can be a whole command, as behind "sh -c".
    for (const text of valuesOf(word, folder)) if (/\s/.test(text)) readText(text, deeper);
    if (wrappers.includes("eval")) scope.folder = deeper.folder;
    if ([program, ...wrappers].some((one) => SHELLS.has(one))) {
      const before = reach.gone.size;
      const guessed = isKnown ? [] : piped.flatMap((one) => [one, ...stringsIn(one)]);
      for (const text of [...input, ...guessed]) readText(text, deeper);
      // What another program makes a shell remove can't be told.
      if (!isKnown && reach.gone.size > before) takeAway([], folder);
    }
    if (isInterpreter(program)) for (const text of isKnown ? input : piped) readCode(text, scope);
    for (const one of [word, ...args]) {
      const script = files.size > 0 && files.get(placeOf(one, scope.folder, windows));
      if (!script || !(one === word || isInterpreter(program))) continue;
      readText(script, deeper);
      readCode(script, deeper);
    }
    if (wrappers.includes("xargs") && isKnown) for (const one of piped) name(one, folder);
    if (READS_VARIABLE.has(program)) {
      const values = input.flatMap((text) => valuesOf(text, folder));
      for (const one of args) set(one, values.length > 0 ? values : [UNKNOWN]);
    }
    if (CHANGES_FOLDER.has(program) && wrappers.every((one) => MOVES_SHELL.has(one))) {
      changeFolder(call, scope, given.mustSucceed);
    } else for (const one of words) mayExist.add(stem(one));

    for (const start of searchStarts(call, given.isFed))
      add(reach.searched, placesOf(start, folder));
    const taken = takenAway(call);
    if (taken) takeAway(args.includes("{}") ? ["{}", ...taken] : taken, folder);
    for (const one of written(call)) write(one, folder);

    const prints =
      PRINTED.get(program)?.(
        args.filter((one) => !isOption(one)),
        input,
      ) ?? [];
    return prints.flatMap((text) => valuesOf(text, folder));
  }

  /** Reads what each word is. Returns the folder that the program works in. */
  function nameWords({ program, word, args, before }: Call, scope: Scope): string {
    let { folder } = scope;
    const isText = textsOf(program, args);
    const isElsewhere = WORKS_ELSEWHERE.has(program);
    const words = [...before, ...args];
    for (const [index, one] of words.entries()) {
      const at = index - before.length;
      if (at < 0) {
        if (/[\\/]/.test(one) && !(one === word && /\s/.test(one))) name(one, folder);
      } else if (FINDS.get(program)?.test(one)) {
        readOnFiles(program, args.slice(0, at), args.slice(at + 1), scope);
        break;
      } else if (isCode(program, args, at)) readCode(one, scope);
      // A list of what is in a folder tells no more than a list of the folder.
      else if (LISTS.has(program)) name(one.replace(/(?<=^|\/)\*\/?$/, "") || ".", folder);
      else if (!isText(at)) name(one, isElsewhere && /\s/.test(one) ? "/" : folder);
      const target = WORKS_IN.test(one) ? one.replace(WORKS_IN, "") || words[index + 1] : "";
      if (target) folder = entered(target.replace(/(?<=[\\/])\.git[\\/]?$/, ""), folder) ?? folder;
    }
    return folder;
  }

  /** What "find" and its like run a command on lies in the folders where they start. */
  function readOnFiles(program: string, before: string[], after: string[], scope: Scope) {
    const end = after.findIndex((word) => /^[;+]$/.test(word));
    const starts = program === "find" ? startsOf(before) : [UNKNOWN];
    const words = after.slice(0, end < 0 ? undefined : end);
    if (!words.includes("{}")) words.push("{}");
    readWords(
      words.flatMap((word) => (word === "{}" ? starts : word)),
      scope,
      NOTHING,
    );
  }

  /** The folder that the target leads to; none when the shell would stay where it is. */
  function entered(target: string, folder: string, isCertain = false): string | undefined {
    const to = placesOf(target, folder).at(-1) ?? "";
    const isThere = isCertain || hasWildcards(to) || mayExist.has(stem(target)) || !isMissing(to);
    return isThere && to.length <= LONGEST_FOLDER ? to : undefined;
  }

  function changeFolder({ program, args }: Call, scope: Scope, mustSucceed: boolean) {
    const isBack = program === "popd" || args[0] === "-";
    // A bare "cd" goes to the home folder, but not in every Windows shell.
    const target = args.find(isOperand) ?? (windows ? "." : "~");
    const to = isBack ? scope.before : entered(target, scope.folder, mustSucceed);
    if (!to) return;
    reach.paths.add(to);
    Object.assign(scope, { folder: to, before: scope.folder });
  }

  function readCode(code: string, scope: Scope) {
    if (!mayRead(code, scope)) return;
    const { paths, removed, written, folders, commands } = readProgram(literal(code));
    for (const path of paths)
      if (isPath(path, windows)) add(reach.paths, placesOf(path, scope.folder));
    for (const folder of [scope.folder, ...folders.flatMap((to) => placesOf(to, scope.folder))]) {
      if (removed) takeAway(removed, folder);
      for (const one of written) write(one, folder);
    }
    for (const one of commands) readText(one, { ...scope, depth: scope.depth + 1 });
  }

  /** Adds the paths that a word names. */
  function name(word: string, folder: string) {
    const isPlain = PLAIN_PATH.test(word);
    const isValueless = isOption(word) && !/[\\/:=]/.test(word);
    if (isValueless || (windows && !isOperand(word) && !isOption(word))) return;
    for (const value of isPlain ? [word] : valuesOf(optionValue(word) || word, folder)) {
      const text = isPlain ? word : withoutAddresses(literal(value));
      const path = placeOf(text, folder, windows);
      const pieces = isPlain ? [text] : piecesOf(text, windows);
      const places = () => pieces.map((piece) => placeOf(piece, folder, windows));
      if (text.length > LONGEST_PATH) add(reach.paths, places());
      else if (!isPath(text, windows)) reach.names.add(path);
      else if (pieces.every((piece) => piece === text)) reach.paths.add(path);
      else reach.either.set(path, places());
    }
  }

  function write(word: string, folder: string) {
    if (word.length > LONGEST_PATH) return;
    // As in "-oplan.txt" and "of=plan.txt".
    const joined = /^-[A-Za-z](\w.*)$/s.exec(word)?.[1] ?? [];
    const texts = [optionValue(word) || word, ...word.split(/[=@]/).slice(1)].concat(joined);
    const patterns = texts.flatMap((text) => valuesOf(text, folder)).map(patternOf);
    for (const one of patterns) if (one) reach.written.add(placeOf(one, folder, windows));
  }

  function takeAway(words: readonly string[], folder: string) {
    const patterns = words.flatMap((word) => valuesOf(word, folder)).map(patternOf);
    if (patterns.length === 0 || patterns.includes(undefined) || folder.includes(UNKNOWN)) {
      isAnythingGone = true;
      reach.gone.add(folder);
    }
    for (const one of patterns) if (one) reach.gone.add(placeOf(one, folder, windows));
  }

  return (command: string) => {
    unread = 10 * command.length;
    readText(command, { folder: shell.folder, depth: 0 });
    if (!isAnythingGone) return;
    for (const [path, pieces] of reach.either) add(reach.gone, [path, ...pieces]);
    add(reach.gone, [...reach.paths]);
    for (const value of allValues()) {
      if (isPath(value, windows)) reach.gone.add(placeOf(value, shell.folder, windows));
    }
  };
}

/** The word with what its commands print, where that is one known text. */
const withOutputs = (word: string, outputs: readonly string[][]) =>
  word.replace(/\$\((\d+)\)/g, (_, index) => {
    const [text, ...others] = outputs[index] ?? [];
    return text === undefined || others.length > 0 ? UNKNOWN : text;
  });

/** A file's name without its endings, as an archive's is that of the folder unpacked from it. */
const stem = (path: string) => lastName(path).replace(/\..*/s, "");
