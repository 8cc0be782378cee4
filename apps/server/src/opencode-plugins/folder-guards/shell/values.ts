// What a word of a shell command stands for: variables, the member's home and drives in the forms of
// sh, cmd and PowerShell, whichever of them will run it.
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathRulesOf } from "@ombrelay/foundation/files/paths";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { literal, UNKNOWN } from "./words.ts";

/** Stands for any temporary file that a command makes for itself. */
export const TEMPORARY_FILE = join(tmpdir(), "mktemp");

export type Shell = {
  /** The folder the command runs in. */
  folder: string;
  /** The member's home. */
  home: string;
  env: Environment;
  /** Whether commands are read as on Windows. */
  windows: boolean;
};

const REFERENCE =
  /\$(?:\(\)|\{(?<braced>[^{}]*)\}|(?:env:)?(?<name>[a-z_]\w*)(?:\.(?:fullname|pspath)\b)?|[\d@*#?!$-])|%(?<cmd>[a-z_]\w*)%|%%?(?<looped>[a-z])\b/gi;

/**
 * A "%" is common in file names, so only a "$" says that something is left to fill in, and what
 * "forfiles" puts in place of "@path".
 */
const UNFILLED = /\$(?:\(\)|\{[^{}]*\}|[\w@*#?!$-]+)|^(?:\{\}|@(?:path|file|relpath))$/gi;

const CURRENT_FOLDER = /^(?:~\+|\/proc\/[^/]+\/cwd)(?=$|[\\/])/;

/** A word with more values than this counts as unknown. */
const MOST_VALUES = 16;

/** No longer text is a path, or the value of a variable that makes one up. */
export const LONGEST_PATH = 4_096;

/** How a path begins that can't be taken for another text. */
export const PATH_START = /(?:~|\.{0,2}[\\/]|[A-Za-z]:[\\/])/.source;
export const BEGINS_AS_PATH = new RegExp(`^${PATH_START}`);

/** Their values change while the command runs. */
const SET_BY_SHELL = ["_", "oldpwd"];

/** The variables of a command. */
export function createVariables({ home, env }: Shell) {
  const known = new Map(["home", "userprofile"].map((name) => [name, [home]]));
  for (const [name, value] of Object.entries(env)) {
    const key = name.toLowerCase();
    if (value && !known.has(key) && !SET_BY_SHELL.includes(key)) known.set(key, [value]);
  }
  const own = home.split(/[\\/]/).at(-1) ?? "";
  const homeForm = new RegExp(`^~(?:${own.replace(/\W/g, "\\$&")})?(?=$|[\\\\/])`);
  const ofCommand = new Map<string, string[]>();

  function find(name: string, folder: string): string[] | undefined {
    const key = name.toLowerCase();
    return key === "pwd" ? [folder] : (ofCommand.get(key) ?? known.get(key));
  }

  // As in "${name:-value}", "${name%/*}" and "${name%.*}". What basename prints may have two changes.
  function findBraced(text: string, folder: string): string[] | undefined {
    const [, name = "", change = ""] = /^(\w+)(?:\[[^\]]*\])?(.*)$/s.exec(text) ?? [];
    const values = find(name, folder);
    if (/^:?[-=]/.test(change)) return values ?? [change.replace(/^:?[-=]/, "")];
    if (/^%\/?\*?$/.test(change)) return values?.map((value) => `${value}/..`);
    const named = change.startsWith("##*/") ? values?.map(lastName) : values;
    const hasExtension = !/%%?\.[\w*]+$/.test(change);
    return hasExtension ? named : named?.map(withoutExtension);
  }

  return {
    /** The values replace the earlier ones, unless these may still be what it has. */
    set(name: string, values: readonly string[], mayKeep = false) {
      const key = name.toLowerCase().replace(/^[$%]+/, "");
      const all = new Set([...((mayKeep && ofCommand.get(key)) || []), ...values]);
      const isTooMuch = all.size > MOST_VALUES || values.some((one) => one.length > LONGEST_PATH);
      ofCommand.set(key, isTooMuch ? [UNKNOWN] : [...all]);
    },
    allValues: () => [...ofCommand.values()].flat(),
    /** Every text that the word may stand for. What isn't known stays as written. */
    valuesOf(word: string, folder: string): string[] {
      if (word.length > LONGEST_PATH) return [word];
      const written = word.replace(homeForm, () => home).replace(CURRENT_FOLDER, () => folder);
      let values = [""];
      let end = 0;
      for (const { 0: whole, index, groups = {} } of written.matchAll(REFERENCE)) {
        const { braced, name, cmd, looped } = groups;
        const found = braced
          ? findBraced(braced, folder)
          : find(name ?? cmd ?? looped ?? "", folder);
        const before = written.slice(end, index);
        const filled = found && found.length * values.length <= MOST_VALUES ? found : [whole];
        values = values.flatMap((value) => filled.map((one) => value + before + one));
        end = index + whole.length;
      }
      return values.map((value) => value + written.slice(end));
    },
  };
}

/** What stands for the names of several files, each without its extension. It matches what "*" does. */
export const STEMS = "{*}";

export const withoutExtension = (path: string): string =>
  path.replace(/(?<=^|[\\/])\*\.[^./\\]*$/, STEMS).replace(/\.[^./\\]*$/, "");

export const lastName = (path: string): string => path.split(/[\\/]/).at(-1) ?? "";

/** Whether the text depends on what a command prints or is given when it runs. */
export const isOpen = (text: string): boolean => /\$[(\d@*_]/.test(text);

/** The text as a pattern of what it may name; undefined when it may name anything. */
export function patternOf(text: string): string | undefined {
  return text && text.search(UNFILLED) !== 0 ? text.replace(UNFILLED, "*") : undefined;
}

/**
 * The full path of a path's text. It keeps every ".." for the disk to resolve: after a link it leads
 * elsewhere than the text suggests. Windows itself resolves ".." by the text.
 */
export function placeOf(text: string, folder: string, windows: boolean): string {
  const path = literal(text);
  const rules = pathRulesOf(windows ? "win32" : "linux");
  const drive = windows ? msysDrivePath(path) : undefined;
  if (drive || windows || !path.includes("..")) return drive ?? rules.resolve(folder, path);
  return rules.isAbsolute(path) ? path : `${folder}/${path}`;
}

/** The Windows path of a drive as Git Bash and Cygwin write it, such as "/d/work". */
function msysDrivePath(path: string): string | undefined {
  const [, drive, rest = ""] = /^\/(?:cygdrive\/)?([A-Za-z])(?:\/(.*))?$/s.exec(path) ?? [];
  return drive && `${drive.toUpperCase()}:\\${rest.replaceAll("/", "\\")}`;
}
