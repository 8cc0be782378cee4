// Follows a shell command statement by statement, in two ways. `asText`: every "cd" applies to all
// that follows, and words are taken as written. `asRun`: as a shell would, with subshells, "cd -"
// and the command's own variables. A trick that fools one rarely fools the other, so the guards use
// both.
import { hasWildcards } from "../wildcards.ts";
import { peeled } from "./programs.ts";
import { plainlyWritten, withoutStoredTexts } from "./spellings.ts";
import { placeAsWritten, placeOf, type Reading, textOf, withValues } from "./values.ts";
import { type Stage, type Subshell, stages } from "./words.ts";

export type Step = {
  words: string[];
  /** The files that ">" writes. */
  written: Set<string>;
  /** The files that "<" reads. */
  read: Set<string>;
  /** Whether a "|" feeds it. */
  piped: boolean;
  /** The program that reads what this one prints. */
  feeds: string | undefined;
  /** With the folder the statement runs in. */
  reading: Reading;
  /** The folder it changes to. */
  leadsTo?: string | undefined;
};

/** A command that keeps entering subfolders is only followed up to this path length. */
const LONGEST_PATH = 1_024;

export type Follow = (command: string, reading: Reading, escapedSpaces?: boolean) => Iterable<Step>;

export const asText: Follow = function* (command, reading, escapedSpaces) {
  let { folder } = reading;
  for (const found of commandsIn(stages(command, reading.windows, escapedSpaces))) {
    const here = { ...reading, folder };
    const { target } = folderChange(found.words);
    const leadsTo = target && placeOf(textOf(target, here), here);
    yield { ...found, reading: here, leadsTo };
    if (leadsTo && leadsTo.length <= LONGEST_PATH) folder = leadsTo;
  }
};

export const asRun: Follow = function* (command, reading) {
  const folders = createFolders(reading.folder);
  const variables = createVariables();
  const loopedFolders = new Set<string>();
  const text = withoutStoredTexts(plainlyWritten(command, reading.windows));
  for (const { shell, mustSucceed, ...found } of commandsIn(stages(text, reading.windows))) {
    const here = { ...reading, folder: folders.of(shell) };
    const words = found.words.map(variables.fillIn);
    // A variable used as the program may hold its arguments too.
    if (words[0] !== found.words[0]) words.splice(0, 1, ...(words[0] ?? "").split(/\s+/));
    const { isChange, isBack, target } = folderChange(words);
    // A bare "cd" goes to the home folder, but not in every Windows shell.
    const place = target ?? (isChange && !reading.windows ? "~" : undefined);
    const leadsTo = isBack
      ? folders.last(shell)
      : place && placeAsWritten(textOf(place, here), here);
    const written = new Set([...found.written].map(variables.fillIn));
    const read = new Set([...found.read].map(variables.fillIn));
    yield { ...found, words, written, read, reading: here, leadsTo };
    variables.note(found.words);
    const [program, variable, , ...items] = words;
    const mayExist = (item: string) =>
      hasWildcards(item) || !reading.isMissing?.(placeAsWritten(textOf(item, here), here));
    if (program === "for" && variable && items.every(mayExist)) loopedFolders.add(variable);
    if (!leadsTo || leadsTo.length > LONGEST_PATH) continue;
    // A shell stays where it is when the folder is missing. But the command may create the folder
    // first (it then names it twice), after "cd x &&" nothing runs unless x exists, and the
    // variable of a loop over folders that exist stands for one of them.
    const isMade = target !== undefined && text.split(target).length > 2;
    const isLooped = loopedFolders.has(/^\$\{?(\w+)(?:%\/)?\}?$/.exec(target ?? "")?.[1] ?? "");
    if (isMade || isLooped || mustSucceed || !reading.isMissing?.(leadsTo))
      folders.change(shell, leadsTo);
  }
};

/** The program of every single command, in order. */
export const programsOf = (command: string, windows = process.platform === "win32"): string[] =>
  [...commandsIn(stages(command.replaceAll("`", ";"), windows))].flatMap(
    ({ words }) => peeled(words)?.program ?? [],
  );

/** The single commands of all statements: one may hold others, in "$( )" or a function's body. */
function* commandsIn(statements: readonly Stage[]) {
  for (const [index, { words, input, output, ...stage }] of statements.entries()) {
    const next = statements[index + 1];
    const feeds = next?.piped ? (peeled(next.words)?.program ?? "") : undefined;
    const begin = () => ({
      ...stage,
      words: [] as string[],
      written: new Set<string>(),
      read: new Set<string>(),
      feeds,
    });
    let command = begin();
    for (const [at, written] of words.entries()) {
      const isList = /\*\/?$/.test(written) && LISTS.test(command.words[0] ?? "");
      const word = isList ? written.replace(/\/\*\/?$/, "/") : written;
      if (word === "$" || (word === "{" && at > 0)) {
        // The substitution's result is a word of the enclosing command.
        if (word === "$") command.words.push(word);
        if (command.words.length > 0) yield command;
        command = begin();
        continue;
      }
      command.words.push(word);
      if (output.has(at)) command.written.add(word);
      if (input.includes(at)) command.read.add(word);
    }
    if (command.words.length > 0) yield command;
  }
}

/** Listing programs. For them "x/*" reveals no more than "x", so it is read as "x". */
const LISTS = /^(?:ls|dir|du|stat)$/;

const CHANGES_FOLDER = /^(?:cd|chdir|pushd|set-location|sl)$/i;

/** Words after which "cd" still moves the shell itself. After "sudo" it wouldn't. */
const BEFORE_CHANGE =
  /^(?:do|then|else|elif|if|while|until|\{|!|command|builtin|eval|[A-Za-z_]\w*=.*)$/s;

function folderChange(words: readonly string[]) {
  const at = words.findIndex((word) => !BEFORE_CHANGE.test(word));
  const [program = "", ...rest] = words.slice(at);
  const isChange = CHANGES_FOLDER.test(program);
  const isBack = program === "popd" || (isChange && rest[0] === "-");
  // "cd /d" changes the drive too.
  const isTarget = (word: string) => !word.startsWith("-") && !/^\/[A-Za-z]$/.test(word);
  return { isChange, isBack, target: isChange ? rest.find(isTarget) : undefined };
}

/** Tracks each subshell's current folder. A change inside parentheses ends with them. */
function createFolders(start: string) {
  const folders = new Map<Subshell, string>();
  const before = new Map<Subshell, string>();
  const of = (shell: Subshell): string => {
    let known: Subshell | undefined = shell;
    while (known && !folders.has(known)) known = known.around;
    const folder = (known && folders.get(known)) ?? start;
    folders.set(shell, folder);
    return folder;
  };
  return {
    of,
    last: (shell: Subshell) => before.get(shell),
    change(shell: Subshell, folder: string) {
      before.set(shell, of(shell));
      folders.set(shell, folder);
    },
  };
}

/** Without a limit, a command that keeps doubling a variable would exhaust the engine's memory. */
const LONGEST_VALUE = 1_000;

const ASSIGNMENT = /^\$?(?:env:)?([A-Za-z_]\w*)=(.*)$/is;

/** What the command sets its own variables to. */
function createVariables() {
  const values = new Map<string, string>();
  const fillIn = (word: string) => withValues(word, (name) => values.get(name));
  return {
    fillIn,
    note(words: readonly string[]) {
      const spaced = words[1] === "=" ? [words.slice(0, 3).join("")] : []; // as PowerShell allows
      for (const word of [...words, ...spaced]) {
        const [, name, text = ""] = ASSIGNMENT.exec(word) ?? [];
        const value = fillIn(text);
        if (name && value.length <= LONGEST_VALUE) values.set(name, value);
      }
    },
  };
}
