// What a word of a shell command stands for: the member's home, variables and drives in the forms of
// sh, cmd and PowerShell, whichever of them will run it.

import { pathRulesOf } from "@ombrelay/foundation/files/paths";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { literal } from "./words.ts";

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
  /** Whether there is no such folder; without it, every folder counts as there. */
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
 * The same with every ".." left for the disk to judge: behind a link it leads elsewhere than the text
 * says. Windows itself goes by the text.
 */
export function placeAsWritten(text: string, reading: Reading): string {
  const place = text.startsWith("/") ? text : `${reading.folder}/${text}`;
  return reading.windows || !place.includes("..") ? placeOf(text, reading) : place;
}

/** The path of a program's operand, which any word can be; none when only the run will tell. */
export function operandPath(word: string, reading: Reading): string | undefined {
  const text = textOf(word, reading);
  // Office programs begin a lock file's name with "~$".
  const isOpen = text === "{}" || /[$%]/.test(text.replace(/^~\$/, ""));
  return text && !isOpen ? placeOf(text, reading) : undefined;
}

/** The shell's own names of the folder it is in: the engine's environment has another there. */
const withFolder = (word: string, folder: string) =>
  word.replace(/^(?:\$PWD|\$\{PWD\}|~\+)(?=$|[\\/])/i, () => folder);

const HOME_FORM = /^(?:~|\$HOME|\$\{HOME\}|%USERPROFILE%|\$env:(?:USERPROFILE|HOME))(?=$|[\\/])/i;

/** The word with the member's home in place of what stands for it at its start. */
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

/** The same from an environment, in any letter case. */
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
