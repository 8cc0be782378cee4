// Which paths a shell command names, read by its visible text: a path that comes into being while
// the command runs is out of reach. Nothing here asks the disk.
import type { Environment } from "@ombrelay/foundation/environment-values";
import { isOrLiesIn, pathRulesOf } from "@ombrelay/foundation/paths";
import { isCode, readPython } from "./code-strings.ts";
import { peeled, SHORT_OPTION_PATH } from "./programs.ts";
import { createFolders, literal, type Subshell, stages } from "./shell-words.ts";

export type Reading = {
  /** The folder the command runs in. */
  folder: string;
  /** The member's home. */
  home: string;
  /** The shell's environment. */
  env: Environment;
  /** Whether commands are read as on Windows. */
  windows: boolean;
  /** How many commands this one was handed down through. */
  depth?: number;
  /**
   * The chat's folder, for a wary reading. It keeps each ".." behind a link for the disk to judge,
   * takes every word for a path once the command has left that folder, every text that may be code
   * for a command, and a lone "cd" for a way home. It follows the command in and out of parentheses,
   * and fills in the variables that the command sets.
   */
  warilyFrom?: string;
  assigned?: Environment;
};

/** Commands within commands are read to this depth. */
const MAX_DEPTH = 3;

export const CHANGE_FOLDER: readonly string[] = ["cd", "chdir", "pushd", "set-location", "sl"];

/** A shell's switch whose next word is a whole command. */
export const RUNS_COMMAND = /^(?:-c|\/\/?[ck]|-command)$/i;

/** An option that names the folder a program works in, with or without the name joined to it. */
const WORKS_IN = /^(?:-C|--(?:chdir|cwd|directory)(?:=|$))/;

const ASSIGNMENT = /^([A-Za-z_]\w*)=(.*)$/s;

const WINDOWS_SWITCH = /^\/\/?[A-Za-z?]$/;

/** Programs whose "-C" names a folder, and no command. */
const TAKES_FOLDER = /^(?:.*[\\/])?(?:git|tar|make)(?:\.exe)?$/is;

/** Every path the command names, from the folder in which its statement runs, in the order found. */
export function shellPaths(command: string, reading: Reading, escapedSpaces = false): string[] {
  const { windows, depth = 0, warilyFrom } = reading;
  const found: string[] = [];
  const folders = createFolders(reading.folder);
  const whole: Subshell = {};
  const assigned = { ...reading.assigned };
  for (const { words, shell } of stages(command, windows, escapedSpaces)) {
    const place = warilyFrom ? shell : whole;
    const here = { ...reading, assigned, folder: folders.of(place) };
    for (const [at, word] of words.entries()) {
      if (windows && WINDOWS_SWITCH.test(word)) continue;
      if (isCode(words, at)) {
        found.push(...codePaths(literal(word), here));
        continue;
      }
      if (depth < MAX_DEPTH && isCommand(words, at, reading)) {
        found.push(...shellPaths(literal(word), { ...here, depth: depth + 1 }));
      }
      found.push(...placesNamed(word, here));
      if (!warilyFrom) continue;
      const [, name, value] = ASSIGNMENT.exec(word) ?? [];
      if (name) assigned[name] = value;
      // The program reads its other words from there.
      const worksIn = workFolder(word, words[at - 1]);
      if (worksIn) here.folder = placesNamed(worksIn, here)[0] ?? here.folder;
    }
    const target = folderChange(words, here);
    if (target === undefined) continue;
    const folder = placeOf(textOf(target, here), here);
    folders.change(place, folder);
    found.push(folder);
  }
  // Git Bash and Windows' own shells part such a command differently, and either may run it.
  if (windows && !escapedSpaces && command.includes("\\ ")) {
    found.push(...shellPaths(command, reading, true));
  }
  return found;
}

function isCommand(words: readonly string[], at: number, { warilyFrom }: Reading) {
  const word = words[at] ?? "";
  const before = words[at - 1] ?? "";
  if (before === "-C" && TAKES_FOLDER.test(words[0] ?? "")) return false;
  return RUNS_COMMAND.test(before) || /[<>|;&]/.test(word) || (warilyFrom && MAY_BE_CODE.test(word));
}

const MAY_BE_CODE = /[\s"'()]/;

function workFolder(word: string, before = "") {
  if (WORKS_IN.test(before) && !before.replace(WORKS_IN, "")) return word;
  return WORKS_IN.test(word) ? word.replace(WORKS_IN, "") : "";
}

function folderChange(words: readonly string[], { warilyFrom }: Reading) {
  const [first = "", ...others] = words;
  const inner = words.findLastIndex((word) => /^(?:\$|\{|eval)$/.test(word)) + 1;
  const { program, rest } = (warilyFrom && peeled(words.slice(inner))) || {
    program: first.toLowerCase(),
    rest: others,
  };
  if (!CHANGE_FOLDER.includes(program)) return undefined;
  if (warilyFrom && rest.length === 0) return "~";
  return rest.find((word) => !word.startsWith("-") && !/^\/[A-Za-z]$/.test(word));
}

/** The paths in code: its strings may be paths or commands, and what is left may name one too. */
function codePaths(code: string, reading: Reading): string[] {
  const { depth = 0, warilyFrom } = reading;
  const deeper = { ...reading, depth: depth + 1 };
  const { strings, rest } = readPython(code);
  const readsAsCommand = (text: string) =>
    READS_AS_COMMAND.test(text) || (warilyFrom && /\s/.test(text));
  const found = strings.flatMap((text) => [
    ...placesNamed(text, reading),
    ...(depth < MAX_DEPTH && readsAsCommand(text) ? shellPaths(text, deeper) : []),
  ]);
  if (depth < MAX_DEPTH) found.push(...shellPaths(rest.replace(DIVISION, " "), deeper));
  return found;
}

/** A ">" inside a word is rather the end of a tag. */
const READS_AS_COMMAND = /[;|&`]|\$\(|(?:^|\s)\d?>/;

const DIVISION = /(?<=^|[\s(])\/\/?=?(?=$|[\s)])/g;

function placesNamed(word: string, reading: Reading): string[] {
  const value = optionValue(word);
  const parts = value.split(JOINED_PATH);
  return (parts.length > 1 ? [value, ...parts] : parts)
    .map((part) => textOf(part, reading))
    .filter((text) => isPath(text, reading))
    .map((text) => placeOf(text, reading));
}

/** Before a path joined to something else: "if=/x", "file=@../x", "/x:/y", "file:///x", "r../x". */
const JOINED_PATH =
  /(?<=\w)(?=\.\.[\\/])|(?:[=@,]|(?<!(?:^|[=:@,])[A-Za-z]):(?:\/\/(?=\/))?)(?=[~$%]|\.{0,2}[\\/](?![\\/])|[A-Za-z]:[\\/])/;

function isPath(text: string, { windows, warilyFrom }: Reading) {
  if (windows && GIT_BASH_DEVICE.test(text)) return false;
  return /[\\/]|^\.\.?$|^[A-Za-z]:/.test(text) || (text !== "" && warilyFrom !== undefined);
}

const GIT_BASH_DEVICE = /^\/dev\/(?:null|std(?:in|out|err)|tty|zero|u?random|fd\/\d+)$/;

/** What an option is set to; another word is its own value. */
function optionValue(word: string) {
  if (!word.startsWith("-")) return word;
  if (SHORT_OPTION_PATH.test(word)) return word.slice(2);
  const at = word.search(/[:=@]/);
  return at < 0 ? "" : word.slice(at + 1);
}

/** The word as the command gets it. */
export function textOf(word: string, { folder, home, env, assigned = {} }: Reading): string {
  const set = expandVariables(word, assigned);
  return literal(expandVariables(withHome(withFolder(set, folder), home), env));
}

/** The path of a program's operand, which any word can be; none when only the run will tell. */
export function operandPath(word: string, reading: Reading): string | undefined {
  const text = textOf(word, reading);
  // Office programs begin a lock file's name with "~$".
  const isOpen = text === "{}" || /[$%]/.test(text.replace(/^~\$/, ""));
  return text && !isOpen ? placeOf(text, reading) : undefined;
}

/** The full path of a path's text. */
export function placeOf(text: string, { folder, windows, warilyFrom }: Reading): string {
  const rules = pathRulesOf(windows ? "win32" : "linux");
  if (warilyFrom && !windows) return rules.isAbsolute(text) ? text : `${folder}/${text}`;
  return (windows ? msysDrivePath(text) : undefined) ?? rules.resolve(folder, text);
}

/** The shell's own names of the folder it is in. */
const withFolder = (word: string, folder: string) =>
  word.replace(/^(?:\$PWD|\$\{PWD\}|~\+)(?=$|[\\/])/i, () => folder);

const HOME_FORM = /^(?:~|\$HOME|\$\{HOME\}|%USERPROFILE%|\$env:(?:USERPROFILE|HOME))(?=$|[\\/])/i;

/** The word with the member's home in place of what stands for it at its start. */
export function withHome(word: string, home: string): string {
  const user = `~${home.split(/[\\/]/).at(-1)}`;
  const isOwnName = word.startsWith(user) && /^(?:$|[\\/])/.test(word.slice(user.length));
  return isOwnName ? home + word.slice(user.length) : word.replace(HOME_FORM, () => home);
}

const VARIABLE = /%([a-z_]\w*)%|\$env:([a-z_]\w*)|\$\{([a-z_]\w*)\}|\$([a-z_]\w*)/gi;

/** Fills in every variable that has a value, in the forms of all shells and in any letter case. */
export const expandVariables = (word: string, env: Environment): string =>
  word.replace(VARIABLE, (whole, ...names: (string | undefined)[]) => {
    const wanted = names.find((name) => name !== undefined)?.toLowerCase();
    const name = Object.keys(env).find((one) => one.toLowerCase() === wanted);
    return (name && env[name]) || whole;
  });

/** The Windows path of a drive as Git Bash and Cygwin write it, such as "/d/work". */
export function msysDrivePath(path: string): string | undefined {
  const [, drive, rest = ""] = /^\/(?:cygdrive\/)?([A-Za-z])(?:\/(.*))?$/s.exec(path) ?? [];
  return drive && `${drive.toUpperCase()}:\\${rest.replaceAll("/", "\\")}`;
}
