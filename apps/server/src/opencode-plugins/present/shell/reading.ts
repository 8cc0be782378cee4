// The one reading of a shell command, as its shell would run it: statement by statement, with the
// folders it changes to, its variables and the commands inside it. It can't know what a program
// computes while it runs.
import { hasWildcards } from "../wildcards.ts";
import { startsOf, takenAway, written } from "./changes.ts";
import { foldersInCode, removedInCode } from "./code.ts";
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

/** Commands within commands are read to this depth. */
const MOST_DEPTH = 3;

/** `isMissing` says that a folder doesn't exist, so that the shell stays where it is. */
export function readCommand(
  command: string,
  shell: Shell,
  isMissing: (folder: string) => boolean = () => false,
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

type Scope = { folder: string; before?: string; depth: number };

/** What a statement prints, where that is known, and its own words. */
type Printed = { texts: string[]; words: string[] };

type Given = {
  /** What the program gets on its input: the text if it is known, else the words of what prints it. */
  input: string[];
  isGuess: boolean;
  isFed: boolean;
  mustSucceed: boolean;
};

const NOTHING_GIVEN: Given = { input: [], isGuess: false, isFed: false, mustSucceed: false };

const CHANGES_FOLDER = named("cd chdir pushd popd set-location sl");
const READS_VARIABLE = named("read mapfile readarray");
const LISTS = named("ls dir du stat");

/** What programs print, from their operands, their input and the folder they run in. */
const PRINTED = new Map<string, (operands: string, input: string[], folder: string) => string[]>([
  ["echo", (operands) => [operands]],
  ["printf", (operands) => [operands]],
  ["cat", (operands, input) => (operands ? [] : input)],
  ["tee", (_, input) => input],
  ["pwd", (_, __, folder) => [folder]],
  ["mktemp", () => [TEMPORARY_FILE]],
  ["dirname", (path) => [`${path}/..`]],
  ["basename", (path) => [lastName(path.replace(/ .*/s, ""))]],
  ["realpath", (path) => [path]],
]);

/** The options with which a program runs a command on each file that it finds. */
const RUNS_ON_FILES = new Map([
  ["find", /^-(?:exec|ok)(?:dir)?$/],
  ["fd", /^(?:-x|-X|--exec(?:-batch)?)$/],
  ["fdfind", /^(?:-x|-X|--exec(?:-batch)?)$/],
]);

/** An option that names the folder a program works in, with or without the name joined to it. */
const WORKS_IN = /^(?:-C|--(?:chdir|cwd|directory|git-dir|work-tree)(?:=|$))/;

const RUNS_PROGRAM =
  /\b(?:subprocess|child_process|popen|spawn\w*)\b|(?<!\.)\b(?:system|exec\w*)\s*["'(]|\bos\.(?:system|exec)/i;

/** Code that opens a file for writing, or copies, saves or creates one. */
const WRITES_FILE =
  /["'`](?:r\+|[wax])[bt+]*["'`]|write|cop[iy]|save|dump|mkdir|touch|link|\bto_|>/i;

function createReader(
  reach: Reach,
  shell: Shell,
  dialect: Dialect,
  isMissing: (folder: string) => boolean,
) {
  const { windows } = shell;
  const { valuesOf, set } = createVariables(shell);
  /** The texts of the files that the command writes. */
  const files = new Map<string, string>();
  /** Every word, with the folder it was said in. */
  const said: [word: string, folder: string][] = [];
  /** What the command may have created: all that it named before. */
  const mayExist = new Set<string>();
  let isAnythingGone = false;

  const place = (text: string, folder: string) => placeOf(text, folder, windows);
  const placesOf = (word: string, folder: string) =>
    valuesOf(word, folder).map((text) => place(text, folder));

  function readText(command: string, scope: Scope) {
    if (scope.depth <= MOST_DEPTH) readAll(parseCommand(literal(command), dialect), scope);
  }

  function readAll(statements: readonly Statement[], scope: Scope): Printed {
    let printed: Printed = { texts: [], words: [] };
    for (const statement of statements) printed = readStatement(statement, scope, printed);
    return printed;
  }

  function readStatement(statement: Statement, scope: Scope, printed: Printed): Printed {
    const outputs = statement.commands.map((inner) => readAll(inner, { ...scope }).texts);
    const fill = (word: string) =>
      word.replace(/\$\((\d+)\)/g, (_, index) => {
        const [text, ...others] = outputs[index] ?? [];
        return text === undefined || others.length > 0 ? UNKNOWN : text;
      });
    const { folder } = scope;
    const { isPiped, mustSucceed } = statement;
    const words = statement.words.map(fill);
    const writes = statement.written.map(fill);
    const reads = statement.read.map(fill);
    const text = statement.input === undefined ? [] : [fill(statement.input)];
    const piped = isPiped ? (printed.texts.length > 0 ? printed.texts : printed.words) : [];
    const given = {
      input: [...text, ...piped],
      isGuess: isPiped && printed.texts.length === 0,
      isFed: isPiped || reads.length > 0,
      mustSucceed,
    };

    for (const word of [...words, ...text]) said.push([word, folder]);
    for (const word of [...writes, ...reads]) name(word, folder);
    for (const word of writes) write(word, folder);
    // A variable used as the program may hold its arguments too.
    if (/^\$/.test(words[0] ?? "") && words[1] !== "=") {
      words.splice(0, 1, ...(valuesOf(words[0] ?? "", folder)[0] ?? "").split(/\s+/));
    }
    setVariables(words, text, folder);
    const texts = readWords(words, scope, given);
    for (const word of writes) files.set(place(word, folder), texts.join("\n"));
    return { texts, words };
  }

  function setVariables(words: readonly string[], input: readonly string[], folder: string) {
    const values = (texts: readonly string[]) => texts.flatMap((text) => valuesOf(text, folder));
    const from = words.indexOf("in") + 1;
    if (/^(?:for|foreach|select)$/i.test(words[0] ?? "") && from > 0) {
      const end = words.indexOf("do", from); // in cmd the loop is one statement
      set(words[from - 2] ?? "", values(words.slice(from, end < 0 ? undefined : end)));
    }
    if (words[1] === "=") set(words[0] ?? "", values(words.slice(2)));
    for (const word of words) {
      const [, variable, value = ""] = ASSIGNMENT.exec(word) ?? [];
      if (variable) set(variable, valuesOf(value, folder));
    }
    const { program = "", args = [] } = callOf(words) ?? {};
    if (!READS_VARIABLE.has(program)) return;
    for (const variable of args) set(variable, input.length > 0 ? values(input) : [UNKNOWN]);
  }

  /** Reads the words of a single command. Returns what it prints, where that is known. */
  function readWords(words: readonly string[], scope: Scope, given: Given): string[] {
    const body = words[0] === "for" ? words.indexOf("do") + 1 : 0;
    for (const word of words.slice(0, body)) name(word, scope.folder);
    const call = callOf(words.slice(body));
    if (!call) return [];
    const { program, word, args, wrappers } = call;
    const deeper = { ...scope, depth: scope.depth + 1 };
    const isInterpreted = isInterpreter(program);
    const folder = nameArguments(call, scope);

    // One word can be a whole command, as behind "sh -c".
    for (const text of valuesOf(word, scope.folder)) {
      if (/\s/.test(text)) readText(text, deeper);
    }
    if (SHELLS.has(program) || wrappers.some((one) => SHELLS.has(one))) {
      const before = reach.gone.size;
      for (const text of given.input) readText(text, deeper);
      if (given.isGuess) for (const text of given.input.flatMap(stringsIn)) readText(text, deeper);
      // What another program makes a shell remove can't be told.
      if (given.isGuess && reach.gone.size > before) takeAway([], folder);
    }
    if (isInterpreted) for (const text of given.input) readCode(text, scope);
    for (const file of [word, ...(isInterpreted ? args : [])]) {
      const script = files.get(place(file, scope.folder));
      if (!script) continue;
      readText(script, deeper);
      readCode(script, deeper);
    }
    if (wrappers.includes("eval")) scope.folder = deeper.folder;
    if (
      CHANGES_FOLDER.has(program) &&
      !wrappers.some((one) => !/^(?:command|builtin|eval)$/.test(one))
    ) {
      changeFolder(call, scope, given.mustSucceed);
    } else for (const one of words) mayExist.add(lastName(one).replace(/\..*/s, ""));

    for (const start of searchStarts(call, given.isFed)) {
      for (const path of placesOf(start, folder)) reach.searched.add(path);
    }
    const taken = takenAway(call);
    if (taken) takeAway(taken, folder);
    for (const one of written(call)) write(one, folder);

    const print = PRINTED.get(program);
    if (!print) return [];
    const operands = args.filter((one) => !isOption(one)).join(" ");
    return valuesOf(operands, scope.folder).flatMap((text) =>
      print(text, given.input, scope.folder),
    );
  }

  /** Reads what each argument is. Returns the folder that the program works in. */
  function nameArguments({ program, word, args, before }: Call, scope: Scope): string {
    let { folder } = scope;
    const isText = textsOf(program, args);
    const found = RUNS_ON_FILES.get(program);
    const words = [...before, ...args];
    for (const [index, one] of words.entries()) {
      const at = index - before.length;
      const previous = words[index - 1] ?? "";
      if (at >= 0 && found?.test(one)) {
        readOnFiles(program, args.slice(0, at), args.slice(at + 1), scope);
        break;
      }
      if (at >= 0 && isCode(program, args, at)) readCode(one, scope);
      else if (at >= 0 ? !isText(at) : /[\\/]/.test(one) && !(one === word && /\s/.test(one))) {
        const listed = LISTS.has(program) ? one.replace(/(?<=^|\/)\*\/?$/, "") || "." : one;
        name(listed, folder);
      }
      const isFolder = WORKS_IN.test(previous) && !previous.replace(WORKS_IN, "");
      const works = isFolder ? one : WORKS_IN.test(one) ? one.replace(WORKS_IN, "") : "";
      if (works) folder = entered(works.replace(/(?<=[\\/])\.git[\\/]?$/, ""), folder) ?? folder;
    }
    return folder;
  }

  /** For "find" and its like. What they find lies in their start folders. */
  function readOnFiles(program: string, before: string[], after: string[], scope: Scope) {
    const end = after.findIndex((word) => word === ";" || word === "+");
    const command = after.slice(0, end < 0 ? undefined : end);
    const starts = program === "find" ? startsOf(before) : [UNKNOWN];
    const filled = command.flatMap((word) => (word === "{}" ? starts : word));
    const words = command.includes("{}") ? filled : [...filled, ...starts];
    readWords(words, scope, NOTHING_GIVEN);
  }

  /** The folder that the target leads to, unless the shell would stay where it is. */
  function entered(target: string, folder: string, isCertain = false): string | undefined {
    const to = place(valuesOf(target, folder).at(-1) ?? "", folder);
    if (to.length > LONGEST_PATH) return undefined;
    const isThere =
      isCertain || hasWildcards(to) || mayExist.has(lastName(target)) || !isMissing(to);
    return isThere ? to : undefined;
  }

  function changeFolder({ program, args }: Call, scope: Scope, mustSucceed: boolean) {
    const isBack = program === "popd" || args[0] === "-";
    // A bare "cd" goes to the home folder, but not in every Windows shell.
    const target = args.find(isOperand) ?? (windows ? "." : "~");
    const to = isBack ? scope.before : entered(target, scope.folder, mustSucceed);
    if (!to) return;
    if (!isBack) reach.paths.add(to);
    Object.assign(scope, { folder: to, before: scope.folder });
  }

  function readCode(code: string, scope: Scope) {
    const text = literal(code);
    const strings = stringsIn(text);
    for (const one of strings) {
      if (isPath(one, windows))
        for (const path of placesOf(one, scope.folder)) reach.paths.add(path);
    }
    const removed = removedInCode(text);
    for (const folder of [
      scope.folder,
      ...foldersInCode(text).flatMap((to) => placesOf(to, scope.folder)),
    ]) {
      if (removed) takeAway(removed, folder);
      if (WRITES_FILE.test(text)) for (const one of strings) write(one, folder);
    }
    if (!RUNS_PROGRAM.test(text)) return;
    for (const one of [strings.join(" "), ...strings]) {
      readText(one, { ...scope, depth: scope.depth + 1 });
    }
  }

  function name(word: string, folder: string) {
    const isValueless = isOption(word) && !/[\\/:=]/.test(word);
    if (isValueless || (windows && !isOperand(word) && !isOption(word))) return;
    for (const value of valuesOf(optionValue(word) || word, folder)) {
      const text = withoutAddresses(literal(value));
      const pieces = piecesOf(text, windows);
      const path = place(text, folder);
      if (text.length > LONGEST_PATH) for (const one of pieces) reach.paths.add(place(one, folder));
      else if (!isPath(text, windows)) reach.names.add(path);
      else if (pieces.every((piece) => piece === text)) reach.paths.add(path);
      else
        reach.either.set(
          path,
          pieces.map((piece) => place(piece, folder)),
        );
    }
  }

  function write(word: string, folder: string) {
    if (word.length > LONGEST_PATH) return;
    // As in "-oplan.txt" and "of=plan.txt".
    const joined = /^-[A-Za-z](\w.*)$/s.exec(word)?.[1] ?? [];
    for (const one of [optionValue(word) || word, ...word.split(/[=@]/).slice(1)].concat(joined)) {
      for (const text of valuesOf(one, folder)) {
        const pattern = patternOf(text);
        if (pattern) reach.written.add(place(pattern, folder));
      }
    }
  }

  function takeAway(words: readonly string[], folder: string) {
    const patterns = words.flatMap((word) => valuesOf(word, folder)).map(patternOf);
    if (patterns.length === 0 || patterns.includes(undefined)) {
      isAnythingGone = true;
      reach.gone.add(folder);
    }
    for (const pattern of patterns) if (pattern) reach.gone.add(place(pattern, folder));
  }

  return (command: string) => {
    readText(command, { folder: shell.folder, depth: 0 });
    if (!isAnythingGone) return;
    for (const [word, folder] of said) {
      for (const value of valuesOf(optionValue(word) || word, folder)) {
        for (const text of [value, ...piecesOf(value, windows)]) {
          if (isPath(text, windows)) reach.gone.add(place(text, folder));
        }
      }
    }
  };
}
