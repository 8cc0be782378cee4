// The one reading of a shell command, as its shell would run it: statement by statement, with the
// folders it changes to, its variables and the commands inside it. It can't know what a program
// computes while it runs.
import { hasWildcards } from "../shell-wildcards.ts";
import { takenBy, writtenBy } from "./changes.ts";
import { readProgram } from "./code.ts";
import { isCode, isInterpreter, stringsIn } from "./code-strings.ts";
import { isPath } from "./named-paths.ts";
import {
  ASSIGNMENT,
  type Call,
  callOf,
  isCommand,
  isOperand,
  isOption,
  named,
  SHELLS,
  startedBy,
} from "./programs.ts";
import { createCollector, emptyReach, type Reach } from "./reach.ts";
import { searchStarts } from "./searches.ts";
import { printedBy, textsOf } from "./texts.ts";
import { createVariables, isOpen, LONGEST_PATH, lastName, type Shell } from "./values.ts";
import { type Dialect, literal, parseCommand, type Statement, UNKNOWN } from "./words.ts";

/** A command that keeps entering subfolders is followed no further than this many characters. */
const LONGEST_WAY = 500;

/** Commands within commands are read to this depth. */
const MOST_DEPTH = 3;

/** Whether a folder doesn't exist, so that the shell stays where it is. */
type IsMissing = (folder: string) => boolean;

export function readCommand(
  command: string,
  shell: Shell,
  isMissing: IsMissing = () => false,
): Reach {
  const reach = emptyReach();
  const { windows } = shell;
  // Git Bash and Windows' own shells split such a command differently, and either may run it.
  for (const gitBash of windows && /\\ |`/.test(command) ? [false, true] : [false]) {
    createReader(reach, shell, { windows, gitBash }, isMissing)(command);
  }
  return reach;
}

/** The state of a shell. Those of commands in parentheses are copies. */
type Scope = {
  folder: string;
  before?: string;
  depth: number;
  /** Whether the command is only put together from texts that a program may run. */
  isGuessed?: boolean;
};

/** What a statement prints, where that is known, and its own words. */
type Printed = { texts: string[]; words: string[] };

/** What a program is given besides its words. */
type Given = {
  /** What it reads on its input, where that is known. */
  texts: string[];
  /** The words of the program that is piped into it, or the files that it reads. */
  piped: string[];
  isFed: boolean;
  mustSucceed: boolean;
};

const NOTHING: Given = { texts: [], piped: [], isFed: false, mustSucceed: false };

const CHANGES_FOLDER = named("cd chdir pushd popd set-location sl");
const MOVES_SHELL = named("command builtin eval time");
const READS_VARIABLE = named("read mapfile readarray");
/** Their commands run on another computer or in a container. */
const WORKS_ELSEWHERE = named("ssh docker podman kubectl");
const LISTS = named("ls dir du stat");
const FINDS = new Map([
  ["find", /^-(?:(?:exec|ok)(?:dir)?|delete)$/],
  ["fd", /^(?:-x|-X|--exec(?:-batch)?)$/],
]);

/** With these, the last value that a variable is given may not be the one it has. */
const MAY_SKIP = /\b(?:if|case|while|until)\b|\(\)|(?:&&|\|\||[({])\s*\w+=/;

/** An option that names the folder a program works in, with or without the name joined to it. */
const WORKS_IN = /^(?:-C|--(?:chdir|cwd|directory|git-dir|work-tree)(?:=|$))/;
/** Only these take a folder behind "-C". To grep it is a number of lines. */
const TAKES_FOLDER = named("git tar make");

function createReader(reach: Reach, shell: Shell, dialect: Dialect, isMissing: IsMissing) {
  const { windows } = dialect;
  const variables = createVariables(shell);
  const { valuesOf, set } = variables;
  const { placesOf, name, write, takeAway, finish } = createCollector(reach, variables, windows);
  /** The texts of the files that the command writes. */
  const files = new Map<string, string>();
  /** What the command may have made before it enters it: all that it named. */
  const mayExist = new Set<string>();
  let maySkip = false;
  /** How much may still be read. Only a command that keeps running its own texts needs so much. */
  let unread = 0;

  function mayRead({ length }: string, { folder }: Scope): boolean {
    unread -= length;
    if (unread < 0) takeAway([], folder);
    return unread >= 0;
  }

  function readText(command: string, scope: Scope, own = dialect) {
    if (scope.depth <= MOST_DEPTH && mayRead(command, scope)) {
      readAll(parseCommand(literal(command), own), scope);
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
    // "sh < file" reads it as "cat file | sh" does.
    const { texts: known, words: piped } = isPiped ? printed : { texts: [], words: reads };

    for (const word of [...writes, ...reads]) name(word, folder);
    for (const word of writes) write(word, folder);
    // A variable used as the program may hold its arguments too.
    if (/^\$/.test(words[0] ?? "") && words[1] !== "=") {
      words.splice(0, 1, ...(valuesOf(words[0] ?? "", folder)[0] ?? "").split(/\s+/));
    }
    setVariables(words, folder);
    const isFed = isPiped || reads.length > 0;
    const given = { texts: [...text, ...known], piped, isFed, mustSucceed };
    const texts = readWords(words, scope, given);
    keep(writes, texts, folder);
    return { texts, words };
  }

  /** Notes what the files hold, as the command may run them. */
  function keep(names: readonly string[], texts: readonly string[], folder: string) {
    if (texts.length === 0) return;
    for (const file of names.flatMap((word) => placesOf(word, folder))) {
      files.set(file, texts.join("\n"));
    }
  }

  function setVariables(words: readonly string[], folder: string) {
    const setAll = (variable = "", texts: readonly string[], mayKeep = false) => {
      const values = texts.flatMap((text) => valuesOf(text, folder));
      set(variable, values, mayKeep);
    };
    const [first = "", second] = words;
    const from = words.indexOf("in") + 1;
    if (from > 0 && /^(?:for|foreach|select)$/i.test(first)) {
      const end = words.indexOf("do", from); // in cmd the loop is one statement
      setAll(words[from - 2], words.slice(from, end < 0 ? undefined : end));
    }
    // PowerShell scripts often begin with "$file = ''", which names no file yet.
    if (second === "=") setAll(first, words.slice(2).filter(Boolean), maySkip);
    for (const [at, word] of words.entries()) {
      const [, variable, value = ""] = ASSIGNMENT.exec(word) ?? [];
      // Before a program it only counts for that, and a list has several, as in "files=(a b)".
      const isAdded = words.length > 1 || /^\w+\+=/.test(word);
      if (variable && !isCommand(words, at)) setAll(variable, [value], maySkip || isAdded);
    }
  }

  /** Reads the words of a single command. Returns what it prints, where that is known. */
  function readWords(words: readonly string[], scope: Scope, given: Given): string[] {
    const body = words[0] === "for" ? words.indexOf("do") + 1 : 0;
    for (const word of words.slice(0, body)) name(word, scope.folder);
    const call = callOf(words.slice(body));
    if (!call) return [];
    const { program, word, args, wrappers, before } = call;
    const { texts, piped, isFed, mustSucceed } = given;
    // The word may only be an option's value, as in "sudo --user root rm x".
    const mayBeValue = scope.depth <= MOST_DEPTH && before.some((one) => /^--[^=]+$/.test(one));
    // PowerShell keeps what a program returns, as in "$done = Remove-Item x".
    const isKept = windows && args[0] === "=";
    const rest = isKept ? args.slice(1) : args;
    const next = mayBeValue || isKept ? callOf(rest) : undefined;
    if (next && (takenBy(next) || isInterpreter(next.program))) {
      readWords(rest, { ...scope, depth: scope.depth + 1 }, given);
    }
    const folder = nameWords(call, scope);
    readInner(call, scope, given);
    for (const file of startedBy(call, scope.isGuessed)) {
      for (const path of placesOf(file, folder)) reach.started.add(path);
    }

    if (wrappers.includes("xargs") && texts.length > 0) for (const one of piped) name(one, folder);
    if (READS_VARIABLE.has(program)) {
      const values = texts.flatMap((text) => valuesOf(text, folder));
      for (const one of args.filter(Boolean)) set(one, values.length > 0 ? values : [UNKNOWN]);
    }
    if (windows && /^[a-z]:$/.test(program)) {
      // The name of a drive changes to it.
      const isThere = scope.folder.toLowerCase().startsWith(program);
      if (!isThere) changeFolder({ ...call, args: [`${word}\\`] }, scope, mustSucceed);
    } else if (CHANGES_FOLDER.has(program) && wrappers.every((one) => MOVES_SHELL.has(one))) {
      changeFolder(call, scope, mustSucceed);
    } else for (const one of words) mayExist.add(stem(one));

    const searched = searchStarts(call, isFed).flatMap((start) => placesOf(start, folder));
    for (const path of searched) reach.searched.add(path);
    const taken = takenBy(call);
    if (taken) takeAway(args.includes("{}") ? ["{}", ...taken] : taken, folder);
    const writes = writtenBy(call);
    for (const one of writes) write(one, folder);
    const output = printedBy(program, args, texts);
    const printed = output.flatMap((text) => valuesOf(text, folder));
    // "Set-Content" is given the text as a word, too.
    const written = writes.filter((one) => !output.includes(one));
    keep(written, printed, folder); // as "tee" does
    return printed;
  }

  /** Reads the commands and the code that a program is given, as a word, on its input or in a file. */
  function readInner({ program, word, args, wrappers }: Call, scope: Scope, given: Given) {
    const { texts, piped } = given;
    const isKnown = texts.length > 0;
    const deeper = { ...scope, depth: scope.depth + 1 };
    const programs = [program, ...wrappers];
    // PowerShell reads a command in the same way on every system.
    const own = programs.includes("pwsh") ? { windows: true } : dialect;
    // As behind "sh -c". A call of .NET's, as in "[IO.File]::Delete('x')", needs no blank.
    for (const text of valuesOf(word, scope.folder)) {
      if (/[\s(]/.test(text)) readText(text, deeper, own);
    }
    if (wrappers.includes("eval")) scope.folder = deeper.folder;
    if (programs.some((one) => SHELLS.has(one))) {
      const before = reach.gone.size;
      const guessed = isKnown ? [] : piped.flatMap((one) => [one, ...stringsIn(one)]);
      for (const text of texts) readText(text, deeper, own);
      for (const text of guessed) readText(text, { ...deeper, isGuessed: true });
      // What another program makes a shell remove can't be told.
      if (!isKnown && reach.gone.size > before) takeAway([], scope.folder);
    }
    const runsCode = isInterpreter(program);
    if (runsCode) for (const text of isKnown ? texts : piped) readCode(text, scope);
    if (files.size === 0) return;
    for (const file of runsCode ? [word, ...args] : [word]) {
      const script = files.get(placesOf(file, scope.folder)[0] ?? "") ?? "";
      // In Python "del" and in JavaScript "delete" take no file away.
      if (!runsCode) readText(script, deeper);
      readCode(script, deeper);
    }
  }

  /** Reads what each word is. Returns the folder that the program works in. */
  function nameWords({ program, word, args, before }: Call, scope: Scope): string {
    let { folder } = scope;
    const isText = textsOf(program, args);
    const isElsewhere = WORKS_ELSEWHERE.has(program);
    const words = [...before, ...args];
    let next = 0;
    for (const [index, one] of words.entries()) {
      if (index < next) continue;
      const at = index - before.length;
      if (at < 0) {
        if (/[\\/]/.test(one) && !(one === word && /\s/.test(one))) name(one, folder);
      } else if (FINDS.get(program)?.test(one)) {
        next = before.length + readOnFiles(program, args, at, scope);
      } else if (isCode(program, args, at)) readCode(one, scope);
      // A list of what is in a folder tells no more than a list of the folder.
      else if (LISTS.has(program)) name(one.replace(/(?<=^|\/)\*\/?$/, "") || ".", folder);
      else if (!isText(at)) name(one, isElsewhere && /\s/.test(one) ? "/" : folder);
      // Before the program stands an option of another, as in "env -C folder cat file".
      const mayName = at < 0 || !one.startsWith("-C") || TAKES_FOLDER.has(program);
      const target =
        mayName && WORKS_IN.test(one) ? one.replace(WORKS_IN, "") || words[index + 1] : "";
      if (target) folder = entered(target.replace(/(?<=[\\/])\.git[\\/]?$/, ""), folder) ?? folder;
    }
    return folder;
  }

  /** What "find" and its like run a command on lies in the folders where they start. Returns the end. */
  function readOnFiles(program: string, args: string[], at: number, scope: Scope): number {
    const firstOption = args.findIndex((word) => /^(?:-(?![HLP]$).*|\(|!)$/s.test(word));
    const folders = args.slice(0, firstOption).filter((word) => !isOption(word));
    const starts = program === "find" ? folders : [UNKNOWN];
    const isDeletion = args[at] === "-delete";
    let end = at + 1;
    while (!isDeletion && end < args.length && !/^[;+]$/.test(args[end] ?? "")) end += 1;
    const words = isDeletion ? ["rm"] : args.slice(at + 1, end);
    if (!words.includes("{}")) words.push("{}");
    const found = starts.length > 0 ? starts : ["."];
    const filled = words.flatMap((word) => (word === "{}" ? found : word));
    readWords(filled, scope, NOTHING);
    return end;
  }

  /** The folder that the target leads to; none when the shell would stay where it is. */
  function entered(target: string, folder: string, isCertain = false): string | undefined {
    const to = placesOf(target, folder).at(-1) ?? "";
    const isThere =
      isCertain || isOpen(to) || hasWildcards(to) || mayExist.has(stem(target)) || !isMissing(to);
    return isThere && to.length <= shell.folder.length + LONGEST_WAY ? to : undefined;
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
    // A page that it writes may be long, and judging that as a path would take seconds.
    const named = paths.filter((path) => path.length <= LONGEST_PATH && isPath(path, windows));
    for (const path of named.flatMap((one) => placesOf(one, scope.folder))) reach.paths.add(path);
    for (const folder of [scope.folder, ...folders.flatMap((to) => placesOf(to, scope.folder))]) {
      if (removed) takeAway(removed, folder);
      for (const one of written) write(one, folder);
      const guessed = { folder, depth: scope.depth + 1, isGuessed: true };
      for (const one of commands) readText(one, guessed);
    }
  }

  return (command: string) => {
    unread = 10 * command.length;
    maySkip = MAY_SKIP.test(command);
    readText(command, { folder: shell.folder, depth: 0 });
    finish(shell.folder);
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
