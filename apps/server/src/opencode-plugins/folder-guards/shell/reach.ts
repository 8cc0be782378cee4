// Collects what a command reaches, as full paths, from the words that the reading finds.
import { isPath, optionValue, piecesOf, withoutAddresses } from "./named-paths.ts";
import { isOperand, isOption } from "./programs.ts";
import { type createVariables, isOpen, LONGEST_PATH, patternOf, placeOf } from "./values.ts";
import { literal } from "./words.ts";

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
  /** The scripts and programs that it starts by their path. */
  started: Set<string>;
};

export const emptyReach = (): Reach => ({
  paths: new Set(),
  names: new Set(),
  either: new Map(),
  searched: new Set(),
  gone: new Set(),
  written: new Set(),
  started: new Set(),
});

/** Most words are one of these, and need no closer look. */
const PLAIN_PATH = /^(?!-|\/proc\b)(?:\.{0,2}\/)*[\w-]+(?:[./][\w-]+)*$/;

type Variables = ReturnType<typeof createVariables>;

/** Each function takes words as written, and the folder in which the program gets them. */
export function createCollector(
  reach: Reach,
  { valuesOf, allValues }: Variables,
  windows: boolean,
) {
  let isAnythingGone = false;
  const place = (text: string, folder: string) => placeOf(text, folder, windows);

  return {
    /** Every path that the word may stand for. */
    placesOf: (word: string, folder: string): string[] =>
      valuesOf(word, folder).map((text) => place(text, folder)),

    /** Adds the paths that a word names. */
    name(word: string, folder: string) {
      const hasNoValue = isOption(word) && !/[\\/:=]/.test(word);
      if (hasNoValue || (windows && !isOperand(word) && !isOption(word))) return;
      const isPlain = PLAIN_PATH.test(word);
      for (const value of isPlain ? [word] : valuesOf(optionValue(word) || word, folder)) {
        const text = isPlain ? word : withoutAddresses(literal(value));
        const pieces = isPlain ? [text] : piecesOf(text, windows);
        const places = pieces.map((piece) => place(piece, folder));
        if (text.length > LONGEST_PATH) for (const one of places) reach.paths.add(one);
        else if (!isPath(text, windows)) reach.names.add(place(text, folder));
        else if (pieces.every((piece) => piece === text)) reach.paths.add(place(text, folder));
        else reach.either.set(place(text, folder), places);
      }
    },

    write(word: string, folder: string) {
      if (word.length > LONGEST_PATH) return;
      // As in "of=plan.txt" and "-oplan.txt".
      const joined = [...word.split(/[=@]/).slice(1), word.replace(/^-[A-Za-z](?=\w)/, "")];
      for (const one of [optionValue(word), ...joined]) {
        for (const pattern of valuesOf(one, folder).map(patternOf)) {
          if (pattern) reach.written.add(place(pattern, folder));
        }
      }
    },

    /** Without words, it can't be told what is taken away. */
    takeAway(words: readonly string[], folder: string) {
      const patterns = words.flatMap((word) => valuesOf(word, folder)).map(patternOf);
      if (patterns.length === 0 || patterns.includes(undefined) || isOpen(folder)) {
        isAnythingGone = true;
        reach.gone.add(folder);
      }
      for (const pattern of patterns) if (pattern) reach.gone.add(place(pattern, folder));
    },

    /** To be called when all is read. */
    finish(folder: string) {
      if (!isAnythingGone) return;
      const values = allValues().filter((value) => isPath(value, windows));
      const named = [...reach.paths, ...[...reach.either].flat(2)];
      for (const path of [...named, ...values.map((value) => place(value, folder))]) {
        reach.gone.add(path);
      }
    },
  };
}
