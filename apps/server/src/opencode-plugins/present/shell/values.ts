// What a word of a shell command stands for: the member's home, variables and drives in the forms of
// sh, cmd and PowerShell, whichever of them will run it.
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathRulesOf } from "@ombrelay/foundation/files/paths";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { literal } from "./words.ts";

/** Stands for any temporary file that a command makes for itself. */
export const TEMPORARY_FILE = join(tmpdir(), "mktemp");

export type Reading = {
  /** The folder the command runs in. */
  folder: string;
  /** The member's home. */
  home: string;
  /** The shell's environment. */
  env: Environment;
  /** Whether commands are read as on Windows. */
  windows: boolean;
  /** How deeply this command is nested in other commands. */
  depth?: number;
  /** Whether a folder doesn't exist. Without it, every folder is assumed to exist. */
  isMissing?: (folder: string) => boolean;
};

/** The word as the program gets it. */
export const textOf = (word: string, { folder, home, env }: Reading): string =>
  literal(expandVariables(withHome(withFolder(word, folder), home), env));

/** The full path of a path's text. */
export function placeOf(text: string, { folder, windows }: Reading): string {
  const place = windows ? msysDrivePath(text) : undefined;
  return place ?? pathRulesOf(windows ? "win32" : "linux").resolve(folder, text);
}

/**
 * Like `placeOf`, but keeps every ".." for the disk to resolve: after a link it leads elsewhere
 * than the text suggests. Windows itself resolves ".." by the text.
 */
export function placeAsWritten(text: string, reading: Reading): string {
  const place = text.startsWith("/") ? text : `${reading.folder}/${text}`;
  return reading.windows || !place.includes("..") ? placeOf(text, reading) : place;
}

/** The path that a program's operand names; undefined when it is only known at run time. */
export function operandPath(word: string, reading: Reading): string | undefined {
  const text = textOf(word, reading);
  // Office programs begin a lock file's name with "~$".
  const isOpen = text === "{}" || /[$%]/.test(text.replace(/^~\$/, ""));
  return text && !isOpen ? placeOf(text, reading) : undefined;
}

/** Expands the shell's names for its current folder. The engine's own PWD is a different one. */
const withFolder = (word: string, folder: string) =>
  word.replace(/^(?:\$PWD|\$\{PWD\}|~\+)(?=$|[\\/])/i, () => folder);

const HOME_FORM = /^(?:~|\$HOME|\$\{HOME\}|%USERPROFILE%|\$env:(?:USERPROFILE|HOME))(?=$|[\\/])/i;

/** Expands a leading "~", "$HOME" and the like to the member's home. */
export function withHome(word: string, home: string): string {
  const ownName = word.startsWith("~") ? `~${home.split(/[\\/]/).at(-1)}` : "";
  const isNamed =
    ownName && word.startsWith(ownName) && /^[\\/]?$/.test(word.charAt(ownName.length));
  return isNamed ? home + word.slice(ownName.length) : word.replace(HOME_FORM, () => home);
}

const VARIABLE = /%([a-z_]\w*)%|\$env:([a-z_]\w*)|\$\{([a-z_]\w*)\}|\$([a-z_]\w*)/gi;

/** Fills in every variable that has a value. */
export const withValues = (word: string, find: (name: string) => string | undefined): string =>
  word.replace(VARIABLE, (whole, ...names: (string | undefined)[]) => {
    const name = names.find((one) => one !== undefined);
    return (name && find(name)) || whole;
  });

/** Fills in variables from an environment, ignoring the case of their names. */
export const expandVariables = (word: string, env: Environment): string =>
  withValues(word, (wanted) => {
    const name = Object.keys(env).find((one) => one.toLowerCase() === wanted.toLowerCase());
    return name && env[name];
  });

/** The Windows path of a drive as Git Bash and Cygwin write it, such as "/d/work". */
export function msysDrivePath(path: string): string | undefined {
  const [, drive, rest = ""] = /^\/(?:cygdrive\/)?([A-Za-z])(?:\/(.*))?$/s.exec(path) ?? [];
  return drive && `${drive.toUpperCase()}:\\${rest.replaceAll("/", "\\")}`;
}
